/** Words texts from outside the way this interface speaks: of an assistant, never of a model. */
export const assistantDisplayText = (text: string): string =>
  text
    .replaceAll('心智模型', '心智框架')
    .replaceAll('人格模型', '人格画像')
    .replaceAll('模型', '助手')
    .replace(/\bagent\b/gi, '助手');
