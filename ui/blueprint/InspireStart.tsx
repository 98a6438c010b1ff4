import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../common/errors';
import { usePlanPresets } from '../library/plan-presets';
import { synopsesFor } from '../library/preset-library';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { isEnterSubmit } from '../widgets/keys';
import { Labelled } from '../widgets/Labelled';
import { TextField } from '../widgets/TextField';
import { lengthOf } from './checks';
import { useBlueprintDrawer } from './drawer-store';
import styles from './InspireStart.module.css';
import { drawCards, generateFromInspire, MAX_TAGS, TAG_CHARS } from './inspire';
import { RawResult } from './RawResult';
import { RoundStatus } from './RoundStatus';
import { appRoundDeps, type RoundFailure } from './round';
import { refusedRound } from './round-store';
import screen from './Screen.module.css';
import { StepFoot } from './StepFoot';
import { StoryChoice } from './StoryChoice';
import { DRAFT_EVENT, type InspireDraft, loadDraft, saveDraft, shownIdeas, storyOf } from './start-drafts';
import { ChannelChoice, GenreChoice } from './TrackChoice';
import { useRound } from './use-round';

type Task = 'cards' | 'blueprint';

/** Begins with a vague idea: a channel, a genre and one story. */
export function InspireStart({ ws, bookTitle }: { ws: string; bookTitle: string }) {
  const [draft, setDraft] = useState(() => loadDraft(ws));
  // What came while the drawer was closed is shown when it is opened.
  const [left] = useState(() => refusedRound(ws, ['inspire-cards', 'blueprint']));
  const [error, setError] = useState(left?.message ?? '');
  const [raw, setRaw] = useState(left?.raw ?? '');
  const [task, setTask] = useState<Task>(left?.task === 'blueprint' ? 'blueprint' : 'cards');
  const round = useRound(ws, '正在保存结果');
  const { isActive } = round;
  const presets = synopsesFor(usePlanPresets(), draft.genre);
  const latest = useRef(draft);

  useEffect(() => {
    const reload = (event: Event) => {
      if ((event as CustomEvent<string>).detail !== ws) return;
      latest.current = loadDraft(ws, latest.current);
      setDraft(latest.current);
    };
    window.addEventListener(DRAFT_EVENT, reload);
    return () => window.removeEventListener(DRAFT_EVENT, reload);
  }, [ws]);

  const change = (patch: Partial<InspireDraft>) => {
    latest.current = { ...latest.current, ...patch };
    setDraft(latest.current);
    saveDraft(ws, latest.current);
  };
  const { channel, genre, tags } = draft;
  const hasTrack = channel !== '' && genre !== '';
  const story = storyOf(draft, presets);

  const run = (next: Task) =>
    round.submit(async () => {
      if (!hasTrack) return;
      setError('');
      setRaw('');
      setTask(next);
      const { wanChars } = useBlueprintDrawer.getState().place;
      const input = { bookTitle, channel, genre, tags, wanChars };
      const deps = appRoundDeps();
      try {
        const result =
          next === 'cards'
            ? await drawCards(deps, ws, input, shownIdeas(draft, presets))
            : await generateFromInspire(deps, ws, { ...input, story });
        if (!result.ok) fail(result);
        else if ('cards' in result) addCards(result.cards);
      } catch (failure) {
        setError(messageOf(failure));
      }
    });
  const fail = (failure: RoundFailure) => {
    setError(failure.message);
    setRaw(failure.raw ?? '');
  };
  /** To the draft as it is stored now: this screen may have given way to another one of the same book. */
  const addCards = (cards: InspireDraft['cards']) => {
    const stored = loadDraft(ws, latest.current);
    change({ ...stored, cards: [...stored.cards, ...cards] });
    window.dispatchEvent(new CustomEvent(DRAFT_EVENT, { detail: ws }));
  };

  return (
    <div className={screen.screen}>
      <h3>写给谁看、写什么类型？</h3>
      <ChannelChoice
        label="频道 *"
        value={channel}
        disabled={isActive}
        onPick={(next) => change({ channel: next })}
      />
      <GenreChoice
        label="类型 *"
        value={genre}
        disabled={isActive}
        onPick={(next) => {
          const isPreset = draft.selected.startsWith('preset:');
          change({ genre: next, ...(isPreset ? { selected: '' } : {}) });
        }}
      />
      <Tags tags={tags} disabled={isActive} onChange={(next) => change({ tags: next })} />
      <Labelled label="挑一个故事起点">
        {hasTrack ? (
          <StoryChoice
            draft={draft}
            presets={presets}
            disabled={isActive}
            onChange={change}
            onDraw={() => void run('cards')}
          />
        ) : (
          <p className={screen.note}>先选频道和类型</p>
        )}
      </Labelled>
      <RawResult
        error={error}
        raw={raw}
        retryLabel={task === 'cards' ? '再抽一次' : '让它重做'}
        disabled={isActive}
        onRetry={() => void run(task)}
      />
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
            <Button
              variant="primary"
              disabled={!hasTrack || !story}
              title={hasTrack ? (story ? undefined : '先挑一个故事起点') : '先选频道和类型'}
              onClick={() => void run('blueprint')}
            >
              生成蓝图
            </Button>
          </>
        )}
      </StepFoot>
    </div>
  );
}

interface TagsProps {
  tags: readonly string[];
  disabled: boolean;
  onChange: (tags: readonly string[]) => void;
}

function Tags({ tags, disabled, onChange }: TagsProps) {
  const [typed, setTyped] = useState('');
  const [error, setError] = useState('');
  const add = () => {
    const tag = typed.trim();
    if (!tag) return;
    if (lengthOf(tag) > TAG_CHARS || tags.length >= MAX_TAGS) {
      return setError('每个标签不超过 10 字，最多 10 个');
    }
    onChange([...tags, tag]);
    setTyped('');
    setError('');
  };
  return (
    <Labelled label="标签">
      {tags.length > 0 && (
        <ChipGroup label="标签">
          {tags.map((tag, at) => (
            <Chip
              // biome-ignore lint/suspicious/noArrayIndexKey: a tag may stand twice.
              key={at}
              aria-label={`移除标签 ${tag}`}
              disabled={disabled}
              onClick={() => {
                onChange(tags.filter((_, place) => place !== at));
                setError('');
              }}
            >
              {tag} ×
            </Chip>
          ))}
        </ChipGroup>
      )}
      <TextField
        aria-label="添加标签"
        placeholder="输入后回车添加，最多 10 个"
        className={styles.tag}
        disabled={disabled}
        error={error}
        value={typed}
        onChange={setTyped}
        onKeyDown={(event) => {
          if (isEnterSubmit(event)) add();
        }}
      />
    </Labelled>
  );
}
