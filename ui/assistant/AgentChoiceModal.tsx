import { useState } from 'react';
import { useInCloud } from '../book/files-elsewhere';
import { assistantDisplayText } from '../state/wording';
import { Button } from '../widgets/Button';
import { Dialog } from '../widgets/Dialog';
import styles from './AgentChoiceModal.module.css';
import { AgentModelPickerModal } from './AgentModelPickerModal';
import { AssistantCell } from './AssistantCell';
import { desktopModelKey, desktopUnavailableText, keepModelKey } from './desktop-agent';
import { useDesktopAgent } from './use-desktop-agent';

/** Who takes a piece of work: always the computer that hosts the workspace. */
export interface AgentChoice {
  readonly executor: 'desktop';
  /** Model key; absent leaves the choice to the host. */
  readonly model?: string;
  readonly label: string | null;
}

interface AgentChoiceModalProps {
  workspaceId: string;
  title: string;
  hint?: string;
  confirmText?: string;
  /** The model key of the last round. */
  prevModel?: string | null;
  onClose: () => void;
  /** A failure keeps the dialog open; the caller tells of it. */
  onConfirm: (choice: AgentChoice) => unknown;
}

/** Confirms that a piece of work goes to the host's assistant, and which of its models takes it. */
export function AgentChoiceModal({
  workspaceId,
  title,
  hint,
  confirmText = '交给云端助手处理',
  prevModel,
  onClose,
  onConfirm,
}: AgentChoiceModalProps) {
  const desktop = useDesktopAgent(workspaceId);
  const [wanted, setWanted] = useState(prevModel ?? '');
  const [busy, setBusy] = useState(false);
  const [picking, setPicking] = useState(false);
  const blocked = desktopUnavailableText(desktop, useInCloud(workspaceId));
  const chosen = desktop ? keepModelKey(desktop, wanted) : wanted;

  async function confirm() {
    setBusy(true);
    const model = desktop?.models.find((one) => desktopModelKey(one) === chosen);
    try {
      await onConfirm({ executor: 'desktop', model: chosen || undefined, label: model?.label ?? null });
      onClose();
    } catch {
      // The caller has told why; the choice stays for another try.
    } finally {
      setBusy(false);
    }
  }

  return (
    <Dialog
      title={title}
      dismissible={!busy}
      onClose={onClose}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            取消
          </Button>
          <Button
            variant="primary"
            disabled={blocked !== null}
            busy={busy}
            title={blocked ? '主设备不可用，暂时无法发起' : undefined}
            onClick={confirm}
          >
            {busy ? '提交中…' : confirmText}
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        {desktop && !blocked && (
          <p className={styles.host}>主设备「{desktop.hostDeviceName ?? ''}」执行 · 云端只转发助手请求</p>
        )}
        {hint && <p className={styles.hint}>{assistantDisplayText(hint)}</p>}
        <AssistantCell
          desktop={desktop}
          selected={chosen}
          blocked={blocked}
          onOpen={() => setPicking(true)}
        />
      </div>
      {picking && desktop && (
        <AgentModelPickerModal
          models={desktop.models}
          defaultModel={desktop.defaultModel}
          selected={chosen}
          onSelect={setWanted}
          onClose={() => setPicking(false)}
        />
      )}
    </Dialog>
  );
}
