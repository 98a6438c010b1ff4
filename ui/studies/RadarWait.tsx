import { useStore } from 'zustand';
import { textFingerprint } from '../../common/text';
import { WaitingForResult } from '../book/WaitingForResult';
import { Button } from '../widgets/Button';
import { Disclosure } from '../widgets/Disclosure';
import { Note } from '../widgets/Note';
import { TextArea } from '../widgets/TextArea';
import type { RadarScan, RadarSession } from './radar-session';
import styles from './Study.module.css';

interface RadarWaitProps {
  workspaceId: string;
  session: RadarSession;
  scan: RadarScan;
  isHosted: boolean;
}

/** A scan is with the assistant; its answer comes by itself, or the author brings it. */
export function RadarWait({ workspaceId, session, scan, isHosted }: RadarWaitProps) {
  const { note, pasted, busy } = useStore(session.store);
  return (
    <section className={styles.pane} aria-label="等待雷达结果">
      {scan.copied ? (
        <Note tone="plain">提示词已复制。请交给助手，完成后将回复的 JSON 粘贴到下方。</Note>
      ) : (
        <WaitingForResult
          workspaceId={workspaceId}
          record={{ path: scan.path, baseHash: textFingerprint(''), at: scan.at }}
        >
          已递交雷达任务。在「云端协助 → 云端助手」里检查助手后按发送；云端助手写完 <code>{scan.path}</code>{' '}
          会自动读回。
        </WaitingForResult>
      )}
      {note && <Note>{note}</Note>}
      <div className={styles.row}>
        <Button onClick={() => void session.check('manual')}>我已拿到结果，立即读取</Button>
        {isHosted && <Button onClick={session.handAgain}>重新交给云端助手</Button>}
        <Button variant="ghost" onClick={session.backToForm}>
          放弃
        </Button>
      </div>
      <Disclosure summary="云端助手 写不了文件？把它回复的 JSON 粘到这里" open={scan.copied}>
        <div className={styles.pane}>
          <TextArea
            aria-label="助手回复的 JSON"
            className={styles.long}
            rows={8}
            value={pasted}
            onChange={session.setPasted}
          />
          <div className={styles.row}>
            <Button
              variant="primary"
              busy={busy}
              disabled={!pasted.trim()}
              onClick={() => void session.takePasted()}
            >
              解析、保存并预览
            </Button>
          </div>
        </div>
      </Disclosure>
    </section>
  );
}
