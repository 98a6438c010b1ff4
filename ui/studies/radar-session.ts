/** One book's topic radar: the form, the scan that is under way, its result and the earlier ones. It draws nothing. */

import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../common/errors';
import { nameOf } from '../../common/paths';
import type { RadarWishes } from '../../common/records/library';
import { textFingerprint } from '../../common/text';
import { fieldsOf } from '../../common/values';
import { WHATEVER_IS_THERE } from '../../common/write-base';
import { extractAgentJson } from '../book/agent-json';
import { isInCloud } from '../book/files-elsewhere';
import { forgetText, keepText, openText } from '../book/kept-text';
import { radarResultPath } from '../book/layout';
import { lookForResult, type ProbeMode, STILL_WRITING } from '../book/result-wait';
import { readTree } from '../book/tree';
import { readWritingFile } from '../book/writing-file';
import type { AppState } from '../state/app-store';
import { copyText } from '../state/copy-text';
import { latest } from '../state/latest';
import { BACKGROUND, type Invoke } from '../state/request';
import { placeOf } from '../state/unsaved';
import {
  DEFAULT_RADAR_INPUT,
  newestFirst,
  type RadarFile,
  type RadarInput,
  radarFiles,
  seedFromCandidate,
} from './radar';
import { buildRadarPrompt } from './radar-prompt';
import { normalizeRadar, type RadarCandidate, type RadarResult } from './radar-result';

/** Holds the result's place until the assistant has written it. */
const STUB = JSON.stringify({ pending: true }, null, 2);

export interface RadarScan {
  readonly path: string;
  readonly prompt: string;
  /** The assistant was allowed to search the web. */
  readonly askedWeb: boolean;
  /** The prompt was only copied: the author brings the result. */
  readonly copied: boolean;
  /** In ms. */
  readonly at: number;
}

export interface RadarState {
  readonly input: RadarInput;
  readonly phase: 'form' | 'awaiting' | 'result';
  readonly scan: RadarScan | null;
  readonly result: { readonly radar: RadarResult; readonly askedWeb: boolean } | null;
  /** What is wrong with the result that is awaited. */
  readonly note: string;
  readonly pasted: string;
  readonly history: readonly RadarFile[];
  /** A step is under way that must not be started twice. */
  readonly busy: boolean;
}

interface RadarDeps {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly app: () => Pick<AppState, 'showToast' | 'handToAgentWindow' | 'setWizardSeed' | 'setRoute'>;
  /** The book's folder lies on this computer. */
  readonly isHosted: () => boolean;
  /** The space is a book, and can be planned. */
  readonly isOnShelf: () => boolean;
  readonly storage: Pick<Storage, 'getItem' | 'setItem'>;
  readonly now: () => Date;
}

export const inputKey = (workspaceId: string): string => `nimbra.radar.input.${workspaceId}`;

/** A form as it was stored, with the defaults for whatever it lacks. */
function inputFrom(stored: unknown): RadarInput {
  const raw = fieldsOf(stored);
  const known = Object.entries(DEFAULT_RADAR_INPUT).filter(
    ([key, value]) => typeof raw[key] === typeof value,
  );
  return { ...DEFAULT_RADAR_INPUT, ...Object.fromEntries(known.map(([key]) => [key, raw[key]])) };
}

function unreadableReason(text: string): string | null {
  try {
    const { signals, candidates } = normalizeRadar(extractAgentJson(text));
    return signals.length + candidates.length > 0 ? null : '结果里没有任何趋势或候选选题';
  } catch (error) {
    return `结果不是合法 JSON：${messageOf(error)}`;
  }
}

export type RadarSession = ReturnType<typeof createRadarSession>;

export function createRadarSession(deps: RadarDeps) {
  const { invoke, workspaceId, app, storage } = deps;
  const pastedAt = placeOf(workspaceId, 'radar-result');

  function readDraft(): RadarInput | null {
    try {
      const json = storage.getItem(inputKey(workspaceId));
      return json === null ? null : inputFrom(JSON.parse(json));
    } catch {
      return null;
    }
  }

  const store = createStore<RadarState>(() => ({
    input: readDraft() ?? DEFAULT_RADAR_INPUT,
    phase: 'form',
    scan: null,
    result: null,
    note: '',
    pasted: '',
    history: [],
    busy: false,
  }));
  const { getState: state, setState: set } = store;
  /** An earlier result shows only when the author has not turned to something else while it was read. */
  const turnTo = latest();

  function keepInput(input: RadarInput): void {
    set({ input });
    try {
      storage.setItem(inputKey(workspaceId), JSON.stringify(input));
    } catch {
      // Full or closed off: the form on screen goes on working.
    }
  }

  async function once(step: () => Promise<void>): Promise<void> {
    if (state().busy) return;
    set({ busy: true });
    try {
      await step();
    } finally {
      set({ busy: false });
    }
  }

  // A new scan.

  function newScan(copied: boolean): RadarScan {
    const { input } = state();
    const now = deps.now();
    const path = radarResultPath(now);
    return {
      at: now.getTime(),
      path,
      prompt: buildRadarPrompt(input, path),
      askedWeb: input.allowWeb,
      copied,
    };
  }

  function awaitResult(scan: RadarScan): void {
    turnTo();
    set({ scan, phase: 'awaiting', note: '', pasted: openText(pastedAt).text });
  }

  const hand = ({ prompt }: RadarScan) => app().handToAgentWindow(prompt, { workspaceId, stage: 'radar' });

  const generate = () =>
    once(async () => {
      const { showToast } = app();
      if (!deps.isHosted()) {
        showToast(
          'err',
          isInCloud(workspaceId)
            ? '这本书在云空间里，云端助手 写不进去。可以「只复制提示词」，再把结果粘贴回来'
            : '云端助手 只能写本机托管的空间。先在「目录与托管」把这个空间接管到本机',
        );
        return;
      }
      const scan = newScan(false);
      try {
        await invoke('file:write', { workspaceId, path: scan.path, text: STUB, ...WHATEVER_IS_THERE });
      } catch (error) {
        showToast('err', `没能在工作区里准备结果文件：${messageOf(error)}`);
        return;
      }
      awaitResult(scan);
      hand(scan);
    });

  const copyOnly = () =>
    once(async () => {
      const { showToast } = app();
      const scan = newScan(true);
      if (!(await copyText(scan.prompt))) return showToast('err', '复制失败');
      awaitResult(scan);
      showToast('ok', '提示词已复制：交给助手后，把结果粘贴到下方');
    });

  // Its result.

  /** Shows a result; answers what is wrong with one that cannot be shown. */
  async function ingest(text: string, askedWeb: boolean, savePath?: string): Promise<string | null> {
    const unreadable = unreadableReason(text);
    if (unreadable) return unreadable;
    const answer = extractAgentJson(text);
    const radar = normalizeRadar(answer);
    if (savePath) {
      try {
        const document = JSON.stringify(answer, null, 2);
        await invoke('file:write', { workspaceId, path: savePath, text: document, ...WHATEVER_IS_THERE });
      } catch (error) {
        return `结果未保存：${messageOf(error)}。请检查文件后重试`;
      }
      const file = { path: savePath, name: nameOf(savePath) };
      const others = state().history.filter(({ path }) => path !== savePath);
      set({ history: newestFirst([file, ...others]) });
    }
    if (state().scan) forgetText(pastedAt);
    set({ result: { radar, askedWeb }, phase: 'result', scan: null, note: '' });
    return null;
  }

  async function check(mode: ProbeMode): Promise<void> {
    const { scan } = state();
    if (!scan) return;
    const isManual = mode === 'manual';
    const { showToast } = app();
    const record = { path: scan.path, baseHash: textFingerprint(''), at: scan.at };
    const look = { workspaceId, record, mode, now: deps.now().getTime(), check: unreadableReason };
    let found: Awaited<ReturnType<typeof lookForResult>>;
    try {
      found = await lookForResult(invoke, look);
    } catch (error) {
      // An author who asks must not hear that there is no result when the look has failed.
      if (isManual && state().scan === scan) showToast('err', messageOf(error));
      return;
    }
    // Another scan may have taken this one's place, or the author has given it up.
    if (state().scan !== scan) return;
    if (found.kind === 'failed') return set({ note: `助手没有写完：${found.reason}` });
    if (found.kind === 'waiting' || found.kind === 'over') {
      if (isManual) {
        const isWorking = found.kind === 'waiting' && found.isWorking;
        showToast(
          'hint',
          isWorking
            ? STILL_WRITING
            : `还没找到 ${scan.path} 的结果。让 云端助手 把 JSON 写进这个文件，或在下面直接粘贴。`,
        );
      }
      return;
    }
    const problem = await ingest(found.text, scan.askedWeb);
    if (problem === null) return loadHistory();
    set({ note: problem });
    if (isManual) showToast('err', problem);
  }

  const takePasted = () =>
    once(async () => {
      const { scan, pasted } = state();
      if (!scan) return;
      const problem = await ingest(pasted, scan.askedWeb, scan.path);
      if (problem === null) return;
      set({ note: problem });
      app().showToast('err', problem);
    });

  // Earlier results.

  const askForList = latest();
  async function loadHistory(): Promise<void> {
    const isCurrent = askForList();
    const tree = await readTree(invoke, workspaceId, BACKGROUND).catch(() => null);
    // Results that could not be listed are still there.
    if (tree && isCurrent()) set({ history: radarFiles(tree) });
  }

  async function openHistory(path: string): Promise<void> {
    const isCurrent = turnTo();
    const text = await readWritingFile(invoke, workspaceId, path).catch(() => null);
    if (!isCurrent()) return;
    const problem = text === null ? '读不到这份历史结果' : await ingest(text, false);
    if (problem !== null) app().showToast('err', problem);
  }

  // What becomes of a candidate.

  function adopt(candidate: RadarCandidate): void {
    const { setWizardSeed, showToast, setRoute } = app();
    setWizardSeed(seedFromCandidate(candidate));
    const topic = candidate.title ? `《${candidate.title}》` : '这个选题';
    const next = deps.isOnShelf() ? '到立项向导里继续' : '先点「把它设为一本书」，再到立项向导里继续';
    showToast('ok', `已采纳${topic}：${next}`);
    setRoute('write');
  }

  async function copyCandidate(candidate: RadarCandidate): Promise<void> {
    const { title, genre, logline, hook, readers, differentiator, risks, firstSteps } = candidate;
    const lines = [
      `《${title}》 · ${genre}`,
      `卖点：${logline}`,
      `开篇钩子：${hook}`,
      `读者：${readers}`,
      `差异点：${differentiator}`,
      ...(risks.length > 0 ? [`风险：${risks.join('；')}`] : []),
      ...(firstSteps.length > 0 ? [`下一步：${firstSteps.join('；')}`] : []),
    ];
    const isCopied = await copyText(lines.join('\n'));
    app().showToast(isCopied ? 'ok' : 'err', isCopied ? '已复制这个选题' : '复制失败');
  }

  return {
    store,
    generate,
    copyOnly,
    check,
    takePasted,
    loadHistory,
    openHistory,
    adopt,
    copyCandidate,
    setInput: (patch: Partial<RadarInput>) => keepInput({ ...state().input, ...patch }),
    /** Takes over the form of the scheduled scans, for a book without a form of its own here. */
    offerInput(input: RadarWishes) {
      if (!readDraft()) keepInput(inputFrom(input));
    },
    setPasted(pasted: string) {
      set({ pasted });
      keepText(pastedAt, pasted);
    },
    handAgain() {
      const { scan } = state();
      if (!scan) return;
      // What became of the prompt when it was handed over before says nothing of this time.
      set({ scan: { ...scan, at: deps.now().getTime() }, note: '' });
      hand(scan);
    },
    backToForm() {
      turnTo();
      set({ phase: 'form', scan: null, result: null, note: '' });
    },
  };
}
