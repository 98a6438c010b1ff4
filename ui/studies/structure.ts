/** The knowledge entry that a study of a book's structure becomes. */

import { STRUCTURE_TAG, type StructureResearch } from '../chapter/structure-research';
import type { StudyEntry } from './study-entry';

export function structureEntry(research: StructureResearch): StudyEntry {
  const { referenceBook, form, genre, verification } = research;
  return {
    title: `《${referenceBook}》· 结构与情绪研究 · ${new Date().toLocaleString('zh-CN')}`,
    category: 'material',
    content: JSON.stringify(research, null, 2),
    tags: [
      STRUCTURE_TAG,
      `${STRUCTURE_TAG}-v1`,
      `form:${form}`,
      genre,
      verification.status === 'matched' ? '已核对短证据' : '未校验',
    ],
  };
}
