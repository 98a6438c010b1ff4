import { Button } from '../widgets/Button';
import { Note } from '../widgets/Note';

interface UnreadableResultProps {
  /** Why; nothing is shown without a reason. */
  reason: string | undefined;
  onRewrite(): void;
}

/** The assistant's result cannot be read: it can be asked to write it again. */
export const UnreadableResult = ({ reason, onRewrite }: UnreadableResultProps) =>
  reason ? (
    <Note
      tone="danger"
      action={
        <Button size="sm" onClick={onRewrite}>
          让助手重写结果
        </Button>
      }
    >
      助手写的结果读不出来：{reason}。重写后会自动读回。
    </Note>
  ) : null;
