import { Drawer } from '../shell/Drawer';
import { PageToCome } from '../shell/PageToCome';

export interface BookPlanningDrawerProps {
  workspaceId: string;
  bookTitle: string;
  /** Key of the step to open on. */
  initialStep?: string;
  /** Opens the assistant's panel, too. */
  initialAssist?: boolean;
  onOpenChapter?: () => void;
  onClose: () => void;
  /** After every save that wrote a file. */
  onChanged?: () => void;
}

/** The products of a book's planning steps and its other planning files. */
export default function BookPlanningDrawer({ onClose }: BookPlanningDrawerProps) {
  return (
    <Drawer title="本书规划" onClose={onClose}>
      <PageToCome label="本书规划" />
    </Drawer>
  );
}
