/** Prompts that look for something worth writing. */

import { radarResultPath } from '../book/layout';
import { pickFrom } from '../short/category';
import { buildShortRadarPrompt } from '../short/radar-prompt';
import { anyShortTaxonomy, loadLatestShortTrend } from '../short/taxonomy';
import { DEFAULT_RADAR_INPUT, todayStr } from '../studies/radar';
import { buildRadarPrompt } from '../studies/radar-prompt';
import type { ComposedPrompt } from './compose';
import type { Job } from './phone-job';

export async function composeRadar(job: Job<'radar' | 'radar-manual'>): Promise<ComposedPrompt> {
  const resultPath = job.resultPath ?? radarResultPath();
  return { prompt: buildRadarPrompt({ ...DEFAULT_RADAR_INPUT, ...job.input }, resultPath), resultPath };
}

export async function composeShortRadar({ input }: Job<'short-radar'>): Promise<ComposedPrompt> {
  const [taxonomy, trend] = await Promise.all([anyShortTaxonomy(), loadLatestShortTrend()]);
  const { channelId, channelName, genreId, genreName } = pickFrom(taxonomy, { ...input, tagIds: [] });
  const category = { channelId, channelName, genreId, genreName };
  const prompt = buildShortRadarPrompt({ ...input, ...category }, taxonomy, todayStr(), trend);
  return { prompt, resultPath: '' };
}
