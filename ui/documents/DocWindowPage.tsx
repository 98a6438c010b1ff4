import { useEffect, useRef, useState } from 'react';
import { codeOf } from '../../common/errors';
import { nameOf } from '../../common/paths';
import { useApp } from '../state/app-store';
import { errorText } from '../state/app-store-session';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { ToastHost } from '../widgets/ToastHost';
import { TopLoadingBar } from '../widgets/TopLoadingBar';
import EditorPage from './EditorPage';
import { hashParams } from './hash-params';

type Phase = { readonly kind: 'loading' | 'ready' } | { readonly kind: 'error'; readonly text: string };

async function openFile(parameters: Readonly<Record<string, string>>): Promise<void> {
  const { nodeId, workspaceId, path } = parameters;
  if (!nodeId) throw new Error('缺少文件参数，请从文件列表重新打开。');
  const node = await invoke('node:get', { id: nodeId }).catch((error) => {
    // A chapter on this computer can be read and written without the service.
    if (workspaceId && path && ['NETWORK', 'TIMEOUT'].includes(codeOf(error) ?? '')) return null;
    throw error;
  });
  useApp.setState({
    currentWorkspaceId: node?.workspaceId || workspaceId || null,
    wsHome: false,
    openNodeId: nodeId,
    openNodePath: node?.path ?? path ?? '',
    openNode: node,
    annotations: [],
    selLines: null,
  });
  if (node) await useApp.getState().refreshAnnotations();
}

/** The window of one file. Once its text is there, nothing but closing takes it away: no sign-out, no reload. */
export default function DocWindowPage() {
  const booted = useApp((app) => app.booted);
  const authenticated = useApp((app) => app.authenticated);
  const path = useApp((app) => app.openNodePath);
  const [phase, setPhase] = useState<Phase>({ kind: 'loading' });
  const [parameters] = useState(() => hashParams());
  const opened = useRef(false);

  useEffect(() => {
    if (!booted || opened.current) return;
    if (!authenticated) {
      setPhase({ kind: 'error', text: '登录已过期。请到主窗口重新登录后再打开文件。' });
      return;
    }
    let shown = true;
    setPhase({ kind: 'loading' });
    openFile(parameters).then(
      () => {
        if (!shown) return;
        opened.current = true;
        setPhase({ kind: 'ready' });
      },
      (error) => shown && setPhase({ kind: 'error', text: errorText(error) }),
    );
    return () => {
      shown = false;
    };
  }, [booted, authenticated, parameters]);

  useEffect(() => {
    if (path) document.title = `${nameOf(path)} · 栖墨批注`;
  }, [path]);

  if (phase.kind === 'loading') return <EmptyState kind="loading" title="正在打开文档…" />;
  if (phase.kind === 'error') {
    return (
      <EmptyState
        kind="failed"
        title="文档窗口没能打开"
        action={<Button onClick={() => window.close()}>关闭窗口</Button>}
      >
        {phase.text}
      </EmptyState>
    );
  }
  return (
    <>
      <TopLoadingBar />
      <EditorPage />
      <ToastHost />
    </>
  );
}
