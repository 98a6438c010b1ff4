import { useBookProfile } from '../book/book-state';
import { Checkbox } from '../widgets/Checkbox';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Disclosure } from '../widgets/Disclosure';
import styles from './GenreRulesToggle.module.css';
import { GENRE_LABELS, genreProfileOf } from './genres';

const WHERE = {
  plan: '锚点卡、九步规划每一步与成长阶梯各取用得上的几块（阅读承诺、冲突引擎、成长体系、结构、开篇……）',
  chapter:
    '场景规划取节奏与结构（前三章加开篇），写正文取节奏、文风与禁用词，审稿加题材检查项，修订守住文风，结算多记题材要追踪的状态；本机自检会标出题材的出戏词',
  all: '立项各步与逐章的场景规划 / 写正文 / 审稿 / 修订 / 结算',
};

interface GenreRulesToggleProps {
  workspaceId: string;
  scope?: keyof typeof WHERE;
  /** Offers the genres to choose from. */
  picker?: boolean;
  /** What the form above it says, which is not saved yet. */
  chosenGenre?: string;
  disabled?: boolean;
  /** Both are empty texts for no genre. */
  onGenreChange?: (previous: string, next: string) => void;
}

/** Whether a book is written by the rules of its genre. */
export function GenreRulesToggle({
  workspaceId,
  scope = 'all',
  picker = false,
  chosenGenre,
  disabled,
  onGenreChange,
}: GenreRulesToggleProps) {
  const [{ genre: savedGenre = '', genreRulesOff }, saveProfile] = useBookProfile(workspaceId);
  const genre = chosenGenre ?? savedGenre;
  const elsewhere = chosenGenre === undefined ? '在「编辑书」里选一个' : '在上面选一个';
  const rules = genreProfileOf(genre);

  const pick = (name: string) => {
    const next = name === genre ? '' : name;
    saveProfile({ genre: next || undefined });
    onGenreChange?.(genre, next);
  };
  const genres = (
    <ChipGroup label="题材">
      {GENRE_LABELS.map((name) => (
        <Chip key={name} pressed={name === genre} disabled={disabled} onClick={() => pick(name)}>
          {name}
        </Chip>
      ))}
    </ChipGroup>
  );

  return (
    <div className={styles.group}>
      {rules ? (
        <Checkbox
          checked={!genreRulesOff}
          disabled={disabled}
          onChange={(on) => saveProfile({ genreRulesOff: on ? undefined : true })}
        >
          按《{rules.label}》题材规范写：{WHERE[scope]}
          。规范是写法，不是本书设定，和你的设定冲突时以你的为准。（这个开关只存在这台电脑上）
        </Checkbox>
      ) : (
        <p className={styles.note}>
          {genre ? `题材「${genre}」没有对应的题材规范` : '这本书还没设题材'}：
          {picker ? '在下面选一个' : elsewhere}，就会按对应的题材规范写。
        </p>
      )}
      {picker && (genre ? <Disclosure summary={`换题材（现在：${genre}）`}>{genres}</Disclosure> : genres)}
    </div>
  );
}
