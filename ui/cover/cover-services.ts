import type { CoverSize } from '../../common/records/cover';
import type { AgentProviderView, ModelPricing } from '../../common/records/provider';
import type { ModelRef } from '../../common/records/shared';
import { assistantDisplayText } from '../state/wording';

/** A model that can draw a cover's illustration. */
export interface ImageService extends ModelRef {
  readonly label: string;
  /** Managed by the service, which charges points for it. */
  readonly managed: boolean;
  readonly description: string;
  readonly pricing: ModelPricing | null;
}

function drawsPictures({ enabled, hasKey, managed, imageOnly, apiType }: AgentProviderView): boolean {
  if (!enabled || !hasKey) return false;
  return managed ? Boolean(imageOnly) : apiType !== 'anthropic-messages';
}

/** The services to choose from; those made for pictures come first. */
export const imageServicesOf = (providers: readonly AgentProviderView[]): ImageService[] =>
  providers
    .filter(drawsPictures)
    .toSorted((one, other) => Number(other.imageOnly ?? false) - Number(one.imageOnly ?? false))
    .flatMap(({ id, name, managed, models }) =>
      models.map((model) => ({
        providerId: id,
        modelId: model.id,
        label: assistantDisplayText(`${name} · ${model.name || model.id}`),
        managed: managed !== undefined,
        description: model.description ?? '',
        pricing: model.pricing ?? null,
      })),
    );

export const keyOf = ({ providerId, modelId }: ModelRef): string => JSON.stringify([providerId, modelId]);

export const DEFAULT_SIZE: CoverSize = '1024x1536';

/** The sizes to choose from; a managed service draws in two of them. */
export const SIZES: readonly {
  readonly value: CoverSize;
  readonly label: string;
  readonly managed: boolean;
}[] = [
  { value: '1024x1536', label: '竖版 1024 × 1536', managed: true },
  { value: '1024x1792', label: '竖版 1024 × 1792', managed: false },
  { value: '1024x1024', label: '方图 1024 × 1024', managed: true },
  { value: '', label: '服务默认尺寸', managed: false },
];

/** The size to go on with when another service is chosen. */
export const sizeFor = (service: ImageService | undefined, size: CoverSize): CoverSize =>
  service?.managed && !SIZES.some(({ value, managed }) => managed && value === size) ? DEFAULT_SIZE : size;
