import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useBooks } from '../book/book-state';
import { folderText } from '../state/host-state';
import { Button } from '../widgets/Button';
import { Drawer } from '../widgets/Drawer';
import { IconSparkles } from '../widgets/icons';
import styles from './BlueprintDrawer.module.css';
import { BlueprintEditor } from './BlueprintEditor';
import { type BlueprintPlace, useBlueprintDrawer } from './drawer-store';
import { DrawerFrameContext } from './frame-context';
import { InspireStart } from './InspireStart';
import { LandStep } from './LandStep';
import { LaunchStep } from './LaunchStep';
import { NotesStart } from './NotesStart';
import { ReferenceStart } from './ReferenceStart';

const STEPS = ['① 选起点', '② 补充信息', '③ 生成蓝图', '④ 确认并写入'];
const AT: Readonly<Record<BlueprintPlace['step'], number>> = {
  launch: 0,
  start: 1,
  edit: 2,
  land: 3,
  done: 3,
};

/** Plans one new long novel in four steps. Each book comes back to the step where it was left. */
export default function BlueprintDrawer() {
  const isOpen = useBlueprintDrawer(({ open }) => open);
  return isOpen && <OpenDrawer />;
}

function OpenDrawer() {
  const { ws, place, hide, show } = useBlueprintDrawer();
  const book = useBooks().books.find(({ id }) => id === ws);
  const [foot, setFoot] = useState<HTMLElement | null>(null);
  const [isHeld, setHeld] = useState(false);
  const hold = useCallback((isBusy: boolean) => setHeld(isBusy), []);
  const frame = useMemo(() => ({ foot, hold }), [foot, hold]);
  const body = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every step is read from its top.
  useEffect(() => {
    body.current?.scrollTo(0, 0);
  }, [ws, place.step]);

  return (
    <Drawer
      title="蓝图模式 · 新建长篇"
      subtitle={
        book
          ? `这本书：《${book.name}》 · 空间：${book.workspace.name} · ${folderText(book.workspace)}`
          : '还没选书'
      }
      icon={<IconSparkles />}
      size="xl"
      className={styles.drawer}
      dismissible={!isHeld}
      headerExtra={
        book && (
          <Button size="sm" disabled={isHeld} onClick={() => show(null)}>
            换一本
          </Button>
        )
      }
      subhead={
        <ol className={styles.steps} aria-label="步骤">
          {STEPS.map((label, at) => (
            <li key={label} aria-current={at === AT[place.step] ? 'step' : undefined}>
              {label}
            </li>
          ))}
        </ol>
      }
      footer={<div ref={setFoot} className={styles.foot} />}
      bodyRef={body}
      onClose={hide}
    >
      <DrawerFrameContext value={frame}>
        <Step key={ws} ws={ws} place={place} bookTitle={book?.name} />
      </DrawerFrameContext>
    </Drawer>
  );
}

interface StepProps {
  ws: string | null;
  place: BlueprintPlace;
  /** Absent while the book is not on the shelf. */
  bookTitle?: string;
}

function Step({ ws, place: { step, start }, bookTitle }: StepProps) {
  if (step === 'launch') return <LaunchStep />;
  if (ws && step === 'start' && bookTitle) {
    if (start === 'notes') return <NotesStart ws={ws} bookTitle={bookTitle} />;
    if (start === 'inspire') return <InspireStart ws={ws} bookTitle={bookTitle} />;
    if (start === 'reference') return <ReferenceStart ws={ws} bookTitle={bookTitle} />;
  }
  if (ws && step === 'edit') return <BlueprintEditor ws={ws} />;
  if (ws && (step === 'land' || step === 'done')) return <LandStep ws={ws} done={step === 'done'} />;
  return <p className={styles.note}>这个步骤正在准备中。</p>;
}
