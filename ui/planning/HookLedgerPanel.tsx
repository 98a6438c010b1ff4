import { Drawer } from '../shell/Drawer';
import { PageToCome } from '../shell/PageToCome';

interface HookLedgerPanelProps {
  workspaceId: string;
  onClose: () => void;
}

/** What a book has planted, and whether it was paid off. */
export default function HookLedgerPanel({ onClose }: HookLedgerPanelProps) {
  return (
    <Drawer title="伏笔台账" size="lg" onClose={onClose}>
      <PageToCome label="伏笔台账" />
    </Drawer>
  );
}
