/** The choices that the setup of a story and the topic radar have in common. */

import type { ReactNode } from 'react';
import type { ShortGenre, ShortTaxonomy } from '../../common/records/library';
import { grouped } from '../state/amounts';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Labelled } from '../widgets/Labelled';
import styles from './parts.module.css';
import { SHORT_TARGET_WORDS, shortSectionCount } from './run-model';

interface LengthChoiceProps {
  value: number;
  hint?: string;
  disabled: boolean;
  onPick: (targetWords: number) => void;
}

export const LengthChoice = ({ value, hint, disabled, onPick }: LengthChoiceProps) => (
  <Labelled label="目标字数" hint={hint}>
    <ChipGroup label="目标字数">
      {SHORT_TARGET_WORDS.map((words) => (
        <Chip key={words} pressed={words === value} disabled={disabled} onClick={() => onPick(words)}>
          {grouped(words)} 字<span className={styles.small}>{shortSectionCount(words)} 节</span>
        </Chip>
      ))}
    </ChipGroup>
  </Labelled>
);

interface CategoryChoiceProps {
  taxonomy: ShortTaxonomy;
  channelId: string;
  genres: readonly ShortGenre[];
  /** Empty: any genre. */
  genreId: string;
  hint?: ReactNode;
  disabled: boolean;
  onChannel: (channelId: string) => void;
  onGenre: (genreId: string) => void;
}

export const CategoryChoice = ({
  taxonomy,
  channelId,
  genres,
  genreId,
  hint,
  disabled,
  onChannel,
  onGenre,
}: CategoryChoiceProps) => (
  <>
    <Labelled label="频道">
      <ChipGroup label="频道">
        {taxonomy.payload.channels.map(({ id, name }) => (
          <Chip key={id} pressed={id === channelId} disabled={disabled} onClick={() => onChannel(id)}>
            {name}
          </Chip>
        ))}
      </ChipGroup>
    </Labelled>
    <Labelled label="题材（可不选）" hint={hint}>
      <ChipGroup label="题材">
        {[{ id: '', name: '不限' }, ...genres].map(({ id, name }) => (
          <Chip key={id} pressed={id === genreId} disabled={disabled} onClick={() => onGenre(id)}>
            {name}
          </Chip>
        ))}
      </ChipGroup>
    </Labelled>
  </>
);
