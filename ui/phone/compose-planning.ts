/** Prompts about a book's plans. */

import { growthPromptsOf } from '../book/growth-banners';
import { checkPlan } from '../book/hook-plan-check';
import { loadInferInfo, loadInferMaterials, loadPlanMaterials } from '../book/hook-plan-materials';
import {
  buildPlanCheckPrompt,
  buildPlanGeneratePrompt,
  buildPlanInferPrompt,
} from '../book/hook-plan-prompts';
import { loadSavedPlan } from '../book/hook-plan-store';
import { ANCHOR_PATH, LADDER_PATH, stepResultPath } from '../book/layout';
import { readTree } from '../book/tree';
import { ensurePlanPresets } from '../library/plan-presets';
import { buildPlanHandoff, composeStepPrompt } from '../library/plan-step-prompt';
import { boundSkillBlock, requireHookPlanSkill } from '../library/skill-binding';
import { anchorCardTask } from '../planning/anchor-card-task';
import { composePlanningReview } from '../planning/plan-review';
import { hasContent, loadPlanningSources, takenFrom } from '../planning/plan-sources';
import { OPENING } from '../planning/plan-states';
import { localDay } from '../state/time';
import { type ComposeDeps, type ComposedPrompt, skillNames } from './compose';
import { JobRejected } from './job-rejected';
import { phoneHookPlanPath } from './phone-files';
import { type Job, writeJson } from './phone-job';

export async function composePlanStep(
  { planId, stepKey, title, hint }: Job<'plan-step' | 'plan-step-input'>,
  workspaceId: string,
  { invoke, loadProfile }: ComposeDeps,
): Promise<ComposedPrompt> {
  const plan = await invoke('knowledge:plan-get', { id: planId });
  const current = plan.steps.find((step) => step.current);
  if (!current) {
    throw new JobRejected('这份规划九步都已经走完了：想重来，请在电脑端「一键成书」里另起一份');
  }
  if (current.key !== stepKey) {
    const asked = plan.steps.find(({ key }) => key === stepKey)?.title ?? stepKey;
    const now = `第 ${current.index + 1} 步「${current.title}」`;
    throw new JobRejected(`规划已经推进到${now}，手机下发的是「${asked}」：请在手机上刷新后重新下发`);
  }
  const profile = loadProfile(workspaceId);
  await ensurePlanPresets();
  const { prompt, bound } = await composeStepPrompt({
    invoke,
    workspaceId,
    planId,
    stepKey,
    profile,
    title: title || plan.title || profile.title || '',
    hint: hint ?? '',
  });
  const resultPath = stepResultPath(current.index, current.title);
  return { prompt: buildPlanHandoff(prompt, resultPath, false, ''), resultPath, ...skillNames(bound.skills) };
}

export async function composePlanReview(
  { planId, stepKey, source, title, hint }: Job<'plan-review'>,
  workspaceId: string,
  { invoke, loadProfile, bookTitle }: ComposeDeps,
): Promise<ComposedPrompt> {
  const plan = await invoke('knowledge:plan-get', { id: planId });
  const step = plan.steps.find(({ key, completed }) => key === stepKey && completed && key !== OPENING);
  if (!step || plan.workspaceId !== workspaceId) throw new Error('规划已变化，请在手机上刷新后重试。');
  const { baseId } = plan;
  const [tree, entries] = await Promise.all([
    readTree(invoke, workspaceId),
    baseId ? invoke('knowledge:entries', { baseId, includeDisabled: true }) : null,
  ]);
  const book = { invoke, workspaceId, plan, step, tree, entries: entries?.items ?? [] };
  const { sources } = await loadPlanningSources(book);
  const chosen = sources.find(({ label }) => label === source);
  if (!chosen && source !== '空白') throw new Error('选定的规划来源已不可用，请刷新后重新选择。');
  if (!chosen && hasContent(sources)) throw new Error('这项规划已有内容，请刷新后选择依据。');
  return composePlanningReview({
    invoke,
    workspaceId,
    planId,
    step,
    hint,
    title: title || plan.title || bookTitle(workspaceId),
    original: takenFrom(chosen?.text ?? '', sources),
    profile: loadProfile(workspaceId),
  });
}

export async function composeAnchor(
  workspaceId: string,
  { invoke, loadProfile, bookTitle }: ComposeDeps,
): Promise<ComposedPrompt> {
  const { autoSkillsOff } = loadProfile(workspaceId);
  const book = { title: bookTitle(workspaceId), autoSkillsOff };
  const { prompt, skills } = await anchorCardTask(invoke, workspaceId, book);
  return { prompt, resultPath: ANCHOR_PATH, ...(skills.length > 0 ? { skills } : {}) };
}

export async function composeGrowth(
  action: 'review' | 'detail',
  workspaceId: string,
  { bookStats, bookTitle }: ComposeDeps,
): Promise<ComposedPrompt> {
  if (!bookStats) throw new Error('电脑端没有接上书的统计');
  const stats = await bookStats(workspaceId);
  if (!stats.growth.has) {
    throw new JobRejected('这本书还没有成长阶梯：先用一键成书或存量书接入生成');
  }
  const { review, detail } = growthPromptsOf(stats, bookTitle(workspaceId), localDay());
  const prompt = action === 'detail' ? detail : stats.growth.stale && review;
  if (prompt) return { prompt, resultPath: LADDER_PATH };
  throw new JobRejected(
    action === 'review' ? '成长阶梯已经跟上最新的锚点卡，不用复核' : '成长阶梯各阶段的细节都齐了，不用补',
  );
}

// The plan of hooks and thrills.

export async function composeHookPlanCheck(
  workspaceId: string,
  annotationId: string,
  deps: ComposeDeps,
): Promise<ComposedPrompt> {
  const stem = phoneHookPlanPath(annotationId, '检查');
  const [{ plan }, materials, written] = await Promise.all([
    loadSavedPlan(deps, workspaceId),
    loadPlanMaterials(deps, workspaceId, deps.bookTitle(workspaceId)),
    loadInferInfo(deps, workspaceId),
  ]);
  if (plan.hooks.length + plan.thrills.length === 0) {
    throw new Error('还没有伏笔或爽点计划，请先填写再检查。');
  }
  const { title, targetChapters, sections } = materials;
  const currentChapter = written.settledCount > 0 ? written.currentChapter : undefined;
  const localIssues = checkPlan(plan, { targetChapters, currentChapter });
  await writeJson(deps.invoke, workspaceId, `${stem}-本机.json`, { issues: localIssues });
  const resultPath = `${stem}-助手.json`;
  const task = { title, targetChapters, sections, plan, localIssues, resultPath };
  return { prompt: buildPlanCheckPrompt(task), resultPath };
}

export async function composeHookPlanGenerate(
  workspaceId: string,
  annotationId: string,
  deps: ComposeDeps,
): Promise<ComposedPrompt> {
  const resultPath = `${phoneHookPlanPath(annotationId, '生成')}.json`;
  const [{ plan: existing }, materials, { currentChapter }, skills] = await Promise.all([
    loadSavedPlan(deps, workspaceId),
    loadPlanMaterials(deps, workspaceId, deps.bookTitle(workspaceId)),
    loadInferInfo(deps, workspaceId),
    requireHookPlanSkill(deps.invoke),
  ]);
  const { title, genre, targetChapters, sections } = materials;
  const task = { title, genre, targetChapters, sections, existing, resultPath };
  const prompt =
    currentChapter === 0
      ? buildPlanGeneratePrompt(task)
      : buildPlanInferPrompt({ ...task, ...(await loadInferMaterials(deps, workspaceId)) });
  return { prompt: `${prompt}\n\n${boundSkillBlock(skills)}`, resultPath, ...skillNames(skills) };
}
