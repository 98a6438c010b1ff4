interface Category {
  readonly label: string;
  readonly color?: string;
}

const CATEGORIES: Readonly<Record<string, Category>> = {
  position: { label: '定位', color: '#6366F1' },
  idea: { label: '核心创意', color: '#8B5CF6' },
  world: { label: '世界观', color: '#0EA5E9' },
  character: { label: '人物卡', color: '#F59E0B' },
  faction: { label: '势力', color: '#EF4444' },
  outline: { label: '大纲', color: '#10B981' },
  chapter: { label: '章纲', color: '#14B8A6' },
  glossary: { label: '术语表', color: '#94A3B8' },
  hook: { label: '开篇钩子', color: '#EC4899' },
  scene: { label: '场景', color: '#22C55E' },
  prose: { label: '文笔', color: '#3B82F6' },
  topic: { label: '选题', color: '#6366F1' },
  dialogue: { label: '对话', color: '#EAB308' },
  edit: { label: '审稿', color: '#A855F7' },
  ops: { label: '运营投稿', color: '#6B7280' },
  case: { label: '拆书案例', color: '#F97316' },
  method: { label: '方法论', color: '#94A3B8' },
  material: { label: '素材', color: '#84CC16' },
  style: { label: '文风', color: '#D97706' },
  persona: { label: '人物声线', color: '#DB2777' },
  trope: { label: '网文梗' },
  packaging: { label: '简介与包装' },
};

const valuesOf = <Value>(pick: (category: Category) => Value | undefined): Readonly<Record<string, Value>> =>
  Object.fromEntries(
    Object.entries(CATEGORIES).flatMap(([key, category]) => {
      const value = pick(category);
      return value === undefined ? [] : [[key, value]];
    }),
  );

const CATEGORY_LABELS = valuesOf(({ label }) => label);
const CATEGORY_COLORS = valuesOf(({ color }) => color);

/** What a new entry may be. Tropes come from official bases, and the book's packaging from its plan. */
export const ALL_CATS: readonly string[] = Object.keys(CATEGORY_COLORS);

/** What the files of an imported folder may be, worded for notes about writing. */
export const REF_CATEGORIES = [
  { value: 'topic', label: '选题与立项' },
  { value: 'hook', label: '开篇与钩子' },
  { value: 'outline', label: '大纲与结构' },
  { value: 'character', label: '人物塑造' },
  { value: 'world', label: '世界观技法' },
  { value: 'scene', label: '场景与描写' },
  { value: 'dialogue', label: '对话' },
  { value: 'prose', label: '文笔与去 AI 腔' },
  { value: 'edit', label: '修改与审稿' },
  { value: 'ops', label: '运营与投稿' },
  { value: 'case', label: '拆书与案例' },
  { value: 'material', label: '素材' },
  { value: 'method', label: '未分类（兜底）' },
] as const;

/** What recognised texts may be filed under. */
export const OCR_CATEGORIES: readonly string[] = [
  'material',
  'case',
  'method',
  'world',
  'character',
  'outline',
  'hook',
  'scene',
  'dialogue',
  'prose',
  'glossary',
];

const own = (table: Readonly<Record<string, string>>, key: string) =>
  Object.hasOwn(table, key) ? table[key] : undefined;

/** Categories that this version does not know are shown by their key. */
export const catLabel = (key: string): string => own(CATEGORY_LABELS, key) ?? key;
export const catColor = (key: string): string => own(CATEGORY_COLORS, key) ?? '#94A3B8';

/** The category that an entry counts as. */
export const categoryOf = ({ category }: { readonly category: string }): string => category || 'method';
