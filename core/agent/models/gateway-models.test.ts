import { expect, it } from 'vitest';
import type { GatewayModel } from '../../../common/records/gateway';
import type { AgentProvider, AgentProviderSettings } from '../../../common/records/provider';
import { withGatewayModels } from './gateway-models';

const BASE = 'https://service.example';
const PRICE = { billedInPointsPerMTok: 1 };
const IMAGE_PRICE = { billedOutPointsPerMTok: 9 };

const model = (id: string, fields: Partial<GatewayModel> = {}): GatewayModel => ({
  id,
  displayName: id.toUpperCase(),
  apiFormat: 'chat',
  capabilities: ['tool_use'],
  ...fields,
});
const own = (id: string, fields: Partial<AgentProvider> = {}): AgentProvider => ({
  id,
  name: id,
  apiType: 'anthropic-messages',
  baseUrl: 'https://own.example',
  models: [{ id: 'm' }, { id: 'n' }],
  enabled: true,
  ...fields,
});
const settings = (fields: Partial<AgentProviderSettings> = {}): AgentProviderSettings => ({
  providers: [],
  defaultModel: null,
  allowRemoteCommands: true,
  ...fields,
});
const sync = (models: readonly GatewayModel[], before = settings()) =>
  withGatewayModels(before, { models }, `${BASE}//`);

it('places each model of the catalogue with the provider of its form', () => {
  const { providers, allowRemoteCommands } = sync(
    [
      model('r', { apiFormat: 'responses', available: false }),
      model('c', { description: '写得快', pricing: PRICE }),
      model('picture', { capabilities: ['image_generation'], pricing: PRICE }),
      model('broken picture', { capabilities: ['image_generation'], available: false }),
      model('both', {
        capabilities: ['image_generation_responses'],
        imagePricing: IMAGE_PRICE,
        pricing: PRICE,
      }),
      model('unpriced', { capabilities: ['image_generation_responses'] }),
    ],
    settings({ providers: [own('custom-1'), own('nimbra-cloud', { managed: 'nimbra', enabled: false })] }),
  );
  expect(providers.map(({ id, models }) => [id, models.map((each) => each.id)])).toEqual([
    ['nimbra-cloud', ['c', 'both', 'unpriced']],
    ['nimbra-cloud-responses', ['r']],
    ['nimbra-cloud-image', ['picture', 'both']],
    ['custom-1', ['m', 'n']],
  ]);
  expect(providers[0]).toEqual({
    id: 'nimbra-cloud',
    name: '栖墨云端',
    apiType: 'openai-chat-completions',
    baseUrl: `${BASE}/api/gateway/v1`,
    // Switched off before, and still so.
    enabled: false,
    managed: 'nimbra',
    models: [
      { id: 'c', name: 'C', description: '写得快', pricing: PRICE },
      { id: 'both', name: 'BOTH', pricing: PRICE },
      { id: 'unpriced', name: 'UNPRICED', pricing: null },
    ],
  });
  expect(providers[2]).toMatchObject({ imageOnly: true, enabled: true });
  expect(providers[2]!.models.map(({ pricing }) => pricing)).toEqual([PRICE, IMAGE_PRICE]);
  expect(allowRemoteCommands).toBe(true);
});

const CLOUD = { providerId: 'nimbra-cloud', modelId: 'c' };
const GONE = { providerId: 'nimbra-cloud', modelId: 'gone' };
const OWN = { providerId: 'custom-1', modelId: 'n' };
const PICTURE = model('p', { capabilities: ['image_generation'] });

it.each([
  [
    'keeps the user’s choice, also of a provider that is off',
    [model('c')],
    [own('custom-1', { enabled: false })],
    OWN,
    OWN,
  ],
  [
    'takes the service’s recommendation',
    [model('b'), model('c', { isDefault: true })],
    [own('custom-1')],
    null,
    CLOUD,
  ],
  [
    'takes the first model in place of one that is gone',
    [model('c'), model('d')],
    [own('custom-1')],
    GONE,
    CLOUD,
  ],
  [
    'goes on with the user’s own when the gateway offers nothing',
    [PICTURE],
    [own('off', { enabled: false }), own('image', { imageOnly: true }), own('custom-1')],
    GONE,
    { ...OWN, modelId: 'm' },
  ],
  ['ends without a model', [], [own('off', { enabled: false })], GONE, null],
  [
    'never takes a model for pictures',
    [PICTURE],
    [],
    { providerId: 'nimbra-cloud-image', modelId: 'p' },
    null,
  ],
] as const)('default model: %s', (_, models, providers, defaultModel, expected) => {
  expect(sync(models, settings({ providers, defaultModel })).defaultModel).toEqual(expected);
});
