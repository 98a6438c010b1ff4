/*
 * Converts between a stored model and the form that edits it. formOf spreads a model into typed
 * texts and flags, digitsOf and withLevel tidy single inputs, and readForm checks the whole and
 * returns either a model or the message to show. A model without manual values is what the smart
 * setting stands for, in both directions.
 */
import type { ModelManual, ProviderModel } from '../../../common/records/provider';

/**
 * Maps boolean fields to their own name and the others to never, which drops out of the union. A
 * numeric field such as contextWindow is therefore no flag.
 */
type Flag = {
  [field in keyof ModelManual]: ModelManual[field] extends boolean ? field : never;
}[keyof ModelManual];

/** The form over one model: numbers as they are typed. */
export interface ModelForm {
  readonly id: string;
  /** The model follows what the system recommends; the values below wait. */
  readonly smart: boolean;
  /**
   * Kept as text so that a blank field can be held while typing; readForm turns it into a number.
   */
  readonly contextWindow: string;
  readonly maxOutputTokens: string;
  readonly flags: Readonly<Record<Flag, boolean>>;
  readonly levels: readonly string[];
  readonly levelMap: string;
}

export const INPUTS = [
  ['supportsImage', '图片'],
  ['supportsVideo', '视频'],
  ['supportsPdf', 'PDF'],
] as const;

export const CAPABILITIES = [
  ['supportsJsonSchemaOutput', '结构化输出'],
  ['supportsNativeWebSearch', '原生联网搜索'],
  ['supportsMidConversationSystem', '对话中系统消息'],
] as const;

/**
 * The flags are built from the two lists above, and the cast hides a gap from the type checker: a
 * new boolean field of ModelManual must be added to one of them.
 */
export const formOf = ({ id, manual }: ProviderModel): ModelForm => ({
  id,
  smart: !manual,
  contextWindow: manual ? String(manual.contextWindow) : '',
  maxOutputTokens: manual ? String(manual.maxOutputTokens) : '',
  flags: Object.fromEntries(
    [...INPUTS, ...CAPABILITIES].map(([flag]) => [flag, manual?.[flag] ?? false]),
  ) as ModelForm['flags'],
  levels: manual?.reasoningLevels ?? [],
  levelMap: manual?.reasoningLevelMap ?? '',
});

/**
 * Drops everything but the digits 0 to 9, so "131,072" becomes "131072" and "-5" becomes "5".
 */
export const digitsOf = (typed: string): string => typed.replace(/\D/g, '');

/**
 * Trims before removing blanks and duplicates, so " low", "low" and "" leave a single "low".
 */
const cleanLevels = (levels: readonly string[]) => [
  ...new Set(levels.map((level) => level.trim()).filter(Boolean)),
];

/** The list with a typed level at its end, unless it says nothing new. */
export const withLevel = (levels: readonly string[], typed: string): readonly string[] => {
  const level = typed.trim();
  return !level || levels.includes(level) ? levels : [...levels, level];
};

/**
 * Refuses zero, fractions, NaN and numbers too large to be exact. A blank text is refused too, as
 * Number makes it 0.
 */
const isCount = (value: number) => Number.isSafeInteger(value) && value > 0;

/** The model as the form describes it, or what is missing. */
export function readForm(form: ModelForm, { name }: ProviderModel): ProviderModel | string {
  const model = { id: form.id.trim(), ...(name ? { name } : {}) };
  if (!model.id) return '助手 ID 不能为空';
  // Leaves before the manual values are checked, so incomplete ones do not block saving. The
  // result has no manual part.
  if (form.smart) return model;
  const contextWindow = Number(form.contextWindow.trim());
  if (!isCount(contextWindow)) return '上下文窗口必须为正整数';
  const maxOutputTokens = Number(form.maxOutputTokens.trim());
  if (!isCount(maxOutputTokens)) return '最大输出 Token 必须为正整数';
  const reasoningLevels = cleanLevels(form.levels);
  if (reasoningLevels.length === 0) return '推理等级至少一项';
  const reasoningLevelMap = form.levelMap.trim();
  if (!reasoningLevelMap) {
    return '推理参数映射不能为空（表达式里的 reasoningLevel 会被代入当前等级值）';
  }
  const manual = { contextWindow, maxOutputTokens, ...form.flags, reasoningLevels, reasoningLevelMap };
  return { ...model, manual };
}
