/** Documents of the writing community's archive that the method cards were made from. */
export interface MethodSource {
  readonly id: string;
  /** The file names of its documents. */
  readonly title: string;
  /** From the archive's root folder. */
  readonly paths: readonly string[];
}

const source = (id: string, folder: string, ...documents: readonly string[]): MethodSource => {
  const files = documents.map((name) => `${name}.md`);
  return { id, title: files.join('；'), paths: files.map((file) => `${folder}/${file}`) };
};

const PREMISE = '【栏目01】选题与构思';
const STRUCTURE = '【栏目03】故事结构';
const PEOPLE = '【栏目04】人物与对白';
const READERS = '【栏目05】情绪与悬念';
const PROSE = '【栏目06】场景与描写/01-画面与细节';
const SCENES = '【栏目06】场景与描写/02-场景衔接';
const REVISION = '【栏目07】开篇与修订';

/**
 * The archive's catalogue is not part of this application: the names here say what each document is about,
 * in the archive's way of naming. Prompts carry the ids alone.
 */
export const METHOD_SOURCES = {
  S01: source('S01', PREMISE, '01_从经历与兴趣里找选题'),
  S02: source('S02', PREMISE, '02_阅读承诺怎么写'),
  S03: source('S03', PREMISE, '03_同类作品的差异点'),
  S04: source('S04', STRUCTURE, '01_从一句话到场景的分层展开'),
  S05: source('S05', STRUCTURE, '02_卷纲与单元规划'),
  S06: source('S06', STRUCTURE, '03_单元故事的七个环节'),
  S07: source('S07', STRUCTURE, '04_事业线的期待与兑现'),
  S08: source('S08', STRUCTURE, '05_优势与信息差'),
  S09: source('S09', PEOPLE, '01_欲望、恐惧与选择'),
  S10: source('S10', PEOPLE, '02_人物弧光', '03_人物的说话方式'),
  S11: source('S11', SCENES, '01_行动场景与反应场景', '02_场景之间的因果'),
  S12: source('S12', READERS, '01_人物情绪与读者体验'),
  S13: source('S13', READERS, '02_期待的建立与推进'),
  S14: source('S14', READERS, '03_兑现的铺垫', '04_兑现的时机', '05_兑现的后果', '06_余波怎么写'),
  S15: source('S15', READERS, '07_低谷与缓冲', '08_情绪节奏的起伏'),
  S16: source('S16', READERS, '09_谁知道什么'),
  S17: source('S17', READERS, '10_线索、误导与揭晓'),
  S18: source('S18', PEOPLE, '04_潜台词与动作'),
  S19: source('S19', PROSE, '01_空间关系与观察顺序', '02_动作的先后'),
  S20: source('S20', PROSE, '03_有功能的细节', '04_视点与感官'),
  S21: source('S21', REVISION, '01_从具体事件开篇'),
  S22: source('S22', REVISION, '02_开篇承诺的核对'),
  S23: source('S23', REVISION, '03_用原文证据诊断章节'),
  S24: source('S24', REVISION, '04_最小修订'),
  S25: source('S25', REVISION, '05_修订时守住文风'),
} as const satisfies Readonly<Record<string, MethodSource>>;
