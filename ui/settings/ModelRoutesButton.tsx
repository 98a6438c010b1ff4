import { useState } from 'react';
import { useBookProfile } from '../book/book-state';
import { countRouted, loadGlobalRoutes } from '../state/model-routes';
import { Button } from '../widgets/Button';
import { IconZap } from '../widgets/icons';
import { ModelRoutesDrawer } from './ModelRoutesDrawer';

/** Opens the routes of the stages, and says how many stages have one. */
export function ModelRoutesButton({ workspaceId }: { workspaceId?: string | null }) {
  const [open, setOpen] = useState(false);
  const [profile] = useBookProfile(workspaceId);
  // Read anew at each drawing: closing the drawer is one.
  const count = countRouted(workspaceId ? profile.modelRoutes : null, loadGlobalRoutes());
  return (
    <>
      <Button
        size="sm"
        icon={<IconZap size={14} />}
        title="给写 / 审 / 改 / 结算……各步骤分别指定助手（递交时预选，发送仍由你按）"
        onClick={() => setOpen(true)}
      >
        助手分工{count > 0 && ` · ${count}`}
      </Button>
      {open && <ModelRoutesDrawer workspaceId={workspaceId} onClose={() => setOpen(false)} />}
    </>
  );
}
