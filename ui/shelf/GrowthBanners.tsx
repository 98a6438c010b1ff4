import type { BookStats } from '../book/book-stats';
import { growthBanners, growthPromptsOf } from '../book/growth-banners';
import { useApp } from '../state/app-store';
import { localDay } from '../state/time';
import { Button } from '../widgets/Button';
import { IconAlert } from '../widgets/icons';
import styles from './GrowthBanners.module.css';

interface GrowthBannersProps {
  stats: BookStats;
  bookTitle: string;
}

/** What a book's growth ladder asks of its author. */
export function GrowthBanners({ stats, bookTitle }: GrowthBannersProps) {
  const { workspaceId, growth } = stats;
  const banners = growthBanners(growth);
  if (banners.length === 0) return null;
  const prompts = growthPromptsOf(stats, bookTitle, localDay());
  const actions = {
    stale: { label: '复核阶梯', prompt: prompts.review },
    detail: { label: '补阶段细节', prompt: prompts.detail },
    upgrade: { label: '', prompt: null },
  };
  return banners.map(({ kind, text }) => {
    const { label, prompt } = actions[kind];
    return (
      <div key={kind} className={styles.banner}>
        {kind !== 'upgrade' && <IconAlert size={15} />}
        <p>{text}</p>
        {prompt && (
          <Button
            size="sm"
            onClick={() => useApp.getState().handToAgentWindow(prompt, { workspaceId, stage: 'plan' })}
          >
            {label}
          </Button>
        )}
      </div>
    );
  });
}
