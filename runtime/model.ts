import type { LanguageModelV3, LanguageModelV3CallOptions, LanguageModelV3Prompt } from '@ai-sdk/provider';
import type { ModelSettings } from './settings';

type Fetch = typeof globalThis.fetch;

/** Services that speak this form and know no limit of ours cut a reply very short unless they are told one. */
const ANTHROPIC_OUTPUT_TOKENS = 8192;

/** A model behind one of the three request forms. */
export interface Model {
  /**
   * Some endpoints refuse the fields that save money, count tokens or show the reasoning; with `plain` a request has
   * only what any service understands.
   */
  language(plain: boolean): LanguageModelV3;
  /** What every request adds. */
  extras(prompt: LanguageModelV3Prompt, plain: boolean): Partial<LanguageModelV3CallOptions>;
}

/** The libraries of the other forms are never loaded: every turn starts a process and pays for what it loads. */
export async function openModel(settings: ModelSettings, fetch: Fetch): Promise<Model> {
  const { apiKey, modelId, maxOutputTokens } = settings;
  const baseURL = settings.baseUrl.replace(/\/+$/, '');
  const common = { apiKey, baseURL, fetch: withParameters(fetch, settings.parameters) };
  switch (settings.apiType) {
    case 'openai-chat-completions': {
      const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible');
      const chat = (includeUsage: boolean) =>
        createOpenAICompatible({
          ...common,
          name: 'orvik',
          includeUsage,
          transformRequestBody: (body) => (RENAMED_LIMIT.test(modelId) ? renameLimit(body) : body),
        }).chatModel(modelId);
      return {
        language: (plain) => chat(!plain),
        // The same model has another limit with each service, and too high a number is refused.
        extras: (_, plain) => (plain ? {} : { maxOutputTokens }),
      };
    }
    case 'openai-responses': {
      const { createOpenAI } = await import('@ai-sdk/openai');
      const language = createOpenAI(common).responses(modelId);
      return {
        language: () => language,
        extras: (_, plain) => ({
          maxOutputTokens,
          // Nothing of a book stays with the service.
          providerOptions: { openai: { store: false, ...(plain ? {} : { reasoningSummary: 'auto' }) } },
        }),
      };
    }
    case 'anthropic-messages': {
      const { createAnthropic } = await import('@ai-sdk/anthropic');
      const versioned = /\/v\d+(?:\/|$)/.test(baseURL) ? baseURL : `${baseURL}/v1`;
      const language = createAnthropic({ ...common, baseURL: versioned }).languageModel(modelId);
      return {
        language: () => language,
        extras: (prompt, plain) => ({
          maxOutputTokens: maxOutputTokens ?? ANTHROPIC_OUTPUT_TOKENS,
          ...(plain
            ? { providerOptions: { anthropic: { toolStreaming: false } } }
            : { prompt: withCachePoints(prompt) }),
        }),
      };
    }
  }
}

/** Newer models of this form refuse the old name of the output limit. */
const RENAMED_LIMIT = /^(?:o\d|gpt-[5-9])/;

function renameLimit({ max_tokens, ...body }: Record<string, unknown>) {
  return max_tokens === undefined ? body : { ...body, max_completion_tokens: max_tokens };
}

const withParameters = (fetch: Fetch, parameters: Readonly<Record<string, unknown>>): Fetch =>
  Object.keys(parameters).length === 0
    ? fetch
    : (url, init) =>
        fetch(url, { ...init, body: JSON.stringify({ ...JSON.parse(String(init?.body)), ...parameters }) });

/** The instructions and everything up to the newest message are the same in the next request of the turn. */
function withCachePoints(prompt: LanguageModelV3Prompt): LanguageModelV3Prompt {
  const providerOptions = { anthropic: { cacheControl: { type: 'ephemeral' } } };
  return prompt.map((message, at) =>
    at === 0 || at === prompt.length - 1 ? { ...message, providerOptions } : message,
  );
}
