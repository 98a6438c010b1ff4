/** The sections that every character card of the setting collection has. */

import { splitLines } from '../../common/text';

/** The tag of a card that stands for a group of people. */
export const GROUP_TAG = '群像';

const CHARACTER_SECTIONS: readonly string[] = [
  '身份',
  '想要什么',
  '最怕失去什么',
  '底线',
  '说话方式',
  '压力下的反应',
  '绝不会做的事',
  '与主角的关系',
  '变化弧线',
];

const SPLIT_OPINION = '分歧（至少三种不同反应）';

const GROUP_SECTIONS: readonly string[] = [
  '群体',
  '利益与立场',
  SPLIT_OPINION,
  '说话方式',
  '会被什么打动',
  '会被什么激怒',
];

export const isCardSection = (heading: string): boolean =>
  CHARACTER_SECTIONS.includes(heading) || GROUP_SECTIONS.includes(heading);

/** Stands where the author has still to write. */
export const TO_FILL = '（待补）';
const TO_FILL_OPINIONS = ['一部分人', '另一部分人', '少数人'].map((who) => `- ${who}：${TO_FILL}`).join('\n');

const isIn = (content: string) => {
  const headings = new Set(splitLines(content).map((line) => /^##\s*(.*)$/.exec(line)?.[1]?.trim()));
  return (section: string) => headings.has(section);
};

const sectionSet = (group: boolean) => (group ? GROUP_SECTIONS : CHARACTER_SECTIONS);

export function missingSections(content: string, group: boolean): string[] {
  const has = isIn(content);
  return sectionSet(group).filter((section) => !has(section));
}

/** The card with its missing sections at the end, for the author to fill. */
export function fillCardTemplate(content: string, group: boolean): string {
  const missing = missingSections(content, group);
  if (missing.length === 0) return content;
  const blocks = missing.map(
    (section) => `## ${section}\n${section === SPLIT_OPINION ? TO_FILL_OPINIONS : TO_FILL}`,
  );
  const written = content.trimEnd();
  return [...(written ? [written] : []), ...blocks].join('\n\n');
}
