/** What the phone asks of a reference book: its sections, a character, its style, and the studies of them. */

import { head, textFingerprint } from '../../common/text';
import type { Fields } from '../../common/values';
import { readWritingFile } from '../book/writing-file';
import { replaceFile } from '../chapter/chapter-files';
import { BUDGETS } from '../studies/evidence';
import { LEAST_SAMPLES, MOST_SAMPLES } from '../studies/style';
import {
  phonePersonaEvidence,
  reviewPhonePersonaStudy,
  savePhonePersonaStudy,
  suggestPhonePersonas,
} from './persona-study';
import { phoneStyleManualPath, phoneStylePromptPath } from './phone-files';
import { keepPasted, need } from './phone-job';
import { clearStudies, type Desk } from './shelf-state';
import { reviewPhoneStructureStudy, savePhoneStructureStudy } from './structure-study';
import { inspectPhoneStudyBook } from './study-book';
import {
  inspectPhoneStyleSample,
  preparePhoneStylePrompt,
  reviewPhoneStyleStudy,
  reviewPhoneStyleText,
  type StyleStudyInput,
  savePhoneStyleStudy,
  saveReviewedPhoneStyle,
} from './style-study';

const NAME_MAX = 80;
const ALIASES_MAX = 20;

const textIn = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null);
const wholeIn = (value: unknown) => (Number.isInteger(value) ? (value as number) : null);
const numberIn = (value: unknown) => (typeof value === 'number' ? value : null);
const countIn = (value: unknown) => {
  const count = wholeIn(value);
  return count !== null && count >= LEAST_SAMPLES && count <= MOST_SAMPLES ? count : null;
};

/** The result that the author has looked at, and the base that it goes to. */
function savingOf({ annotationId, baseId, resultHash }: Fields, refusal: string) {
  return [
    need(textIn(annotationId), refusal),
    need(textIn(baseId), refusal),
    need(numberIn(resultHash), refusal),
  ] as const;
}

function styleInputOf({ id, count, protocol, sampleHash }: Fields, refusal: string): StyleStudyInput {
  const known = (['v6', 'lite'] as const).find((each) => each === protocol);
  return {
    bookId: need(textIn(id), refusal),
    protocol: need(known, refusal),
    count: need(countIn(count), refusal),
    sampleHash: need(numberIn(sampleHash), refusal),
  };
}

async function inspect({ invoke, workspaceId, state }: Desk, { id, from, to }: Fields): Promise<void> {
  const bookId = need(textIn(id), '请选择参考书');
  const range = [wholeIn(from) ?? undefined, wholeIn(to) ?? undefined] as const;
  const selection = await inspectPhoneStudyBook(invoke, workspaceId, bookId, ...range);
  if (state.selection?.id !== bookId) clearStudies(state);
  state.selection = selection;
}

// A character.

async function gatherEvidence({ invoke, workspaceId, state }: Desk, command: Fields): Promise<void> {
  const refusal = '请填写角色与取证范围';
  const bookId = need(textIn(command.id), refusal);
  const name = need(textIn(command.name)?.trim().slice(0, NAME_MAX) || null, refusal);
  const budget = Number(command.budget);
  if (!Array.isArray(command.aliases) || !BUDGETS.includes(budget)) throw new Error(refusal);
  const aliases = command.aliases
    .filter((alias): alias is string => typeof alias === 'string')
    .map((alias) => head(alias.trim(), NAME_MAX))
    .filter(Boolean)
    .slice(0, ALIASES_MAX);
  state.personaEvidence = await phonePersonaEvidence(invoke, workspaceId, bookId, name, aliases, budget);
  delete state.personaResult;
  delete state.personaAnnotationId;
}

async function reviewPersona({ invoke, workspaceId, state }: Desk, { annotationId }: Fields): Promise<void> {
  const id = need(textIn(annotationId), '请先完成角色研究');
  const result = await reviewPhonePersonaStudy(invoke, workspaceId, id);
  state.personaResult = result;
  state.personaAnnotationId = id;
}

// A style.

async function sampleStyle({ invoke, workspaceId, state }: Desk, { id, count }: Fields): Promise<void> {
  const refusal = '请选择参考书和 3 至 20 段抽样。';
  const book = [need(textIn(id), refusal), need(countIn(count), refusal)] as const;
  const sample = await inspectPhoneStyleSample(invoke, workspaceId, ...book);
  state.styleSample = sample;
  if (state.styleResult && state.styleResult.sampleHash !== sample.sampleHash) {
    delete state.styleResult;
    delete state.styleAnnotationId;
    delete state.styleSavedAs;
    delete state.styleManual;
  }
  if (state.stylePrompt && state.stylePrompt.sampleHash !== sample.sampleHash) delete state.stylePrompt;
}

async function preparePrompt(desk: Desk, command: Fields): Promise<void> {
  const { invoke, workspaceId, annotationId, state } = desk;
  const input = styleInputOf(command, '请先抽样并选择协议。');
  const path = phoneStylePromptPath(annotationId);
  const prompt = await preparePhoneStylePrompt(invoke, workspaceId, input);
  await replaceFile(invoke, workspaceId, path, prompt);
  state.stylePrompt = { ...input, path, token: crypto.randomUUID() };
}

async function confirmPrompt({ invoke, workspaceId, state }: Desk, command: Fields): Promise<void> {
  const { stylePrompt: prepared } = state;
  const confirmationId = textIn(command.confirmationId);
  if (!prepared || prepared.token !== command.token || !confirmationId) {
    throw new Error('提示词已变化，请重新读取。');
  }
  const text = await readWritingFile(invoke, workspaceId, prepared.path).catch(() => null);
  if (!text?.trim()) throw new Error('提示词为空，请填写后保存。');
  state.stylePrompt = { ...prepared, confirmedHash: textFingerprint(text), confirmationId };
}

async function reviewStyle({ invoke, workspaceId, state }: Desk, { annotationId }: Fields): Promise<void> {
  const id = need(textIn(annotationId), '请先完成文风蒸馏。');
  const result = await reviewPhoneStyleStudy(invoke, workspaceId, id);
  if (state.styleAnnotationId !== id) delete state.styleSavedAs;
  state.styleResult = result;
  state.styleAnnotationId = id;
  delete state.styleManual;
}

async function reviewStyleText(desk: Desk, command: Fields): Promise<void> {
  const { invoke, workspaceId, annotationId, state } = desk;
  const refusal = '请先抽样并填写文风结果。';
  const input = styleInputOf(command, refusal);
  const text = need(textIn(command.text), refusal);
  if (text.trim() === '') throw new Error(refusal);
  const path = phoneStyleManualPath(annotationId);
  const result = await reviewPhoneStyleText(invoke, workspaceId, input, text);
  state.styleResult = { ...result, resultHash: await keepPasted(invoke, workspaceId, path, text) };
  state.styleManual = { ...input, path };
  state.styleAnnotationId = 'manual';
  delete state.styleSavedAs;
}

async function saveStyleText({ invoke, workspaceId, state }: Desk, command: Fields): Promise<void> {
  const refusal = '请先核对文风结果并选择参考库。';
  const manual = need(state.styleManual, refusal);
  const baseId = need(textIn(command.baseId), refusal);
  const resultHash = need(numberIn(command.resultHash), refusal);
  const text = await readWritingFile(invoke, workspaceId, manual.path);
  if (!text?.trim()) throw new Error('找不到手动填写的文风结果，请重新核对。');
  if (!state.styleSavedAs) {
    const review = await reviewPhoneStyleText(invoke, workspaceId, manual, text);
    state.styleSavedAs = await saveReviewedPhoneStyle(invoke, baseId, resultHash, review);
  }
  state.styleAnnotationId = 'manual';
}

async function saveStyle({ invoke, workspaceId, state }: Desk, command: Fields): Promise<void> {
  const saving = savingOf(command, '请先核对文风结果并选择个人参考库。');
  const [id] = saving;
  if (state.styleAnnotationId !== id || !state.styleSavedAs) {
    state.styleSavedAs = await savePhoneStyleStudy(invoke, workspaceId, ...saving);
  }
  state.styleAnnotationId = id;
}

/** The commands by their names. */
export const STUDY_COMMANDS: Readonly<Record<string, (desk: Desk, command: Fields) => Promise<void>>> = {
  inspect,
  async 'persona-suggest'({ invoke, workspaceId, state }, { id }) {
    const bookId = need(textIn(id), '请选择参考书');
    state.personaSuggestions = await suggestPhonePersonas(invoke, workspaceId, bookId);
  },
  'persona-evidence': gatherEvidence,
  'persona-review': reviewPersona,
  async 'persona-save'({ invoke, workspaceId, state }, command) {
    const saving = savingOf(command, '请先核对角色研究结果并选择参考库');
    state.personaSavedAs = await savePhonePersonaStudy(invoke, workspaceId, ...saving);
    state.personaAnnotationId = saving[0];
  },
  'style-sample': sampleStyle,
  'style-prompt': preparePrompt,
  'style-prompt-confirm': confirmPrompt,
  'style-review': reviewStyle,
  'style-review-text': reviewStyleText,
  'style-save-text': saveStyleText,
  'style-save': saveStyle,
  async 'study-review'({ invoke, workspaceId, state }, { annotationId }) {
    const id = need(textIn(annotationId), '请先完成结构研究');
    state.studyResult = await reviewPhoneStructureStudy(invoke, workspaceId, id);
    state.studyAnnotationId = id;
  },
  async 'study-save'({ invoke, workspaceId, state }, command) {
    const saving = savingOf(command, '请先核对研究结果并选择个人参考库');
    state.savedAs = await savePhoneStructureStudy(invoke, workspaceId, ...saving);
    state.studyAnnotationId = saving[0];
  },
};
