import { setPinnableRoutes, setTabRoutes } from '../state/tabs';
import {
  type Icon,
  IconBook,
  IconChat,
  IconFileText,
  IconFolder,
  IconGrid,
  IconPen,
  IconRobot,
  IconScan,
  IconSettings,
  IconSparkles,
  IconSync,
  IconTag,
  IconZap,
} from '../widgets/icons';
import type { PageLoader } from '../widgets/LazyPage';

type NavGroup = 'book' | 'tools' | 'more' | 'hidden';
type Tint = 'violet' | 'emerald' | 'pink' | 'amber' | 'cyan';

export interface NavEntry {
  readonly route: string;
  /** The page's name, on its tab and in the side bar. */
  readonly label: string;
  readonly sidebarLabel?: string;
  /** The mode in which the side bar opens the page. */
  readonly mode?: string;
  readonly group: NavGroup;
  readonly ico: Tint;
  /** The page works on one book, and its tabs can belong to one. */
  readonly bookScoped?: true;
  readonly icon: Icon;
  readonly page: PageLoader;
}

/**
 * The pages of the main window, in the order of the side bar. Each is loaded when it is first opened:
 * `page: () => import('../bookpage/BookPage')`, with the page as the module's default export.
 */
const NAV: readonly NavEntry[] = [
  {
    route: 'dashboard',
    label: '概览',
    group: 'book',
    ico: 'violet',
    icon: IconGrid,
    page: () => import('../shelf/Dashboard'),
  },
  {
    route: 'chapter',
    label: '逐章写作',
    group: 'book',
    ico: 'emerald',
    bookScoped: true,
    icon: IconPen,
    page: () => import('../workbench/ChapterWorkbench'),
  },
  {
    route: 'book',
    label: '资料',
    group: 'book',
    ico: 'pink',
    bookScoped: true,
    icon: IconFileText,
    page: () => import('../bookpage/BookPage'),
  },
  {
    route: 'write',
    label: '我的书',
    sidebarLabel: '书架与短篇',
    mode: 'short',
    group: 'book',
    ico: 'amber',
    icon: IconSparkles,
    page: () => import('../shelf/WriteCenter'),
  },
  {
    route: 'agent',
    label: '云端助手',
    group: 'tools',
    ico: 'cyan',
    icon: IconRobot,
    page: () => import('../assistant/AgentCenter'),
  },
  {
    route: 'workshop',
    label: '素材工坊',
    group: 'tools',
    ico: 'violet',
    icon: IconTag,
    page: () => import('../studies/MaterialWorkshop'),
  },
  {
    route: 'knowledge',
    label: '知识库',
    group: 'tools',
    ico: 'amber',
    icon: IconBook,
    page: () => import('../knowledge/KnowledgeCenter'),
  },
  {
    route: 'workspaces',
    label: '全部文件',
    group: 'more',
    ico: 'violet',
    icon: IconFolder,
    page: () => import('../workspaces/Workspaces'),
  },
  {
    route: 'sync',
    label: '目录与托管',
    group: 'more',
    ico: 'emerald',
    icon: IconSync,
    page: () => import('../workspaces/SyncCenter'),
  },
  {
    route: 'reviews',
    label: '批注与审阅',
    group: 'more',
    ico: 'pink',
    icon: IconChat,
    page: () => import('../documents/ReviewCenter'),
  },
  {
    route: 'ocr',
    label: 'OCR 识别',
    group: 'more',
    ico: 'cyan',
    icon: IconScan,
    page: () => import('../knowledge/OcrCenter'),
  },
  {
    route: 'settings',
    label: '设置',
    group: 'more',
    ico: 'violet',
    icon: IconSettings,
    page: () => import('../settings/Settings'),
  },
  {
    route: 'settle',
    label: '章节结算',
    group: 'hidden',
    ico: 'cyan',
    bookScoped: true,
    icon: IconZap,
    page: () => import('../bookpage/ChapterSettlePage'),
  },
];

/** Pages that fill a window, or its content area, without a place in the side bar. */
export const WINDOW_PAGES = {
  editor: () => import('../documents/EditorPage'),
  document: () => import('../documents/DocWindowPage'),
  composer: () => import('../documents/ComposerWindowPage'),
  agentLive: () => import('../assistant/AgentLiveWindowPage'),
  agentCenter: () => import('../assistant/AgentCenterWindowPage'),
} as const;

const BY_ROUTE = new Map(NAV.map((entry) => [entry.route, entry]));

export const tabBaseTitle = (route: string): string => BY_ROUTE.get(route)?.label ?? route;

export const pageOf = (route: string): PageLoader => (BY_ROUTE.get(route) ?? NAV[0]!).page;

export const navGroup = (group: NavGroup): readonly NavEntry[] =>
  NAV.filter((entry) => entry.group === group);

setTabRoutes(NAV.map(({ route }) => route));
setPinnableRoutes(NAV.filter(({ bookScoped }) => bookScoped).map(({ route }) => route));
