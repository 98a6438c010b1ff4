/** The assistants of the service that can write a story which is kept in cloud storage. */

import { useEffect, useState } from 'react';
import type { GatewayModel } from '../../common/records/gateway';
import { filterCloudWriterModels, GATEWAY_PROVIDER_ID } from '../assistant/cloud-writer';
import type { ChatModel } from '../state/chat-models';
import { invoke } from '../state/request';

export interface CloudModels {
  readonly models: readonly GatewayModel[];
  readonly loading: boolean;
  readonly failed: boolean;
}

const NONE: CloudModels = { models: [], loading: false, failed: false };

export const NO_CLOUD_MODEL = '当前没有可用于云端写作的助手。';

/** Reads the list whenever `isWanted` becomes true. */
export function useCloudModels(isWanted: boolean): CloudModels {
  const [list, setList] = useState<CloudModels | null>(null);
  useEffect(() => {
    setList(null);
    if (!isWanted) return;
    let shown = true;
    invoke('gateway:models').then(
      ({ models }) => shown && setList({ ...NONE, models: filterCloudWriterModels(models) }),
      () => shown && setList({ ...NONE, failed: true }),
    );
    return () => {
      shown = false;
    };
  }, [isWanted]);
  return list ?? { ...NONE, loading: isWanted };
}

export const toCloudItems = (models: readonly GatewayModel[]): ChatModel[] =>
  models.map(({ id, displayName, description, pricing }) => ({
    ref: { providerId: GATEWAY_PROVIDER_ID, modelId: id },
    label: displayName || id,
    name: displayName || id,
    providerName: '云端助手',
    managed: true,
    ...(description && { description }),
    pricing,
  }));
