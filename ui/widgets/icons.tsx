import {
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  Book,
  Bot,
  Check,
  ChevronDown,
  ChevronRight,
  CircleCheck,
  Clock,
  Cloud,
  Columns3,
  Copy,
  createLucideIcon,
  Download,
  Ellipsis,
  ExternalLink,
  FileCode,
  FileSpreadsheet,
  FileText,
  Folder,
  HardDrive,
  Image,
  Laptop,
  LayoutGrid,
  List,
  Lock,
  type LucideIcon,
  MessageSquare,
  Moon,
  Pencil,
  PenLine,
  Plus,
  RefreshCw,
  RotateCw,
  ScanLine,
  Search,
  Settings,
  Shield,
  Sparkle,
  Square,
  Sun,
  Tag,
  Trash2,
  TriangleAlert,
  X,
  Zap,
} from 'lucide-react';
import type { CSSProperties, FC } from 'react';
import brandMarkUrl from './brand-mark.svg?inline';

interface IconProps {
  /** Width and height in pixels. */
  size?: number;
  className?: string;
  style?: CSSProperties;
}

export type Icon = FC<IconProps>;

const outline =
  (Glyph: LucideIcon): Icon =>
  ({ size = 16, className, style }) => (
    <Glyph size={size} strokeWidth={1.8} className={className} style={style} aria-hidden />
  );

const FileMarkdown = createLucideIcon('FileMarkdown', [
  ['rect', { x: '2', y: '5', width: '20', height: '14', rx: '2', key: 'frame' }],
  ['path', { d: 'M6 15V9l3 3 3-3v6', key: 'm' }],
  ['path', { d: 'M17 9v6m-2-2 2 2 2-2', key: 'arrow' }],
]);

export const IconFolder = outline(Folder);
export const IconFileText = outline(FileText);
export const IconFileMarkdown = outline(FileMarkdown);
export const IconFileCode = outline(FileCode);
export const IconFileSheet = outline(FileSpreadsheet);
export const IconFileImage = outline(Image);
export const IconPen = outline(PenLine);
export const IconSync = outline(RotateCw);
export const IconPlus = outline(Plus);
export const IconChat = outline(MessageSquare);
export const IconCheck = outline(Check);
export const IconCheckCircle = outline(CircleCheck);
export const IconCloud = outline(Cloud);
export const IconAlert = outline(TriangleAlert);
export const IconRefresh = outline(RefreshCw);
export const IconArrowRight = outline(ArrowRight);
export const IconArrowLeft = outline(ArrowLeft);
export const IconGrid = outline(LayoutGrid);
export const IconList = outline(List);
export const IconSearch = outline(Search);
export const IconSparkles = outline(Sparkle);
export const IconRobot = outline(Bot);
export const IconHardDrive = outline(HardDrive);
export const IconDownload = outline(Download);
export const IconTrash = outline(Trash2);
export const IconCopy = outline(Copy);
export const IconMore = outline(Ellipsis);
export const IconExternalLink = outline(ExternalLink);
export const IconChevronRight = outline(ChevronRight);
export const IconChevronDown = outline(ChevronDown);
export const IconArrowUp = outline(ArrowUp);
export const IconArrowDown = outline(ArrowDown);
export const IconClock = outline(Clock);
export const IconTag = outline(Tag);
export const IconZap = outline(Zap);
export const IconShield = outline(Shield);
export const IconSun = outline(Sun);
export const IconMoon = outline(Moon);
export const IconColumns = outline(Columns3);
export const IconClose = outline(X);
export const IconSettings = outline(Settings);
export const IconScan = outline(ScanLine);
export const IconLaptop = outline(Laptop);
export const IconLock = outline(Lock);
export const IconBook = outline(Book);
export const IconEdit = outline(Pencil);

export const IconStop: Icon = ({ size = 16, className, style }) => (
  <Square size={size} fill="currentColor" strokeWidth={0} className={className} style={style} aria-hidden />
);

export const IconNimbraLogo: Icon = ({ size = 16, className, style }) => (
  <img src={brandMarkUrl} width={size} height={size} alt="" className={className} style={style} />
);
