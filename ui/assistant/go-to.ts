import { useApp } from '../state/app-store';
import { IS_AGENT_CENTER_WINDOW } from '../state/window-kind';

const NAMES = { settings: '设置', sync: '目录与托管', workspaces: '全部文件' } as const;

/** Opens another page; the assistant's own window has none, so it says where the page is. */
export function goTo(route: keyof typeof NAMES): void {
  const { setRoute, showToast } = useApp.getState();
  if (IS_AGENT_CENTER_WINDOW) showToast('hint', `请在栖墨的主窗口里打开「${NAMES[route]}」`);
  else setRoute(route);
}
