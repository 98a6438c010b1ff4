/** Words texts from outside the way this interface speaks: of an assistant, never of a model. */
export const assistantDisplayText = (text: string): string =>
  text
    .replaceAll('心智模型', '心智框架')
    .replaceAll('人格模型', '人格画像')
    .replaceAll('模型', '助手')
    .replace(/\bagent\b/gi, '助手');

/** What the writer must know before a device is trusted whose approval key has changed. */
export const changedKeyWarning = (deviceName: string | null | undefined): string =>
  `本机之前信任过「${deviceName || '这台设备'}」，但这次它用的是另一把密钥。只有在那台设备重装过栖墨 / 清过数据时才会这样；如果没有，可能有人在冒充它，请不要信任。`;
