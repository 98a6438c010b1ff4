import { settlePendingPath } from '../../common/chapter-review';
import { Button } from '../widgets/Button';
import { Note } from '../widgets/Note';
import { TextArea } from '../widgets/TextArea';
import styles from './parts.module.css';
import type { SettleSession } from './settle-session';
import type { SettleState } from './settle-state';

const EXAMPLE = `{
  "chapter": 12,
  "summary": "…",
  "hookOps": { … }
}`;

interface PastePanelProps {
  session: SettleSession;
  state: SettleState;
}

/** The assistant's answer as text: read from its file, or pasted. */
export function PastePanel({ session, state }: PastePanelProps) {
  const { picked, rawJson, parseErr, busy, reading } = state;
  if (!picked) return null;
  return (
    <section className={styles.panel} aria-label="粘贴结果">
      <div className={styles.row}>
        <p>
          把 云端助手 返回的 JSON 粘进来（带 ```json 围栏也可以）；如果 云端助手
          已经写回文件，点右边按钮直接读取
        </p>
        <Button size="sm" className={styles.push} onClick={() => void session.readPending()}>
          读取 <code>{settlePendingPath(picked.ch)}</code>
        </Button>
      </div>
      <TextArea
        aria-label="结算结果"
        className={styles.text}
        rows={9}
        spellCheck={false}
        placeholder={EXAMPLE}
        value={rawJson}
        onChange={session.typeResult}
      />
      {parseErr && <Note tone="danger">{parseErr} —— 请检查是不是 JSON 被截断了</Note>}
      <div className={styles.row}>
        <Button variant="primary" disabled={busy || reading || rawJson.trim() === ''} onClick={session.parse}>
          解析并预览
        </Button>
        <Button variant="ghost" className={styles.push} onClick={() => session.go('prompt')}>
          回上一步
        </Button>
      </div>
    </section>
  );
}
