/** Files of a book that belong to one job of the phone. Its id ends up in a path, so each is checked first. */

import { ofPhoneJob as ofJob } from '../../common/book-files';
import { pad3 } from '../../common/chapter-review';
import { REBUILD_DIR } from '../book/layout';

export const phoneResourcesPath = ofJob('作品资料', (id) => `写作任务/作品资料-手机-${id}.json`);
export const phoneShelfPath = ofJob('参考书架', (id) => `写作任务/参考书架-手机-${id}.json`);
export const phoneBlueprintPath = ofJob('蓝图规划', (id) => `写作任务/蓝图规划-手机-${id}.json`);
export const phoneChapterPath = ofJob('逐章写作', (id) => `写作任务/逐章写作-手机-${id}.json`);

/** Without its ending: a check has one file of the computer's and one of the assistant's. */
export const phoneHookPlanPath = (id: string, kind: '生成' | '检查' | '确认'): string =>
  ofJob('开写计划', () => `写作任务/开写计划${kind}-手机-${id}`)(id);

export const phoneSettleReviewPath = (chapter: number, id: string): string =>
  ofJob('结算', () => `章节结算/第${pad3(chapter)}章-手机确认-${id}.json`)(id);

export const phoneRebuildSnapshotPath = ofJob('重建', (id) => `${REBUILD_DIR}/手机工作台-${id}.json`);
export const phoneRebuildResultPath = ofJob('重建', (id) => `${REBUILD_DIR}/手机结果-${id}.json`);
export const phoneRebuildManualPath = ofJob('重建', (id) => `${REBUILD_DIR}/手机手动-${id}.json`);

export const phoneStructureResultPath = ofJob('研究', (id) => `素材工坊/结构研究/手机-${id}.json`);
export const phonePersonaResultPath = ofJob('角色研究', (id) => `素材工坊/角色研究/手机-${id}.json`);
export const phoneStyleResultPath = ofJob('文风蒸馏', (id) => `素材工坊/文风蒸馏/手机-${id}.json`);
export const phoneStyleManualPath = ofJob('文风蒸馏', (id) => `素材工坊/文风蒸馏/手机手动-${id}.json`);
export const phoneStylePromptPath = ofJob('文风蒸馏', (id) => `素材工坊/文风蒸馏/手机提示词-${id}.md`);
