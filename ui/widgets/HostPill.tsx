import type { WorkspaceListItem } from '../../common/records/workspace';
import { fmtBytes } from '../state/amounts';
import { hostStateOf } from '../state/host-state';
import { Badge } from './Badge';
import { IconAlert, IconCheck, IconCloud } from './icons';

/** Says where a book's files lie, and with that whether they can be written here. */
export function HostPill({ ws }: { ws: Partial<WorkspaceListItem> }) {
  const state = hostStateOf(ws);
  switch (state.kind) {
    case 'cloud':
      return (
        <Badge tone="accent" icon={<IconCloud size={10} />} title="正文加密存储在栖墨云空间，可跨设备编辑">
          云空间 · 已用 {fmtBytes(state.usedBytes)}
        </Badge>
      );
    case 'local':
      return (
        <Badge
          tone="ok"
          icon={<IconCheck size={10} />}
          title="这本书的文件夹在这台电脑上，云端助手 可以直接读写"
        >
          本机托管
        </Badge>
      );
    case 'remote':
      return (
        <Badge
          tone="warn"
          icon={<IconAlert size={10} />}
          title="写作需要读写文件：请在托管它的电脑上用，或把文件夹绑定到这台电脑"
        >
          托管在「{state.deviceName}」{!state.online && '（离线）'}
        </Badge>
      );
    case 'unbound':
      return (
        <Badge
          tone="warn"
          icon={<IconAlert size={10} />}
          title="这个空间还没有本机文件夹，写作功能读不到正文"
        >
          未绑定文件夹
        </Badge>
      );
  }
}
