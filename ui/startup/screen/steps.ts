import type { RuntimeConfig } from './config';

export interface Step {
  /** What happens, large in the middle. */
  readonly zh: string;
  readonly en: string;
  readonly label: string;
  /** The line below. */
  readonly log: string;
  /** What the user confirms, where the screen waits for that. */
  readonly confirm?: { readonly zh: string; readonly en: string; readonly showsIdentity?: boolean };
}

export const STEPS: readonly Step[] = [
  {
    zh: '正在连接栖墨中台',
    en: 'CONNECTING TO SERVICE',
    label: 'LINK',
    log: '与写作服务建立连接，目录与批注随之就绪',
    confirm: { zh: '确认连接', en: 'CONNECT' },
  },
  {
    zh: '正在获取助手',
    en: 'FETCHING ASSISTANT',
    label: 'ASSISTANT',
    log: '读取可用助手与今日额度',
    confirm: { zh: '确认身份', en: 'CONFIRM ID', showsIdentity: true },
  },
  { zh: '正在载入工作集', en: 'LOADING WORKING SET', label: 'LOAD', log: '打开书架、章节与上次停笔的地方' },
  { zh: '准备书桌中', en: 'PREPARING THE DESK', label: 'DESK', log: '铺开提纲、人物与伏笔' },
  { zh: '书桌就绪', en: 'DESK READY', label: 'READY', log: '一切就位' },
];

/** The visitor's card: a Chinese label and a value for each row. */
export const identityRows = (config: RuntimeConfig): readonly (readonly [string, string])[] => [
  ['身份', config.identity],
  ['编号', config.identityId],
  ['权限', `LEVEL ${config.accessLevel}`],
];
