import type { Start } from './blueprint';

interface StartText {
  readonly title: string;
  readonly detail: string;
  readonly action: string;
  readonly time: string;
}

/** The ways to a blueprint, in the order in which they are offered. */
export const STARTS: Readonly<Record<Start, StartText>> = {
  inspire: {
    title: '灵感向导',
    detail: '只有一个模糊想法？选频道和类型，挑一张故事卡。',
    action: '开始选赛道 →',
    time: '约 3 分钟',
  },
  notes: {
    title: '整理我的设定',
    detail: '已经有笔记、设定或大纲？粘贴进来，缺的让助手补齐。',
    action: '粘贴设定 →',
    time: '约 1 分钟',
  },
  reference: {
    title: '参考一本书',
    detail: '想学某本书的写法？选本机书或 TXT，逐项决定借什么。',
    action: '去选参考书 →',
    time: '约 5 分钟',
  },
};
