import type { DesktopAgentInfo } from '../../common/records/provider';
import { Badge } from '../widgets/Badge';
import { IconChevronRight, IconRobot } from '../widgets/icons';
import styles from './AssistantCell.module.css';
import { desktopModelKey, splitModelLabel } from './desktop-agent';

interface AssistantCellProps {
  desktop: DesktopAgentInfo | null;
  /** Model key. */
  selected: string;
  /** Why nothing can be handed over now. */
  blocked: string | null;
  onOpen: () => void;
  size?: 'sm';
}

/** The assistant that a piece of work goes to, and whether it can take it. */
export function AssistantCell({ desktop, selected, blocked, onOpen, size }: AssistantCellProps) {
  const model =
    desktop?.models.find((one) => desktopModelKey(one) === selected) ?? desktop?.defaultModel ?? null;
  const { prefix, name } = model ? splitModelLabel(model.label ?? model.modelId) : { name: '' };
  const canPick = !blocked && Boolean(desktop?.models.length);
  return (
    <button
      type="button"
      className={styles.cell}
      data-size={size}
      data-tone={blocked ? 'bad' : 'ok'}
      disabled={!canPick}
      title={blocked ?? '点这里选择本次使用的助手'}
      onClick={onOpen}
    >
      <IconRobot />
      <span className={styles.text}>
        <span className={styles.title}>
          云端助手
          <Badge tone={!desktop ? undefined : blocked ? 'danger' : 'ok'}>
            {!desktop ? '读取中…' : blocked ? '不可用' : '可用'}
          </Badge>
        </span>
        <span className={styles.line}>
          {blocked ?? (
            <>
              已选 {prefix && `${prefix} `}
              <b>{name || '默认助手'}</b>
              {desktop?.hostDeviceName && ` · 在「${desktop.hostDeviceName}」上执行`}
            </>
          )}
        </span>
      </span>
      {canPick && <IconChevronRight size={15} />}
    </button>
  );
}
