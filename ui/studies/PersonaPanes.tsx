import { grouped } from '../state/amounts';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Disclosure } from '../widgets/Disclosure';
import { EmptyState } from '../widgets/EmptyState';
import { Seg } from '../widgets/Seg';
import { TextField } from '../widgets/TextField';
import { BUDGETS, CHANNEL_LABEL, CHANNELS, DEFAULT_BUDGET, renderEvidence } from './evidence';
import type { PersonaResult, PersonaSession, PersonaState } from './persona-session';
import styles from './Study.module.css';
import { PromptBox } from './StudyParts';
import type { StudyState } from './study-session';
import type { ReferenceBases } from './use-reference-bases';

export interface PersonaPaneProps {
  session: PersonaSession;
  state: StudyState<PersonaResult>;
  persona: PersonaState;
  bases: ReferenceBases;
}

const unitOf = ({ book }: StudyState<unknown>): string => (book?.singleFile ? '段' : '章');

const BUDGET_OPTIONS = BUDGETS.map((budget) => ({
  value: budget,
  label: `约 ${budget / 1000} 千字证据${budget === DEFAULT_BUDGET ? '（推荐）' : ''}`,
}));

export function RolePane({ session, state, persona }: PersonaPaneProps) {
  const { book } = state;
  if (!book) return null;
  const { suggestions, role, aliases, budget, gathering } = persona;
  return (
    <section className={styles.pane} aria-label="选角色">
      <p className={styles.dim}>
        《{session.bookTitle()}》共 {book.sections.length} {unitOf(state)} · 约{' '}
        {grouped(Math.round(book.totalChars / 1000))} 千字。 选一个你想研究的角色：<b>它为什么立得住</b>
        ——不是复述剧情，而是他看世界的方式、遇事怎么选、怎么说话、绝不做什么。
      </p>
      {suggestions.length > 0 && (
        <div>
          <h3>书里高频出现的人物（点一下填入）</h3>
          <ChipGroup label="书里高频出现的人物">
            {suggestions.map(({ name, count, via }) => (
              <Chip
                key={name}
                pressed={name === role}
                title={`${via === 'speaker' ? '当过说话人' : '高频出现'} · ${count} 次`}
                onClick={() => session.setRole(name)}
              >
                {name}
              </Chip>
            ))}
          </ChipGroup>
          <p className={styles.dim}>候选只是从样本里按高频猜的，可能含地名 / 功法；以你的判断为准。</p>
        </div>
      )}
      <div className={styles.fields}>
        <TextField label="角色名" placeholder="例如：陆小满" value={role} onChange={session.setRole} />
        <TextField
          label="别称（顿号分隔，可空）"
          placeholder="例如：小满、陆姑娘"
          value={aliases}
          onChange={session.setAliases}
        />
      </div>
      <div>
        <h3>取证规模</h3>
        <div className={styles.row}>
          <Seg label="取证规模" value={budget} options={BUDGET_OPTIONS} onChange={session.setBudget} />
          <span className={styles.dim}>
            越大越准，也越费助手额度；32 千字约等于一次 云端助手 对话的舒适上限
          </span>
        </div>
      </div>
      <div className={styles.foot}>
        <Button
          variant="primary"
          busy={gathering}
          disabled={!role.trim()}
          onClick={() => void session.runEvidence()}
        >
          {gathering ? '正在从整本书里取证…' : '取证 →'}
        </Button>
      </div>
    </section>
  );
}

export function EvidencePane({ session, state, persona }: PersonaPaneProps) {
  const { pack } = persona;
  if (!pack) {
    return (
      <EmptyState
        title="还没有取证：先选一个角色。"
        action={<Button onClick={() => session.go('role')}>去选角色</Button>}
      />
    );
  }
  const { items, relations, hotChapters } = pack;
  return (
    <section className={styles.pane} aria-label="取证">
      <p>
        <b>取证结果</b>：「{pack.name}」全书提及 <b>{grouped(pack.mentions)}</b> 次，出现在 {pack.chaptersHit}
        /{pack.chaptersTotal} 个{unitOf(state)}（{pack.firstChapter} → {pack.lastChapter}）。取了{' '}
        <b>{items.length}</b> 条证据、约 {grouped(pack.usedChars)}{' '}
        字，按书中先后排列，覆盖全书而不是开头几万字。
      </p>
      <div>
        <h3>四个取证角度</h3>
        <dl className={styles.facts}>
          {CHANNELS.map((channel) => [
            <dt key={channel}>{CHANNEL_LABEL[channel]}</dt>,
            <dd key={`${channel}-count`}>{items.filter((item) => item.channel === channel).length} 条</dd>,
          ])}
          {relations.length > 0 && (
            <>
              <dt>常与他同场</dt>
              <dd>{relations.map(({ name }) => name).join('、')}</dd>
            </>
          )}
          {hotChapters.length > 0 && (
            <>
              <dt>提及最密（转折点候选）</dt>
              <dd>
                {hotChapters
                  .slice(0, 3)
                  .map(({ label }) => label)
                  .join('；')}
              </dd>
            </>
          )}
        </dl>
      </div>
      <Disclosure summary={`看看将投喂的证据原文（${items.length} 条）`}>
        <pre className={styles.source}>{renderEvidence(pack)}</pre>
      </Disclosure>
      <div className={styles.foot}>
        <Button onClick={() => session.go('role')}>← 换个角色 / 规模</Button>
        <Button variant="primary" onClick={session.genPrompt}>
          生成提示词 →
        </Button>
      </div>
    </section>
  );
}

export const PersonaPromptPane = ({ session, state }: PersonaPaneProps) => (
  <section className={styles.pane} aria-label="生成提示词">
    <p className={styles.dim}>
      提示词在本机组装；协议是衡镜方法的小说角色版（心智框架三重检验 / 决策启发式 / 表达 DNA / 底线 / 诚实边界
      / 三问验证）。 点「交给云端助手」会填进「云端协助 → 云端助手」，
      <b>发送仍由你按；发送后取证片段会交给所选助手</b>；云端助手把 JSON 写进{' '}
      <code>{session.resultPath()}</code>。 下一步用于查看或粘贴结果，不会自动开始生成。
    </p>
    <PromptBox study={session.study} state={state} onHand={() => void session.study.handToAgent()} />
    <div className={styles.foot}>
      <Button onClick={() => session.go('evidence')}>← 上一步</Button>
      <Button onClick={() => session.go('save')}>下一步：粘贴 / 读取结果 →</Button>
    </div>
  </section>
);
