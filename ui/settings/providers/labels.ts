/*
 * Holds the wording and small rules about providers that the cards and the editor share, so that
 * both name a model and describe a connection alike.
 */
import type { AgentProviderView, ApiType, ProviderModel } from '../../../common/records/provider';

/**
 * The order matters: takeSuggestion treats the first entry as not yet chosen and lets a preset
 * replace it.
 */
export const API_TYPE_OPTIONS: readonly { readonly value: ApiType; readonly label: string }[] = [
  { value: 'openai-chat-completions', label: 'OpenAI 兼容（Chat Completions）' },
  { value: 'anthropic-messages', label: 'Anthropic Messages' },
  { value: 'openai-responses', label: 'OpenAI Responses' },
];

export const IMAGE_API_LABEL = 'OpenAI 兼容图片生成接口';

/**
 * An empty name falls back to the id as well as a missing one.
 */
export const nameOf = ({ name, id }: ProviderModel): string => name || id;

/** Whether its models can be chosen and tried. */
export const isUsable = ({ enabled, hasKey, imageOnly }: AgentProviderView): boolean =>
  enabled && hasKey && !imageOnly;

/** How a provider is reached. */
export function connectionText({ imageOnly, apiType, managed, baseUrl }: AgentProviderView): string {
  const form = imageOnly ? IMAGE_API_LABEL : API_TYPE_OPTIONS.find(({ value }) => value === apiType)?.label;
  return `${form ?? apiType} · ${managed ? '经栖墨服务端网关（使用本账户的网关密钥）' : baseUrl}`;
}

/**
 * Keeps one decimal: 1234 ms gives "1.2".
 */
export const seconds = (ms: number): string => (ms / 1000).toFixed(1);
