import { ShortStoryDrawer } from './ShortStoryDrawer';
import { useShortStory } from './short-store';

/** Shows the drawer of the story that somebody has asked for, as long as it has a run. */
export default function ShortStoryDrawerHost() {
  const { runs, openFor, close } = useShortStory();
  const run = openFor ? runs[openFor] : undefined;
  return run ? <ShortStoryDrawer key={openFor} run={run} onClose={close} /> : null;
}
