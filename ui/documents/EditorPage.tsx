import type { EditorView } from '@codemirror/view';
import { useRef, useState } from 'react';
import { OcrHistoryModal } from '../knowledge/OcrHistoryModal';
import { useApp } from '../state/app-store';
import { BACKGROUND, invoke } from '../state/request';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { IconChat, IconFileText, IconScan } from '../widgets/icons';
import { AnnotationSidebar } from './AnnotationSidebar';
import { openComposer, openComposerFor } from './composer';
import { DocumentBanners } from './DocumentBanners';
import { DocumentHead } from './DocumentHead';
import type { DocumentSession } from './document-state';
import styles from './EditorPage.module.css';
import { ImagePreviewPanel, NonTextFilePanel } from './FilePanels';
import { fileViewOf } from './full-text';
import { TextEditor } from './TextEditor';
import { TextLoadState } from './TextLoadState';
import { insertAfterSelection, visibleLines } from './text-editor';
import { useDocument, useDocumentSession, useEditLease, useUnsavedGuard } from './use-document';

/** Reads, edits and annotates the open file. */
export default function EditorPage() {
  const nodeId = useApp((app) => app.openNodeId);
  const path = useApp((app) => app.openNodePath);
  const setRoute = useApp((app) => app.setRoute);
  if (!nodeId) {
    return (
      <EmptyState
        icon={<IconFileText size={22} />}
        title="当前未打开文档"
        action={<Button onClick={() => setRoute('workspaces')}>返回上一级</Button>}
      >
        请从「全部文件」或「我的云盘」中选择一个 Markdown 或纯文本文件打开。
      </EmptyState>
    );
  }
  return <OpenFile key={nodeId} path={path} />;
}

function OpenFile({ path }: { path: string }) {
  // Decided once: a file that is renamed while its text is open stays a text.
  const [view] = useState(() => fileViewOf(path));
  if (view === 'text') return <TextPage />;
  return (
    <div className={styles.page}>
      <DocumentHead />
      <div className={styles.body}>
        <div className={styles.canvas}>{view === 'image' ? <ImagePreviewPanel /> : <NonTextFilePanel />}</div>
        <AnnotationSidebar />
      </div>
    </div>
  );
}

function TextPage() {
  const session = useDocumentSession();
  return session && <OpenText session={session} />;
}

function OpenText({ session }: { session: DocumentSession }) {
  const nodeId = useApp((app) => app.openNodeId) ?? '';
  const path = useApp((app) => app.openNodePath);
  const document = useDocument(session);
  const lease = useEditLease(nodeId);
  const editor = useRef<EditorView>(null);
  useUnsavedGuard(session, document.dirty);
  return (
    <div className={styles.page}>
      <DocumentHead session={session} document={document} focusText={() => editor.current?.focus()} />
      <DocumentBanners session={session} document={document} lease={lease} />
      <div className={styles.body}>
        <div className={styles.canvas}>
          {document.phase === 'ready' ? (
            <>
              <TextTools editor={editor} leaseHeld={lease.held} />
              <TextEditor session={session} path={path} viewRef={editor} />
            </>
          ) : (
            <TextLoadState
              error={document.phase === 'failed' ? document.loadError : null}
              onRetry={() => void session.load()}
            />
          )}
        </div>
        <AnnotationSidebar />
      </div>
    </div>
  );
}

interface TextToolsProps {
  editor: { readonly current: EditorView | null };
  leaseHeld: boolean;
}

function TextTools({ editor, leaseHeld }: TextToolsProps) {
  const selLines = useApp((app) => app.selLines);
  const [ocrOpen, setOcrOpen] = useState(false);

  const insertRecognised = (text: string, id: string) => {
    const { openNodeId, openNodePath: path, currentWorkspaceId, showToast } = useApp.getState();
    if (!editor.current) return;
    setOcrOpen(false);
    insertAfterSelection(editor.current, text);
    showToast('ok', '已插入到光标位置，记得保存（Ctrl+S）');
    const use = { id, workspaceId: currentWorkspaceId, nodeId: openNodeId, path };
    invoke('ocr:text-use', use, BACKGROUND).catch(() => {});
  };
  return (
    <div className={styles.tools}>
      <Button
        size="sm"
        variant="ghost"
        icon={<IconChat size={14} />}
        title="对当前屏幕可见的所有行添加批注（无需手动选择）"
        onClick={() => editor.current && openComposerFor(visibleLines(editor.current))}
      >
        批注当前页
      </Button>
      <Button
        size="sm"
        variant="ghost"
        icon={<IconScan size={14} />}
        title="打开识别文本库，把云端识别的文本插入当前文档"
        onClick={() => setOcrOpen(true)}
      >
        OCR 文本库
      </Button>
      {selLines && (
        <Button size="sm" title="点击为此选区添加批注" onClick={openComposer}>
          批注第 {selLines.start}-{selLines.end} 行 💬
        </Button>
      )}
      <span className={styles.space} />
      {leaseHeld && <Badge title="已获取编辑锁，其他设备暂时无法同时编辑此文件">🔒 编辑锁已持有</Badge>}
      {ocrOpen && (
        <OcrHistoryModal mode="insert" onInsert={insertRecognised} onClose={() => setOcrOpen(false)} />
      )}
    </div>
  );
}
