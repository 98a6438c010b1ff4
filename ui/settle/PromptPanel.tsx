import { useInCloud } from '../book/files-elsewhere';
import { planningText } from '../book/scene-plan';
import { chapterWords } from '../chapter/chapter-text';
import { GenreRulesToggle } from '../library/GenreRulesToggle';
import { resolveMethods } from '../library/method-cards';
import { grouped } from '../state/amounts';
import { Button } from '../widgets/Button';
import { Disclosure } from '../widgets/Disclosure';
import { EmptyState } from '../widgets/EmptyState';
import { IconCopy, IconFileText, IconRobot } from '../widgets/icons';
import { MarkdownView } from '../widgets/MarkdownView';
import { Note } from '../widgets/Note';
import { TextArea } from '../widgets/TextArea';
import styles from './parts.module.css';
import type { SettleSession } from './settle-session';
import { SETTLE_BODY_LIMIT } from './settle-sources';
import { bodyOf, type SettleState } from './settle-state';

interface PromptPanelProps {
  session: SettleSession;
  state: SettleState;
  workspaceId: string;
}

/** What the assistant is asked, and with what beside the chapter. */
export function PromptPanel({ session, state, workspaceId }: PromptPanelProps) {
  const { picked, plan, prompt, fullBody, loading, sourceError, busy, reading } = state;
  const inCloud = useInCloud(workspaceId);
  if (!picked) return null;
  if (reading && !fullBody) return <EmptyState kind="loading" title="正在读取正文…" />;
  const { form, problems, selections } = plan;
  const methods = resolveMethods({ stage: 'settle', form, problems, selectedKeys: selections.settle });
  const adopted = planningText(plan);
  const isClosed = loading || reading || sourceError !== '';

  return (
    <section className={styles.panel} aria-label="生成提示词">
      <div className={styles.row}>
        <IconFileText size={15} />
        <p>
          第 <b>{picked.ch}</b> 章 · <code>{picked.path}</code>
          {bodyOf(state).bodyTruncated && `（正文超过 ${SETTLE_BODY_LIMIT} 字，已截断进提示词）`} · 正文{' '}
          <b>{grouped(chapterWords(fullBody))}</b> 字
        </p>
      </div>
      <p className={styles.dim}>
        提示词在<b>本机</b>组装{!inCloud && '（正文不上云）'}
        。点「交给云端助手」：助手写好结果后<b>自动读回并解析</b>
        ；也可以复制给<b>你自己的 云端助手</b>，把返回的 JSON 粘回下一步。
      </p>
      {adopted && (
        <Disclosure summary="作者采用的本章规划（仅用于比较，未发生的规划不当事实）">
          <MarkdownView source={adopted} />
        </Disclosure>
      )}
      {methods.items.length > 0 && (
        <Disclosure
          summary={`本次结算方法 · ${methods.items.length} 张 · ${methods.usedChars} / ${methods.budget} 字`}
        >
          {methods.items.map(({ key, reason, body }) => (
            <div key={key}>
              <p className={styles.dim}>{reason}</p>
              <MarkdownView source={body} />
            </div>
          ))}
        </Disclosure>
      )}
      {methods.errors.map((error) => (
        <Note key={error} tone="danger">
          {error}
        </Note>
      ))}
      {methods.warnings.map((warning) => (
        <Note key={warning}>{warning}</Note>
      ))}
      <GenreRulesToggle workspaceId={workspaceId} scope="chapter" />
      {prompt ? (
        <>
          <div className={styles.row}>
            <Button
              variant="primary"
              icon={<IconRobot />}
              disabled={isClosed || busy}
              onClick={() => void session.handToAssistant()}
            >
              交给云端助手
            </Button>
            <Button icon={<IconCopy />} disabled={isClosed} onClick={() => void session.copyPrompt()}>
              复制提示词
            </Button>
            <Button variant="ghost" onClick={() => void session.pasteResult()}>
              我已拿到结果，去粘贴
            </Button>
            <Button variant="ghost" className={styles.push} disabled={isClosed} onClick={session.generate}>
              重新生成
            </Button>
          </div>
          <TextArea
            readOnly
            aria-label="结算提示词"
            className={styles.text}
            rows={10}
            value={prompt}
            onChange={() => {}}
            onFocus={(event) => event.target.select()}
          />
        </>
      ) : (
        <div className={styles.row}>
          <Button variant="primary" disabled={busy || isClosed} onClick={session.generate}>
            生成结算提示词
          </Button>
        </div>
      )}
    </section>
  );
}
