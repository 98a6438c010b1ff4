/** What is missing on the book page, and what to do about it. */

import { limitNote } from '../book/resource-gaps';
import type { FileFailures } from '../book/resources';
import type { BookTabContext } from './tab-context';

const FILES = [
  ['ladder', '成长阶梯'],
  ['anchor', '锚点卡'],
  ['segments', '分段规划'],
] as const;

function unreadFiles(failures: FileFailures): string[] {
  const names = FILES.flatMap(([file, name]) => (failures[file] ? [name] : []));
  return failures.summaries?.length ? [...names, '章节摘要'] : names;
}

/** `statsFailed`: the statistics, or a part of them, could not be read. */
export function bookNotices(
  { res, readFailed }: Pick<BookTabContext, 'res' | 'readFailed'>,
  statsFailed: boolean,
): string[] {
  const { fileReadFailed = {}, planningReadFailed = false, summaryWindow } = res ?? {};
  const files = unreadFiles(fileReadFailed);
  const notices = [
    res && readFailed && '刷新失败，当前显示上次读到的作品资源；请点页头刷新重试。',
    statsFailed && `部分作品统计暂时读不到，请点页头刷新${res ? '；已读到的章节和设定仍可查看' : ''}。`,
    files.length > 0 &&
      `部分本机文件暂时读不到或无法解析：${files.join('、')}。已显示能读取的内容；请点页头刷新。`,
    fileReadFailed.planning?.length &&
      `规划文件暂时读不到：${fileReadFailed.planning.join('、')}。请点页头刷新。`,
    planningReadFailed && '规划记录暂时读不到，已显示能读取的规划文件；请点页头刷新。',
    res && limitNote(res),
    summaryWindow &&
      `人物出场、关系、地点、推进记录和张力只统计最近 ${summaryWindow.limit} 个已结算章的摘要（从第 ${summaryWindow.fromChapter} 章起）。`,
  ];
  return notices.filter((notice) => typeof notice === 'string');
}
