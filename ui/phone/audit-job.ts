/** Checks a run of chapters for machine-like prose, and leaves a report in the book's folder. */

import type { BookProfile } from '../book/book-profile';
import { aiAuditReportPath } from '../book/layout';
import { deriveManuscript } from '../book/manuscript';
import { readTree } from '../book/tree';
import { type AiAuditInput, buildAiAuditMarkdown, runAiAudit } from '../chapter/ai-flavour';
import { replaceFile } from '../chapter/chapter-files';
import { readChapterText } from '../settle/settle-sources';
import { chaptersIn } from '../shelf/chapter-range';
import type { Invoke } from '../state/request';
import { closed, type Job, type PhoneAnswer, written } from './phone-job';

interface AuditJob {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly job: Job<'ai-audit'>;
  readonly profile: BookProfile;
  readonly bookTitle: string;
  readonly progress: (text: string) => void;
  readonly isCancelled: () => boolean;
}

/** Null when the job was stopped. */
export async function runAuditJob(audit: AuditJob): Promise<PhoneAnswer | null> {
  const { invoke, workspaceId, job, profile, progress, isCancelled } = audit;
  const tree = await readTree(invoke, workspaceId);
  const chapters = chaptersIn(deriveManuscript(tree, profile.manuscriptDir).chapters, job);
  if (chapters.length === 0) throw new Error('选定范围内没有可检测的正文');

  const texts: AiAuditInput[] = [];
  for (const chapter of chapters) {
    if (isCancelled()) return null;
    const text = await readChapterText(invoke, workspaceId, chapter);
    texts.push({ ch: chapter.ch, fileName: chapter.name, text });
    progress(`已读取 ${texts.length}/${chapters.length} 章`);
  }
  if (isCancelled()) return null;
  const report = await runAiAudit(texts);
  const title = audit.bookTitle || '未命名';
  const path = aiAuditReportPath(title, texts[0]!.ch, texts.at(-1)!.ch);
  await replaceFile(invoke, workspaceId, path, buildAiAuditMarkdown(report, title));
  if (isCancelled()) return null;
  const { bad, warn, info } = report.counts;
  const found = `发现严重 ${bad} 条、注意 ${warn} 条、提示 ${info} 条`;
  return written(closed(`已检测 ${texts.length} 章，${found}。报告已保存到 ${path}。`));
}
