import type { ComponentType } from 'react';
import { readStored, writeStored } from '../state/storage';
import { BookOverview } from './BookOverview';
import { ChaptersTab } from './ChaptersTab';
import { CharactersTab } from './CharactersTab';
import { HooksTab } from './HooksTab';
import { OutlineTab } from './OutlineTab';
import { PlacesTab } from './PlacesTab';
import { StorylineTab } from './StorylineTab';
import type { TabProps } from './tab-context';
import { WorldTab } from './WorldTab';

interface BookTab {
  readonly value: string;
  readonly label: string;
  readonly Body: ComponentType<TabProps>;
}

/** In the order of the strip; the first is shown when nothing else is wanted. */
export const TABS: readonly BookTab[] = [
  { value: 'overview', label: '总览', Body: BookOverview },
  { value: 'chapters', label: '章节', Body: ChaptersTab },
  { value: 'outline', label: '大纲', Body: OutlineTab },
  { value: 'characters', label: '人物', Body: CharactersTab },
  { value: 'storyline', label: '故事线', Body: StorylineTab },
  { value: 'world', label: '世界观', Body: WorldTab },
  { value: 'places', label: '地点', Body: PlacesTab },
  { value: 'hooks', label: '伏笔', Body: HooksTab },
];

export const isTab = (value: string | null): value is string => TABS.some((tab) => tab.value === value);

const tabKey = (workspaceId: string) => `nimbra.bookPage.tab.${workspaceId}`;

/** The tab that the author last looked at in this book. */
export function readTab(workspaceId: string): string {
  const stored = readStored(tabKey(workspaceId));
  return isTab(stored) ? stored : TABS[0]!.value;
}

export const writeTab = (workspaceId: string, tab: string): void => writeStored(tabKey(workspaceId), tab);
