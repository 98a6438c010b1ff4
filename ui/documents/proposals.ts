import { codeOf, messageOf } from '../../common/errors';
import type { ProposalDecided } from '../../common/records/proposal';
import type { DiffLine } from '../widgets/DiffLines';

function kindOf(line: string, isHead: boolean): DiffLine['kind'] {
  if (line.startsWith('@@') || (isHead && /^(\+\+\+|---)/.test(line))) return 'd-hunk';
  if (line.startsWith('+')) return 'd-add';
  return line.startsWith('-') ? 'd-del' : 'd-ctx';
}

/** The names of the files stand before the first hunk; later a rule or a dash of the text may begin like them. */
export function diffLines(text: string | null | undefined): DiffLine[] {
  const lines = (text ?? '').split('\n');
  const firstHunk = lines.findIndex((line) => line.startsWith('@@'));
  return lines.map((line, at) => ({ kind: kindOf(line, at < firstHunk), text: line }));
}

export function diffStat(text: string | null | undefined): { readonly add: number; readonly del: number } {
  const lines = diffLines(text);
  const count = (wanted: DiffLine['kind']) => lines.filter(({ kind }) => kind === wanted).length;
  return { add: count('d-add'), del: count('d-del') };
}

export const OUTDATED_TEXT = '文件在提案生成后被改过，提案已失效，可让云端助手重新处理';

const ERROR_TEXT: Readonly<Record<string, string>> = {
  HOST_OFFLINE: '托管电脑离线，上线后再批准',
  APPROVAL_UNTRUSTED_DEVICE: '托管电脑还没有信任本设备：请在托管电脑上确认信任后，再点一次批准',
  VERSION_CONFLICT: OUTDATED_TEXT,
  PROPOSAL_EXPIRED: '提案已过期',
  PROPOSAL_ALREADY_DECIDED: '该提案已在其他设备上处理过',
  APPROVAL_INVALID: '审批校验失败：请重新查看差异后再批准（如仍失败，请把各端更新到最新版本）',
  DIFF_NOT_VIEWED: '请先查看差异再批准',
  APPROVAL_CLOCK_SKEW: '本机时间与服务器相差超过 10 分钟，请在系统设置里开启自动校时后重试',
  DEVICE_KEY_MISSING: '本设备的审批密钥还没登记到服务端，请稍后重试',
  OUTCOME_UNKNOWN: '托管电脑没有确认结果，请稍后刷新查看是否已应用',
  DAILY_TRAFFIC_EXCEEDED: '今日传输流量已用尽，明天再批准',
};

export const proposalErrorText = (error: unknown): string =>
  ERROR_TEXT[codeOf(error) ?? ''] ?? messageOf(error);

/** Why a decision that was answered did not take effect; null when it did. */
export const notAppliedText = ({ errorCode }: ProposalDecided): string | null =>
  errorCode ? (ERROR_TEXT[errorCode] ?? `未能应用（${errorCode}）`) : null;
