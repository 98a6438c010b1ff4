/** Modern words that break the feel of a period. */
export const ANCIENT_BANNED: readonly string[] = [
  'OK',
  '拜拜',
  '帅哥',
  '老铁',
  '搞定',
  '打卡',
  '内卷',
  '颜值',
];
