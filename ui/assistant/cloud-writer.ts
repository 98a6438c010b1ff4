import { toolProgress, WAITING_FOR_ANSWER } from '../../common/agent/live';
import type {
  CloudWriterEvent,
  CloudWriterRevertResult,
  CloudWriterStage,
  CloudWriterStatus,
} from '../../common/records/cloud-writer';
import type { GatewayModel } from '../../common/records/gateway';
import { asText } from '../state/agent-notices';
import { assistantDisplayText } from '../state/wording';

/** The provider under which the assistants of the cloud writer stand in a choice of models. */
export const GATEWAY_PROVIDER_ID = 'nimbra-cloud-writer';

/** The models that can call tools, as the cloud writer needs them. */
export const filterCloudWriterModels = (models: readonly GatewayModel[]): GatewayModel[] =>
  models.filter(
    ({ available, apiFormat, capabilities }) =>
      available === true && apiFormat === 'chat' && (capabilities ?? []).includes('tool_use'),
  );

const VALID_CLOUD_WRITER_STAGES: readonly string[] = ['write', 'audit', 'revise', 'settle', 'chat'];

export const toCloudWriterStage = (stage: string | null | undefined): CloudWriterStage =>
  VALID_CLOUD_WRITER_STAGES.includes(stage ?? '') ? (stage as CloudWriterStage) : 'write';

/** One event for each number, in order. */
export function mergeCloudWriterEvents(
  held: readonly CloudWriterEvent[],
  added: readonly CloudWriterEvent[],
): CloudWriterEvent[] {
  const bySeq = new Map([...held, ...added].map((event) => [event.seq, event]));
  return [...bySeq.values()].sort((one, other) => one.seq - other.seq);
}

export function cloudWriterProgress(
  status: CloudWriterStatus | null | undefined,
  last: CloudWriterEvent | null | undefined,
  pollFailed: boolean,
): string {
  if (pollFailed) return '暂时无法更新进度，正在重试…';
  if (status === 'queued') return '已提交，正在排队等待助手…';
  if (last?.kind === 'tool_call') return toolProgress(last.payload.name, '');
  if (last?.kind === 'text') return '助手已返回内容，正在完成任务…';
  return WAITING_FOR_ANSWER;
}

const STATUS_TEXT: Readonly<Record<string, string>> = {
  queued: '排队中',
  running: '运行中',
  completed: '已完成',
  failed: '失败',
  cancelled: '已停止',
};
const OP_TEXT: Readonly<Record<string, string>> = { write: '改写', delete: '删除', mkdir: '新建目录' };

export const statusText = (status: string): string => STATUS_TEXT[status] ?? status;
export const opText = (op: string): string => OP_TEXT[op] ?? op;

/** An event of a run in one line. */
export function eventText({ kind, payload }: CloudWriterEvent): string {
  switch (kind) {
    case 'text':
      return payload.text ?? '';
    case 'tool_call':
      return `调用 ${payload.name ?? ''}：${asText(payload.args)}`;
    case 'tool_result':
      return `${payload.name ?? ''} → ${payload.text ?? ''}`;
    case 'error':
      return `错误：${assistantDisplayText(payload.message ?? '')}`;
    default:
      return kind;
  }
}

/** What an undo did, one line for each part. */
export function revertLines({ reverted, skipped }: CloudWriterRevertResult): string[] {
  if (reverted.length === 0 && skipped.length === 0) return ['这次运行没有改动任何文件'];
  const left = skipped.map(({ path, reason }) => `${path}（${reason}）`);
  return [
    ...(reverted.length > 0 ? [`已撤销：${reverted.join('、')}`] : []),
    ...(left.length > 0 ? [`未撤销：${left.join('、')}`] : []),
  ];
}
