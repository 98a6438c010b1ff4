import { type ComponentType, createContext, useContext } from 'react';
import { type Icon, IconChat, IconGrid, IconPen, IconScan, IconSearch } from '../widgets/icons';
import type { PageLoader } from '../widgets/LazyPage';

/** Whether the screen around is the one in front. */
export const ActiveContext = createContext(false);

/** A screen of the workshop; it reads its lists when `active` turns true, and keeps its state while it is not. */
type StudyScreen = ComponentType<{ active: boolean }>;

function screen(load: () => Promise<{ readonly default: StudyScreen }>): PageLoader {
  return async () => {
    const { default: Study } = await load();
    return {
      default: function Screen() {
        return <Study active={useContext(ActiveContext)} />;
      },
    };
  };
}

interface StudyMode {
  readonly key: string;
  readonly label: string;
  readonly description: string;
  readonly icon: Icon;
  /** Loaded when the mode is first chosen. */
  readonly page: PageLoader;
}

/** The ways of research, in the order of their buttons. */
export const MODES: readonly StudyMode[] = [
  {
    key: 'style',
    label: '文风蒸馏',
    description: '把参考书拆成文风基因：怎么起句、收章、留钩子',
    icon: IconPen,
    page: screen(() => import('./StyleDistill')),
  },
  {
    key: 'persona',
    label: '角色研究',
    description: '研究书里一个角色的性格，转写成原创角色',
    icon: IconChat,
    page: screen(() => import('./PersonaStudy')),
  },
  {
    key: 'structure',
    label: '结构与情绪研究',
    description: '研究单元因果、人物选择、读者期待与知情差',
    icon: IconGrid,
    page: screen(() => import('./StructureStudy')),
  },
  {
    key: 'radar',
    label: '选题雷达',
    description: '开书前做功课：趋势、选题候选、风险',
    icon: IconSearch,
    page: screen(() => import('./TopicRadar')),
  },
  {
    key: 'ocr',
    label: 'OCR 入库',
    description: '把扫描识别的参考文本按分类存进知识库',
    icon: IconScan,
    page: screen(() => import('../knowledge/OcrIngest')),
  },
];
