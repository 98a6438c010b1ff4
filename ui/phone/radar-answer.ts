/** Keeps the short-story topics that the assistant has found, for the phone to show. */

import { shortRadarPath } from '../../common/book-files';
import { pickFrom } from '../short/category';
import { parseShortRadar, radarToIdea, shortRadarWarnings } from '../short/radar';
import { anyShortTaxonomy } from '../short/taxonomy';
import type { Invoke } from '../state/request';
import { closed, type Job, type PhoneAnswer, writeJson, written } from './phone-job';

export async function organiseRadar(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  { input }: Job<'short-radar'>,
  response: string,
): Promise<PhoneAnswer> {
  const path = shortRadarPath(annotationId);
  const { result, error } = parseShortRadar(response);
  if (!result) throw new Error(`助手的短篇选题没有读懂：${error || '结果格式不对'}。可以重新发起。`);
  const taxonomy = await anyShortTaxonomy();
  const { channelId, genreId } = pickFrom(taxonomy, { ...input, tagIds: [] });
  const { overall, byCandidate } = shortRadarWarnings(result, input.allowWeb);
  const candidates = result.candidates.map((candidate, place) => ({
    ...candidate,
    idea: radarToIdea(candidate, input),
    warnings: byCandidate.get(place) ?? [],
  }));
  await writeJson(invoke, workspaceId, path, {
    ...result,
    candidates,
    warnings: overall,
    input: { channelId, genreId, targetWords: input.targetWords },
    taxonomy,
  });
  return written(closed(`短篇选题已整理，共 ${candidates.length} 个候选，请在手机上查看。`));
}
