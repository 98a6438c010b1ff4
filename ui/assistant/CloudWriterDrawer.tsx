import { useCallback, useEffect, useState } from 'react';
import { codeOf, reasonOf } from '../../common/errors';
import type {
  CloudWriterEvent,
  CloudWriterRevertResult,
  CloudWriterRun,
  CloudWriterStatus,
} from '../../common/records/cloud-writer';
import type { GatewayModel } from '../../common/records/gateway';
import { toast, useApp } from '../state/app-store';
import type { CloudWriterDraft } from '../state/app-store-agent';
import { useReadAgain } from '../state/back-online';
import type { ChatModel } from '../state/chat-models';
import { cloudWriterErrorText, isCloudWriterRunEnded, rememberCloudRun } from '../state/cloud-runs';
import { invoke } from '../state/request';
import { assistantDisplayText } from '../state/wording';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { type InlineConfirmOptions, useDrawerConfirmState } from '../widgets/confirm';
import { Drawer } from '../widgets/Drawer';
import { ModelPicker } from '../widgets/ModelPicker';
import { Spinner } from '../widgets/Spinner';
import styles from './CloudWriterDrawer.module.css';
import {
  cloudWriterProgress,
  eventText,
  filterCloudWriterModels,
  GATEWAY_PROVIDER_ID,
  opText,
  revertLines,
  statusText,
  toCloudWriterStage,
} from './cloud-writer';
import { type FollowedRun, useCloudRun } from './use-cloud-run';

/** The words for a code of the cloud writer; any other failure speaks for itself. */
function errorWords(error: unknown, fallback: string): string {
  const code = codeOf(error);
  const words = code && cloudWriterErrorText(code);
  return words && words !== code ? words : reasonOf(error, code || fallback);
}

/** Sends a prompt to the service's own writer, for a book that lives in the cloud. */
export default function CloudWriterDrawer({ draft }: { draft: CloudWriterDraft }) {
  const { prompt, workspaceId, stage } = draft;
  const book = useApp(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.name);
  const close = useApp((app) => app.closeCloudWriterDrawer);
  const confirm = useDrawerConfirmState();
  const choice = useGatewayModels();
  const [started, setStarted] = useState<CloudWriterRun | null>(null);
  const [sendError, setSendError] = useState('');
  const [retryReady, setRetryReady] = useState(false);
  const [reverted, setReverted] = useState<CloudWriterRevertResult | null>(null);
  const [working, setWorking] = useState<'send' | 'stop' | 'revert' | null>(null);
  const followed = useCloudRun(started);
  const run = followed?.run ?? started;
  const ended = isCloudWriterRunEnded(run?.status);
  const canSend = choice.modelId !== '' && working === null;

  async function work(kind: 'send' | 'stop' | 'revert', step: () => Promise<void>) {
    if (working) return;
    setWorking(kind);
    await step();
    setWorking(null);
  }

  const send = () =>
    work('send', async () => {
      setSendError('');
      const model = choice.modelId;
      const sentStage = toCloudWriterStage(stage);
      try {
        const { runId } = await invoke('cloud-writer:create', {
          workspaceId,
          prompt,
          stage: sentStage,
          model,
        });
        rememberCloudRun(workspaceId, runId, prompt);
        setReverted(null);
        setRetryReady(false);
        setStarted({
          id: runId,
          status: 'queued',
          stage: sentStage,
          modelAlias: model,
          steps: 0,
          filesChanged: 0,
          bytesWritten: 0,
          errorCode: null,
          changes: [],
        });
      } catch (error) {
        setSendError(errorWords(error, '发送失败'));
      }
    });

  const stopRun = (id: string) =>
    work('stop', async () => {
      if (!(await confirm.ask(STOP))) return;
      await invoke('cloud-writer:cancel', { id }).catch((error) =>
        toast('err', `停止失败：${reasonOf(error, '')}`),
      );
    });

  const revert = (id: string) =>
    work('revert', async () => {
      if (!(await confirm.ask(REVERT))) return;
      await invoke('cloud-writer:revert', { id }).then(setReverted, (error) =>
        toast('err', `撤销失败：${errorWords(error, '')}`),
      );
    });

  const sendLabel = (text: string) => (working === 'send' ? '正在发送…' : text);
  const footer = run ? (
    <>
      <Button onClick={close}>{ended ? '关闭' : '关闭（后台继续）'}</Button>
      <span className={styles.gap} />
      {!ended && (
        <Button variant="danger" busy={working === 'stop'} onClick={() => stopRun(run.id)}>
          {working === 'stop' ? '正在停止…' : '停止'}
        </Button>
      )}
      {ended && !reverted && (
        <Button variant="danger" disabled={working !== null} onClick={() => revert(run.id)}>
          {working === 'revert' ? '正在撤销…' : '撤销本次运行'}
        </Button>
      )}
      {ended && run.status !== 'completed' && !retryReady && (
        <Button onClick={() => setRetryReady(true)}>重新调用</Button>
      )}
      {ended && run.status !== 'completed' && retryReady && (
        <Button variant="primary" disabled={!canSend} onClick={send}>
          {sendLabel('重新发送')}
        </Button>
      )}
    </>
  ) : (
    <>
      <Button onClick={close}>取消</Button>
      <span className={styles.gap} />
      <Button variant="primary" disabled={!canSend} onClick={send}>
        {sendLabel('发送')}
      </Button>
    </>
  );

  return (
    <Drawer
      title="交给云端写作"
      subtitle={`《${book ?? '这本书'}》· 云空间`}
      size="lg"
      confirm={confirm}
      onClose={close}
      footer={footer}
    >
      <div className={styles.body}>
        <PromptText text={prompt} />
        {(!run || retryReady) && <AssistantRow {...choice} />}
        {run && retryReady && ended && run.filesChanged > 0 && (
          <p className={styles.warning}>
            本轮已修改 {run.filesChanged} 个文件，请先查看改动，再决定是否重新发送。
          </p>
        )}
        {sendError && (
          <p role="alert" className={styles.error}>
            {assistantDisplayText(sendError)}
          </p>
        )}
        {followed && <RunView {...followed} />}
        {reverted && <RevertSummary result={reverted} />}
      </div>
    </Drawer>
  );
}

const STOP: InlineConfirmOptions = {
  title: '停止这次云端写作？',
  message: '已经写入的文件会保留，停止后仍可以在下面「撤销本次运行」。',
  okText: '停止',
  cancelText: '继续跑',
  danger: true,
};

const REVERT: InlineConfirmOptions = {
  title: '撤销本次运行？',
  message: '把这次运行改动过的文件恢复成运行前的内容；运行之后又被单独改过的文件不会被覆盖。',
  okText: '撤销',
  cancelText: '不撤销',
  danger: true,
};

function PromptText({ text }: { text: string }) {
  const [open, setOpen] = useState(false);
  return (
    <section className={styles.fold}>
      <Button size="sm" variant="ghost" aria-expanded={open} onClick={() => setOpen(!open)}>
        提示词{open ? '（点击收起）' : '（点击展开）'}
      </Button>
      {open && <pre className={styles.prompt}>{text}</pre>}
    </section>
  );
}

function useGatewayModels() {
  const [models, setModels] = useState<readonly GatewayModel[]>([]);
  const [modelId, setModelId] = useState('');
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState('');
  const [turn, setTurn] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `turn` is there to ask again.
  useEffect(() => {
    let shown = true;
    setLoading(true);
    setError('');
    invoke('gateway:models').then(
      (catalogue) => {
        if (!shown) return;
        const eligible = filterCloudWriterModels(catalogue.models ?? []);
        setModels(eligible);
        setModelId(eligible[0]?.id ?? '');
        setLoading(false);
      },
      (failure) => {
        if (!shown) return;
        setError(reasonOf(failure));
        setLoading(false);
      },
    );
    return () => {
      shown = false;
    };
  }, [turn]);
  const reload = useCallback(() => setTurn((last) => last + 1), []);
  useReadAgain(error !== '', reload);
  return { models, modelId, loading, error, reload, pick: setModelId };
}

function AssistantRow({
  models,
  modelId,
  loading,
  error,
  reload,
  pick,
}: ReturnType<typeof useGatewayModels>) {
  const content = error ? (
    <>
      <span role="alert">读取助手失败：{assistantDisplayText(error)}</span>
      <Button size="sm" onClick={reload}>
        重试
      </Button>
    </>
  ) : !loading && models.length === 0 ? (
    <span role="status">现在没有能调用工具的助手，暂时不能使用云端写作。</span>
  ) : (
    <ModelPicker
      models={models.map(asChatModel)}
      value={`${GATEWAY_PROVIDER_ID}/${modelId}`}
      defaultKey=""
      loading={loading}
      prefer="down"
      heading={{ title: '选择助手', hint: '只列支持工具调用的助手' }}
      onChange={(key) => pick(key.slice(key.indexOf('/') + 1))}
      onAdd={() => toast('err', '云端写作的助手由栖墨提供，不需要在这里管理')}
    />
  );
  return (
    <div className={styles.assistant}>
      <b>助手</b>
      {content}
    </div>
  );
}

function asChatModel({ id, displayName, description, pricing }: GatewayModel): ChatModel {
  const name = displayName || id;
  return {
    ref: { providerId: GATEWAY_PROVIDER_ID, modelId: id },
    label: `栖墨云端网关 · ${name}`,
    providerName: '栖墨云端网关',
    name,
    managed: true,
    description: description ?? undefined,
    pricing,
  };
}

const TONE: Partial<Record<CloudWriterStatus, 'ok' | 'danger' | 'accent'>> = {
  running: 'accent',
  completed: 'ok',
  failed: 'danger',
};

function RunView({ run, events, pollFailed }: FollowedRun) {
  const { status, steps, filesChanged, errorCode, changes } = run;
  const ended = isCloudWriterRunEnded(status);
  return (
    <>
      <p className={styles.facts}>
        <span>第 {steps} 步</span>
        <span>改了 {filesChanged} 个文件</span>
        <Badge tone={TONE[status]}>{statusText(status)}</Badge>
      </p>
      {errorCode && <p className={styles.warning}>{cloudWriterErrorText(errorCode)}</p>}
      <ol className={styles.log} aria-label="运行过程">
        {events.map((event) => (
          <EventRow key={event.seq} event={event} />
        ))}
        {!ended && (
          <li className={styles.now} role="status">
            <Spinner size={13} />
            {cloudWriterProgress(status, events.at(-1), pollFailed)}
          </li>
        )}
      </ol>
      {ended && changes.length > 0 && (
        <section>
          <h3>改动清单</h3>
          <ul className={styles.changes}>
            {changes.map(({ path, op }) => (
              <li key={path}>
                {path} <span>{opText(op)}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}

const EventRow = ({ event }: { event: CloudWriterEvent }) => {
  const text = eventText(event);
  return (
    <li data-kind={event.kind} title={text}>
      {text}
    </li>
  );
};

const RevertSummary = ({ result }: { result: CloudWriterRevertResult }) => (
  <div role="status" className={styles.reverted}>
    {revertLines(result).map((line) => (
      <p key={line}>{line}</p>
    ))}
  </div>
);
