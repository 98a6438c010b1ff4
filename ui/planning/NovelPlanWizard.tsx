import { Drawer } from '../shell/Drawer';
import { PageToCome } from '../shell/PageToCome';

export interface NovelPlanWizardProps {
  workspaceId: string;
  onClose: () => void;
  /** The plan has just been finished, or a finished one was changed. */
  onDone?: () => void;
  onOpenChapter?: () => void;
}

/** Plans a new long novel in nine steps. */
export default function NovelPlanWizard({ onClose }: NovelPlanWizardProps) {
  return (
    <Drawer title="一键成书 · 九步规划" closeLabel="关闭规划" onClose={onClose}>
      <PageToCome label="立项规划" />
    </Drawer>
  );
}
