import { Drawer } from '../shell/Drawer';
import { PageToCome } from '../shell/PageToCome';

interface HookPlanPanelProps {
  workspaceId: string;
  onClose: () => void;
}

/** Where hooks are planted and paid off, and where the thrills come: laid out before writing. */
export default function HookPlanPanel({ onClose }: HookPlanPanelProps) {
  return (
    <Drawer title="开写计划" size="xl" onClose={onClose}>
      <PageToCome label="开写计划" />
    </Drawer>
  );
}
