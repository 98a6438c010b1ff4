import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { Drawer } from '../widgets/Drawer';
import { EmptyState } from '../widgets/EmptyState';
import { IconCheck, IconCopy, IconSparkles } from '../widgets/icons';
import { isEnterSubmit } from '../widgets/keys';
import { TextField } from '../widgets/TextField';
import { CategoryLegend, ContextStack } from './ContextStack';
import { InjectionRow } from './InjectionRow';
import { injectedItems, usedPercent } from './injection';
import { fullText, RECAP_COLOR, type RecapFile, recapPreview } from './recaps';
import { useFlash } from './use-flash';
import { useRecaps, useTrial } from './use-injection';
import styles from './WriterIdeationPanel.module.css';

interface WriterIdeationPanelProps {
  /** The book. */
  workspaceId: string;
  onClose: () => void;
}

/** Tries out which knowledge the assistant would get for the next piece of writing. */
export function WriterIdeationPanel({ workspaceId, onClose }: WriterIdeationPanelProps) {
  const trial = useTrial(workspaceId);
  const recaps = useRecaps(workspaceId);
  const [copied, flashCopied] = useFlash(1_600);
  const { answer, busy, query } = trial;
  const recapChars = recaps.chosen.reduce((sum, { text }) => sum + text.length, 0);
  const text = answer?.text ? fullText(recaps.chosen, answer.text) : '';

  async function copy() {
    const { handleError, showToast } = useApp.getState();
    try {
      await invoke('clipboard:write', { text });
    } catch (error) {
      handleError(error);
      return;
    }
    flashCopied();
    const count = recaps.chosen.length;
    showToast(
      'ok',
      count > 0
        ? `已复制（前情 ${count} 章 + 知识注入文本）`
        : '注入文本已复制（可贴给 云端助手，或对照检查自动注入是否合理）',
    );
  }

  return (
    <Drawer
      title="写手构思 A"
      subtitle="这次写作，云端助手会参考哪些知识"
      icon={<IconSparkles />}
      size="lg"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>关闭</Button>
          <Button
            icon={<IconSparkles />}
            disabled={!text}
            onClick={() => {
              const about = { workspaceId, stage: 'plan', isMaterial: true };
              useApp.getState().handToAgentWindow(text, about);
            }}
          >
            交给云端助手
          </Button>
          <Button
            variant="primary"
            icon={copied ? <IconCheck /> : <IconCopy />}
            disabled={!text}
            onClick={() => void copy()}
          >
            {copied ? '已复制' : '复制注入文本'}
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        <div className={styles.query}>
          <TextField
            label="这次要写什么？（一句话交代剧情/场景，用于关键词召回）"
            placeholder="例如：姜黎在青云宗山门前被拦下，第一次动用经脉之力"
            value={query}
            onChange={trial.setQuery}
            onKeyDown={(event) => {
              if (isEnterSubmit(event)) trial.again();
            }}
          />
          <Button busy={busy} onClick={trial.again}>
            {busy ? '试算中…' : '试算'}
          </Button>
        </div>
        {!answer && busy && <EmptyState kind="loading" title="试算中…" />}
        {!answer && !busy && (
          <EmptyState kind="failed" title="这次没有算出来">
            检查网络后点「试算」重试。
          </EmptyState>
        )}
        {answer && (
          <>
            <Budget trial={trial} recapChars={recapChars} />
            <ContextStack
              items={answer.items}
              budget={answer.budget}
              used={answer.usedChars}
              recapChars={recapChars}
            />
            <CategoryLegend items={answer.items} recapChars={recapChars} />
            <RecapList recaps={recaps} />
            <ul className={styles.rows}>
              {answer.items.map((it) => (
                <InjectionRow
                  key={it.entryId}
                  it={it}
                  checked={trial.checked.has(it.entryId)}
                  disabled={busy}
                  onToggle={() => trial.toggle(it.entryId)}
                />
              ))}
            </ul>
            {answer.items.length === 0 && (
              <EmptyState title="这个空间还没有可用知识。先去「长篇设定集」写点设定，或订阅一个官方参考库。" />
            )}
            <p className={styles.hint}>未勾选的条目不会进入这次注入；勾选后占用字数会实时重算。</p>
          </>
        )}
      </div>
    </Drawer>
  );
}

interface BudgetProps {
  trial: ReturnType<typeof useTrial>;
  recapChars: number;
}

function Budget({ trial: { answer, busy, manual, automatic }, recapChars }: BudgetProps) {
  if (!answer) return null;
  const { items, usedChars, budget } = answer;
  return (
    <div className={styles.budget}>
      <p>
        将注入 <b>{injectedItems(items).length}</b> 条 · 占用 <b>{usedChars}</b> / {budget} 字（
        {usedPercent(answer)}%）
        {recapChars > 0 && (
          <>
            {' '}
            · 前情 <b>{recapChars}</b> 字
          </>
        )}
        {items.some(({ selected, truncated }) => selected && truncated) && (
          <span className={styles.warn}> · 有条目被截断</span>
        )}
      </p>
      {manual && (
        <Button size="sm" disabled={busy} onClick={automatic}>
          恢复自动
        </Button>
      )}
    </div>
  );
}

function RecapList({ recaps: { loaded, ticked, toggle } }: { recaps: ReturnType<typeof useRecaps> }) {
  if (!loaded) return null;
  const { recaps, outdated } = loaded;
  return (
    <>
      {outdated.length > 0 && (
        <p role="alert" className={styles.outdated}>
          第 {outdated.join('、')} 章正文已修改，旧摘要没有带入前情。请重新结算这些章节。
        </p>
      )}
      {recaps.length > 0 && (
        <section>
          <h3 className={styles.title}>前情提要（最近 {recaps.length} 章的结算摘要，复制时会拼在最前面）</h3>
          <ul className={styles.rows}>
            {recaps.map((recap) => (
              <RecapRow
                key={recap.chapter}
                recap={recap}
                ticked={ticked.has(recap.chapter)}
                onToggle={() => toggle(recap.chapter)}
              />
            ))}
          </ul>
        </section>
      )}
      {recaps.length === 0 && outdated.length === 0 && (
        <p className={styles.hint}>
          还没有章节结算摘要。写完一章去「章节结算」走一遍，之后写下一章时这里会自动带上前情——
          否则云端助手每一章都在"失忆重启"。
        </p>
      )}
    </>
  );
}

interface RecapRowProps {
  recap: RecapFile;
  ticked: boolean;
  onToggle: () => void;
}

const RecapRow = ({ recap: { chapter, text }, ticked, onToggle }: RecapRowProps) => (
  <li>
    <Checkbox checked={ticked} onChange={onToggle}>
      <span className={styles.recap} style={{ background: RECAP_COLOR }}>
        前情
      </span>{' '}
      <b>第 {chapter} 章</b> <span className={styles.hint}>{text.length} 字</span>
      <span className={styles.preview}>{recapPreview(text)}</span>
    </Checkbox>
  </li>
);
