import type { GatewayApiFormat, GatewayCatalogue, GatewayModel } from '../../../common/records/gateway';
import type { AgentProvider, AgentProviderSettings, ModelPricing } from '../../../common/records/provider';
import type { ModelRef } from '../../../common/records/shared';

const GATEWAY_PATH = '/api/gateway/v1';

type ManagedIdentity = Pick<AgentProvider, 'id' | 'name' | 'apiType' | 'imageOnly'>;

/** The provider that stands for each request form of the gateway, in the order in which they are listed. */
const CLOUD_IDS: Readonly<Record<GatewayApiFormat, ManagedIdentity>> = {
  chat: { id: 'nimbra-cloud', name: '栖墨云端', apiType: 'openai-chat-completions' },
  anthropic: { id: 'nimbra-cloud-anthropic', name: '栖墨云端', apiType: 'anthropic-messages' },
  responses: { id: 'nimbra-cloud-responses', name: '栖墨云端（兼容模式）', apiType: 'openai-responses' },
};

const CLOUD_IMAGES: ManagedIdentity = {
  id: 'nimbra-cloud-image',
  name: '栖墨云端图片助手',
  apiType: 'openai-chat-completions',
  imageOnly: true,
};

const isTextModel = ({ capabilities }: GatewayModel) => !capabilities.includes('image_generation');
const isImageModel = ({ capabilities, imagePricing, available }: GatewayModel) =>
  available !== false &&
  (capabilities.includes('image_generation') ||
    (capabilities.includes('image_generation_responses') && Boolean(imagePricing)));

/** Puts the gateway's present models in place of the former ones; the user's own providers stay as they are. */
export function withGatewayModels(
  settings: AgentProviderSettings,
  { gatewayPath, models }: GatewayCatalogue,
  apiBase: string,
): AgentProviderSettings {
  const baseUrl = apiBase.replace(/\/+$/, '') + (gatewayPath || GATEWAY_PATH);
  const provider = (
    identity: ManagedIdentity,
    entries: readonly GatewayModel[],
    priceOf: (entry: GatewayModel) => ModelPricing | null | undefined,
  ): AgentProvider[] => {
    if (entries.length === 0) return [];
    return [
      {
        ...identity,
        baseUrl,
        models: entries.map((entry) => ({
          id: entry.id,
          name: entry.displayName,
          ...(entry.description ? { description: entry.description } : {}),
          pricing: priceOf(entry) ?? null,
        })),
        enabled: settings.providers.find(({ id }) => id === identity.id)?.enabled ?? true,
        managed: 'nimbra',
      },
    ];
  };

  const texts = models.filter(isTextModel);
  const providers = [
    ...(Object.keys(CLOUD_IDS) as GatewayApiFormat[]).flatMap((format) =>
      provider(
        CLOUD_IDS[format],
        texts.filter(({ apiFormat }) => apiFormat === format),
        ({ pricing }) => pricing,
      ),
    ),
    ...provider(
      CLOUD_IMAGES,
      models.filter(isImageModel),
      ({ imagePricing, pricing }) => imagePricing ?? pricing,
    ),
    ...settings.providers.filter(({ managed }) => !managed),
  ];
  const { defaultModel } = settings;
  const stands = defaultModel && namesTextModel(providers, defaultModel);
  return { ...settings, providers, defaultModel: stands ? defaultModel : bestDefault(providers, texts) };
}

/** Whether a reference names a model that can write, be it usable at the moment or not. */
export const namesTextModel = (
  providers: readonly AgentProvider[],
  { providerId, modelId }: ModelRef,
): boolean =>
  providers.some(
    ({ id, imageOnly, models }) =>
      id === providerId && !imageOnly && models.some((model) => model.id === modelId),
  );

function bestDefault(providers: readonly AgentProvider[], texts: readonly GatewayModel[]): ModelRef | null {
  const placed = texts.filter(({ apiFormat }) => CLOUD_IDS[apiFormat]);
  const model = placed.find(({ isDefault }) => isDefault === true) ?? placed[0];
  if (model) return { providerId: CLOUD_IDS[model.apiFormat].id, modelId: model.id };
  const own = providers.find(({ managed, enabled, imageOnly }) => !managed && enabled && !imageOnly);
  return own ? { providerId: own.id, modelId: own.models[0]!.id } : null;
}
