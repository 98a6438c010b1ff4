import { Drawer } from '../shell/Drawer';
import { PageToCome } from '../shell/PageToCome';
import { useOneClick } from './one-click-store';

/** The run of the book that was opened, over whatever page is in front. */
export function OneClickHost() {
  const { openFor, close } = useOneClick();
  if (!openFor) return null;
  return (
    <Drawer title="一键成书 · 基于简介" onClose={close}>
      <PageToCome label="一键成书" />
    </Drawer>
  );
}
