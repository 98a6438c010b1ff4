/** Everything that the book page shows of a book, in one file for the phone. */

import type { BookProfile } from '../book/book-profile';
import { newCharacterContent } from '../book/card-edits';
import { TIER_LABEL } from '../book/characters';
import { layoutEdgeLabels } from '../book/edge-labels';
import { loadBookResources } from '../book/load-resources';
import { layoutGraph } from '../book/relation-graph';
import { type EdgeFilter, filterEdges } from '../book/relations';
import type { BookResources } from '../book/resources';
import { chapterStateText } from '../book/storyline';
import { probeFile, readWritingFile } from '../book/writing-file';
import type { Invoke } from '../state/request';
import { phoneResourcesPath } from './phone-files';
import { closed, type PhoneAnswer, type Replies, waiting, writeJson, written } from './phone-job';
import { latestText, newestFirst, rangeText, resourceHead, tracksByName } from './resource-block';
import { latestCommand } from './run-commands';

const REFRESH = '【作品资料】刷新';

function listsOf(resources: BookResources) {
  const { canon, relations, mainLine, tension, rows, places } = resources;
  const tracks = tracksByName(resources);
  return {
    ...resourceHead(resources),
    characters: canon.characters.map(({ key, name, tier, roleText }) => ({
      key,
      name,
      tier,
      tierLabel: TIER_LABEL[tier],
      role: roleText,
      latest: latestText(tracks.get(name)),
      appearances: tracks.get(name)?.appearances.length ?? 0,
    })),
    relations,
    mainLine: (mainLine?.nodes ?? []).map((node) => ({ ...node, range: rangeText(node) })),
    tension,
    chapters: newestFirst(rows).map((row) => ({ ...row, state: chapterStateText(row) })),
    places: places.map((place) => ({ ...place, who: place.who.length })),
  };
}

function graphOf({ canon: { characters }, relations }: BookResources, filter: EdgeFilter) {
  const graph = layoutGraph(characters, filterEdges(relations, characters, filter));
  return { ...graph, labels: layoutEdgeLabels(graph) };
}

const detailsOf = (resources: BookResources) => ({
  canon: resources.canon,
  tracks: resources.tracks,
  places: resources.places,
  mainLine: resources.mainLine,
  relations: resources.relations,
  ladder: resources.ladder,
  planning: resources.planning,
  planningReadFailed: resources.planningReadFailed,
  outlineSources: resources.outlineSources,
  thrillPlan: resources.thrillPlan,
  canonReadFailed: resources.canonReadFailed,
  canonLimited: resources.canonLimited,
  fileReadFailed: resources.fileReadFailed,
  summaryWindow: resources.summaryWindow,
  graphs: {
    all: graphOf(resources, 'all'),
    main: graphOf(resources, 'main'),
    settle: graphOf(resources, 'settle'),
  },
  relationSkipped: resources.relationSkipped,
  characterTemplate: newCharacterContent(),
});

export async function runPhoneBookResources(
  invoke: Invoke,
  workspaceId: string,
  annotationId: string,
  replies: Replies,
  profile: BookProfile,
): Promise<PhoneAnswer> {
  const path = phoneResourcesPath(annotationId);
  const { first, command, text } = latestCommand(replies);
  if (command?.cmd === 'discard') return closed('已关闭作品资料。');
  if (!first && text !== REFRESH) throw new Error('请在手机作品资料页操作。');
  const resources = await loadBookResources(workspaceId, profile, {
    invoke,
    readFile: (id, file) => probeFile(id, file, false, (at, name) => readWritingFile(invoke, at, name)),
    filesLocal: true,
  });
  await writeJson(invoke, workspaceId, path, {
    v: 1,
    generatedAt: new Date(resources.loadedAt).toISOString(),
    resources: listsOf(resources),
    details: detailsOf(resources),
  });
  return written(waiting('作品资料已更新，请在手机查看。'));
}
