import { Button } from '../widgets/Button';
import { Note } from '../widgets/Note';
import { TextArea } from '../widgets/TextArea';
import type { KeptText } from './kept-text';

interface KeptAsideProps {
  kept: Pick<KeptText, 'aside' | 'takeAside' | 'dropAside'>;
  disabled?: boolean;
  /** What became of the text that it was typed to. */
  reason?: string;
}

/** What its author typed to an earlier version of a text, beside the field that shows the new one. */
export function KeptAside({ kept, disabled, reason = '原文在别处改过，上面是最新内容。' }: KeptAsideProps) {
  if (!kept.aside) return null;
  return (
    <>
      <Note
        action={
          <>
            <Button size="sm" disabled={disabled} onClick={kept.takeAside}>
              换到输入框里
            </Button>
            <Button size="sm" variant="ghost" disabled={disabled} onClick={kept.dropAside}>
              不要了
            </Button>
          </>
        }
      >
        {reason}你没保存的文字还在这里：
      </Note>
      <TextArea aria-label="没保存的文字" rows={4} readOnly value={kept.aside} onChange={() => {}} />
    </>
  );
}
