import { useCallback, useEffect, useState } from 'react';
import { messageOf } from '../../common/errors';
import { readWorkspaceText } from '../book/writing-file';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { intoView } from '../widgets/into-view';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import { lengthOf } from './checks';
import { useBlueprintDrawer } from './drawer-store';
import styles from './NotesStart.module.css';
import {
  detectNotes,
  generateFromNotes,
  NOTE_ITEM_LABEL,
  NOTES_MAX,
  NOTES_MIN,
  NOTES_RESULT_PATH,
  type NoteItem,
  readBackNotes,
} from './notes';
import { RawResult } from './RawResult';
import { RoundStatus } from './RoundStatus';
import { appRoundDeps } from './round';
import { refusedRound } from './round-store';
import screen from './Screen.module.css';
import { StepFoot } from './StepFoot';
import { loadNotesDraft, type NotesDraft, saveNotesDraft } from './start-drafts';
import { ChannelChoice, GenreChoice } from './TrackChoice';
import { useRound } from './use-round';

const EXAMPLE = `可以直接粘贴，例如：
书名：…  题材：…  一句话核心：…
主角：…  金手指：…  世界观：…
核心冲突 / 爽点：…`;

interface StartProps {
  ws: string;
  bookTitle: string;
}

/** Begins with what the author has written down already. */
export function NotesStart({ ws, bookTitle }: StartProps) {
  const [draft, setDraft] = useState(() => loadNotesDraft(ws));
  const [isWaiting, setWaiting] = useState(false);
  // What came while the drawer was closed is shown when it is opened.
  const [left] = useState(() => refusedRound(ws, ['notes']));
  const [error, setError] = useState(left?.message ?? '');
  const [raw, setRaw] = useState(left?.raw ?? '');
  const round = useRound(ws);
  const { isActive } = round;

  const lookForResult = useCallback(async () => {
    const text = await readWorkspaceText(invoke, ws, NOTES_RESULT_PATH);
    setWaiting(Boolean(text?.trim()));
  }, [ws]);
  useEffect(() => void lookForResult(), [lookForResult]);

  const change = (patch: Partial<NotesDraft>) => {
    const next = { ...draft, ...patch };
    setDraft(next);
    saveNotesDraft(ws, next);
  };
  const count = lengthOf(draft.text);
  const isValid = count >= NOTES_MIN && count <= NOTES_MAX;

  const run = (make: typeof generateFromNotes) =>
    round.submit(async () => {
      setError('');
      setRaw('');
      const { wanChars } = useBlueprintDrawer.getState().place;
      try {
        const result = await make(appRoundDeps(), ws, { ...draft, bookTitle, wanChars });
        if (result.ok) return;
        setError(result.message);
        setRaw(result.raw ?? '');
      } catch (failure) {
        setError(messageOf(failure));
      }
      // What the assistant wrote need not be written again.
      await lookForResult();
    });

  return (
    <div className={screen.screen}>
      <div>
        <h3>把你已有的想法贴进来</h3>
        <p className={screen.note}>
          随便什么格式：笔记、设定表、大纲、聊天记录。原文写明的会保留原意，没写到的由助手补齐。
        </p>
      </div>
      {isWaiting && !isActive && (
        <div className={screen.waiting}>
          <p>助手上次写好的结果还在</p>
          <Button onClick={() => void run(readBackNotes)}>读回上次的结果</Button>
        </div>
      )}
      <div className={styles.notes}>
        <TextArea
          label="已有的内容"
          rows={13}
          placeholder={EXAMPLE}
          disabled={isActive}
          error={count > NOTES_MAX ? `${count} 字，最多 8000 字：先删掉和这本书无关的部分` : undefined}
          hint={`${count} 字 · 建议 500–3000 字，越具体越贴合`}
          value={draft.text}
          onChange={(text) => change({ text })}
        />
        <Found text={draft.text} />
      </div>
      <RawResult
        error={raw && error}
        raw={raw}
        lead={`助手写的结果读不出来：${error}。下面是它写的原文，可以复制走。`}
        disabled={!isValid || isActive}
        onRetry={() => void run(generateFromNotes)}
      />
      <GenreChoice
        label="题材（可不选）"
        value={draft.genre}
        disabled={isActive}
        onPick={(genre) => change({ genre: genre === draft.genre ? '' : genre })}
      />
      <ChannelChoice
        label="频道（可不选）"
        value={draft.channel}
        disabled={isActive}
        onPick={(channel) => change({ channel: channel === draft.channel ? '' : channel })}
      />
      <TextField
        label="额外要求（可不填）"
        placeholder="例如：主线走复仇线；不要系统金手指"
        disabled={isActive}
        value={draft.extra}
        onChange={(extra) => change({ extra })}
      />
      {error && !raw && (
        <p key={error} ref={intoView} role="alert" className={screen.error}>
          {error}
        </p>
      )}
      <StepFoot>
        {isActive ? (
          <RoundStatus ws={ws} text={round.status} canStop={round.canStop} />
        ) : (
          <>
            <Button
              className={screen.back}
              onClick={() => useBlueprintDrawer.getState().go({ step: 'launch' })}
            >
              ← 返回
            </Button>
            {count < NOTES_MIN && <span className={screen.note}>先贴入至少 30 字</span>}
            <Button variant="primary" disabled={!isValid} onClick={() => void run(generateFromNotes)}>
              生成蓝图
            </Button>
          </>
        )}
      </StepFoot>
    </div>
  );
}

function Found({ text }: { text: string }) {
  const found = detectNotes(text);
  return (
    <aside className={styles.found}>
      <b>你的内容里已经有</b>
      <ul>
        {Object.entries(NOTE_ITEM_LABEL).map(([item, label]) => {
          const isThere = found[item as NoteItem];
          return (
            <li key={item} data-there={isThere || undefined}>
              <i aria-hidden>{isThere ? '●' : '○'}</i>
              <span>{label}</span>
              <span>{isThere ? '已有' : '助手补齐'}</span>
            </li>
          );
        })}
      </ul>
      <p>按关键词粗略判断</p>
    </aside>
  );
}
