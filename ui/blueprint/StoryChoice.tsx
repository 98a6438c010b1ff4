import { type ReactNode, useState } from 'react';
import type { PresetSeed } from '../library/preset-library';
import { Button } from '../widgets/Button';
import { TextArea } from '../widgets/TextArea';
import { lengthOf } from './checks';
import styles from './InspireStart.module.css';
import screen from './Screen.module.css';
import type { InspireDraft } from './start-drafts';

interface StoryChoiceProps {
  draft: InspireDraft;
  presets: readonly PresetSeed[];
  disabled: boolean;
  onChange: (patch: Partial<InspireDraft>) => void;
  onDraw: () => void;
}

const SHOWN_CHARS = 80;

/** The story that the book grows from: a ready-made one, one that the assistant thought of, or the author's own. */
export function StoryChoice({ draft, presets, disabled, onChange, onDraw }: StoryChoiceProps) {
  const [expanded, setExpanded] = useState<string | null>(null);
  const choice = (selected: string) => ({
    isChosen: draft.selected === selected,
    disabled,
    onClick: () => onChange({ selected }),
  });
  return (
    <>
      {presets.length === 0 && (
        <p className={screen.note}>这个类型还没有预设的故事起点，可以让助手抽，或者自己写一句。</p>
      )}
      <ul className={styles.stories}>
        {presets.map(({ id, text }) => {
          const isLong = lengthOf(text) > SHOWN_CHARS;
          const isWhole = !isLong || expanded === id;
          return (
            <li key={id} className={styles.story}>
              <Story {...choice(`preset:${id}`)}>
                {isWhole ? text : `${[...text].slice(0, SHOWN_CHARS).join('')}…`}
              </Story>
              {isLong && (
                <Button
                  size="sm"
                  variant="ghost"
                  disabled={disabled}
                  onClick={() => setExpanded(isWhole ? null : id)}
                >
                  {isWhole ? '收起' : '展开'}
                </Button>
              )}
            </li>
          );
        })}
        {draft.cards.map(({ title, oneLine, hook }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: cards are only ever added, and two may say the same.
          <li key={at} className={styles.story}>
            <Story {...choice(`card:${at}`)}>
              <b>助手抽的 · {title}</b>：{oneLine}
              <br />
              {hook}
            </Story>
          </li>
        ))}
      </ul>
      <Button disabled={disabled} onClick={onDraw}>
        让助手再抽 4 张
      </Button>
      <TextArea
        label="自己写一句"
        className={screen.wide}
        disabled={disabled}
        hint={draft.selected === 'custom' ? '至少 10 个字' : undefined}
        value={draft.custom}
        onChange={(custom) => onChange({ custom, selected: 'custom' })}
      />
    </>
  );
}

interface StoryProps {
  isChosen: boolean;
  disabled: boolean;
  onClick: () => void;
  children: ReactNode;
}

const Story = ({ isChosen, children, ...rest }: StoryProps) => (
  <button type="button" className={styles.choice} aria-pressed={isChosen} {...rest}>
    <i aria-hidden>{isChosen ? '●' : '○'}</i>
    <span>{children}</span>
  </button>
);
