import { useEffect, useMemo, useState } from 'react';
import type { AgentProvidersView, AgentProviderView, ModelPricing } from '../../common/records/provider';
import type { ModelRef } from '../../common/records/shared';
import { BACKGROUND, invoke, on } from './request';
import { assistantDisplayText } from './wording';

/** One model that the user can choose. */
export interface ChatModel {
  readonly ref: ModelRef;
  /** Provider and model. */
  readonly label: string;
  readonly providerName: string;
  readonly name: string;
  /** Offered by the service's gateway. */
  readonly managed: boolean;
  readonly description?: string;
  readonly pricing?: ModelPricing | null;
}

interface ChatModelGroup {
  readonly providerId: string;
  readonly providerName: string;
  readonly managed: boolean;
  readonly items: readonly ChatModel[];
}

/** Up to this many models a list needs no search. */
export const MODEL_SEARCH_THRESHOLD = 8;

export const toChatModels = (providers: readonly AgentProviderView[] | null | undefined): ChatModel[] =>
  (providers ?? [])
    .filter((provider) => provider.enabled && provider.hasKey)
    .flatMap((provider) =>
      provider.models.map((model) => {
        const name = model.name || model.id;
        return {
          ref: { providerId: provider.id, modelId: model.id },
          label: `${provider.name} · ${name}`,
          providerName: provider.name,
          name,
          managed: provider.managed === 'nimbra',
          description: model.description,
          pricing: model.pricing,
        };
      }),
    );

export const groupChatModels = (models: readonly ChatModel[]): ChatModelGroup[] =>
  [...new Set(models.map(({ ref }) => ref.providerId))].map((providerId) => {
    const items = models.filter(({ ref }) => ref.providerId === providerId);
    const { providerName, managed } = items[0]!;
    return { providerId, providerName, managed, items };
  });

export function filterChatModels(models: readonly ChatModel[], query: string): readonly ChatModel[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return models;
  return models.filter(({ name, ref, providerName }) => {
    const text = [name, ref.modelId, providerName].join('\n').toLowerCase();
    return text.includes(wanted) || assistantDisplayText(text).includes(wanted);
  });
}

const POINTS = new Intl.NumberFormat('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits: 16 });
const SAMPLE_POINTS = new Intl.NumberFormat('zh-CN', { maximumSignificantDigits: 4 });

const points = (value: number | undefined) => (value === undefined ? '—' : POINTS.format(value));

export function assistantPrice(pricing: ModelPricing | null | undefined, managed: boolean): string {
  if (!pricing) return managed ? '积分单价暂未提供' : '自建助手由供应商定价';
  const { billedInPointsPerMTok: input, billedOutPointsPerMTok: output } = pricing;
  return `输入 ${points(input)} · 输出 ${points(output)} 积分/百万 token`;
}

export const assistantCachePrice = (pricing: ModelPricing): string =>
  `缓存读取 ${points(pricing.billedCacheReadPointsPerMTok)} · 写入 ${points(pricing.billedCacheWritePointsPerMTok)} · 1 小时写入 ${points(pricing.billedCacheWrite1hPointsPerMTok)} 积分/百万 token`;

/** What one short request costs; nothing while a price is unknown. */
export function sampleCost({ billedInPointsPerMTok, billedOutPointsPerMTok }: ModelPricing): string | null {
  if (billedInPointsPerMTok === undefined || billedOutPointsPerMTok === undefined) return null;
  const cost = SAMPLE_POINTS.format((billedInPointsPerMTok + billedOutPointsPerMTok) / 1000);
  return `单次请求示例：输入 1,000、输出 1,000 token ≈ ${cost} 积分（不含缓存）`;
}

let lastView: AgentProvidersView | null = null;
let inFlight: Promise<AgentProvidersView | null> | null = null;

/** The providers of this computer; while they cannot be read, the last that were. */
function fetchProviders(): Promise<AgentProvidersView | null> {
  inFlight ??= invoke('local-agent:providers', undefined, BACKGROUND)
    .then((view) => {
      lastView = view ?? lastView;
      return lastView;
    })
    .catch(() => lastView)
    .finally(() => {
      inFlight = null;
    });
  return inFlight;
}

/** The models that can be chosen now, read anew whenever the component comes on screen. */
export function useChatModels() {
  const [view, setView] = useState(lastView);
  const [loading, setLoading] = useState(lastView === null);
  useEffect(() => {
    let shown = true;
    const refresh = async () => {
      const next = await fetchProviders();
      if (!shown) return;
      setView(next);
      setLoading(false);
    };
    void refresh();
    const unsubscribe = on('agent:providers-changed', refresh);
    return () => {
      shown = false;
      unsubscribe();
    };
  }, []);
  const models = useMemo(() => toChatModels(view?.providers), [view]);
  return { models, defaultModel: view?.defaultModel ?? null, loading };
}
