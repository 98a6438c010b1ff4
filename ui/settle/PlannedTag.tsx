import type { HookDto } from '../../common/records/hooks';
import { Badge } from '../widgets/Badge';

interface PlannedTagProps {
  /** The planned hook that a candidate claims to be. */
  id: string | undefined;
  hooks: readonly Pick<HookDto, 'id' | 'status'>[];
}

/** Says that a chapter planted what the opening plan had in store. */
export const PlannedTag = ({ id, hooks }: PlannedTagProps) =>
  hooks.some((hook) => hook.id === id && hook.status === 'planned') ? (
    <Badge tone="accent" title="开写计划里排好的伏笔：写回时从「计划中」转成「悬置中」，不会再新建一条">
      按计划埋下
    </Badge>
  ) : null;
