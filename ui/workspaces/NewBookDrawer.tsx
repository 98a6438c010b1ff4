import { Drawer } from '../widgets/Drawer';
import { NewBookBody, NewBookFooter, NewBookTabs } from './NewBook';
import { type NewBookTab, useNewBookForm } from './new-book';

interface NewBookDrawerProps {
  initialTab?: NewBookTab;
  onClose: () => void;
}

export function NewBookDrawer({ initialTab, onClose }: NewBookDrawerProps) {
  const form = useNewBookForm({ initialTab, onClose });
  return (
    <Drawer
      title="加一本书"
      subtitle="一本书 = 一个空间 + 它的文件夹"
      subhead={<NewBookTabs form={form} />}
      footer={<NewBookFooter form={form} onCancel={onClose} />}
      dismissible={!form.busy}
      onClose={onClose}
    >
      <NewBookBody form={form} />
    </Drawer>
  );
}
