/** Begins a short story that the phone asks for, in a workspace of its own. */

import { modelRefOf } from '../../common/model-ref';
import type { WorkspaceListItem } from '../../common/records/workspace';
import type { ShortEngine } from '../short/engine';
import { freeShortFolder, UNTITLED } from '../short/folder';
import { taxonomyPickOf } from '../short/short-books';
import { rememberStory } from '../short/story-profile';
import type { Invoke } from '../state/request';
import type { Job } from './phone-job';

export type ShortStoryJob = Job<
  'short' | 'short-no-knowledge' | 'short-attach' | 'short-cloud' | 'short-cloud-attach'
>;

const LOOKS = 3;
const LOOK_AGAIN_MS = 800;

/** The phone has made the workspace a moment ago: it may take a while to be known here. */
async function findWorkspace(invoke: Invoke, workspaceId: string): Promise<WorkspaceListItem> {
  for (let look = 1; look <= LOOKS; look += 1) {
    const workspaces = await invoke('workspace:list', undefined).catch(() => []);
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    if (workspace) return workspace;
    if (look < LOOKS) await new Promise((done) => setTimeout(done, LOOK_AGAIN_MS));
  }
  throw new Error('短篇空间还没同步到这台电脑，请稍后再试');
}

/** Gives the story's workspace a folder on this computer, unless it is kept somewhere already. */
async function prepareWorkspace(invoke: Invoke, workspaceId: string, { title, cloudModel }: ShortStoryJob) {
  const { storageMode, localPath, hostDeviceId } = await findWorkspace(invoke, workspaceId);
  const isCloud = storageMode === 'cloud';
  if (isCloud && !cloudModel) throw new Error('请在手机上为云空间短篇选择云端助手。');
  if (!isCloud && cloudModel) throw new Error('短篇空间的存放方式已变化，请刷新后重试。');
  if (isCloud || localPath || hostDeviceId) return;
  await invoke('binding:create-short', { workspaceId, title: title || UNTITLED });
}

export async function startStory(
  invoke: Invoke,
  engine: ShortEngine,
  workspaceId: string,
  job: ShortStoryJob,
  isOwnWorkspace: boolean,
): Promise<void> {
  if (isOwnWorkspace) await prepareWorkspace(invoke, workspaceId, job);
  const { title, idea, targetWords, auditModel, writeModel, cloudModel, knowledgeOff } = job;
  const category = taxonomyPickOf(job);
  const folder = await freeShortFolder(invoke, workspaceId, title);
  const story = { workspaceId, title, idea, targetWords, folder, ...category };
  rememberStory(story, {
    ...(auditModel ? { auditModel } : {}),
    ...(writeModel ? { writeModel } : {}),
    ...(cloudModel ? { cloudModel } : {}),
    ...(knowledgeOff ? { knowledgeOff } : {}),
  });
  engine.start({
    ...story,
    source: 'phone',
    reviewGate: true,
    knowledgeOff: knowledgeOff === true,
    ...(cloudModel ? { cloudModel } : {}),
    writeModel: modelRefOf(writeModel),
    auditModel: modelRefOf(auditModel),
  });
}
