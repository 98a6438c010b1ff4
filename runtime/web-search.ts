import type { LanguageModelV3CallOptions, LanguageModelV3ProviderTool } from '@ai-sdk/provider';
import { type Concessions, NO_CONCESSIONS } from './concessions';
import type { Model } from './model';
import type { ModelSettings } from './settings';

const PLAIN: Concessions = { ...NO_CONCESSIONS, plain: true };

const WEB_SEARCH: Partial<Record<ModelSettings['apiType'], LanguageModelV3ProviderTool>> = {
  'anthropic-messages': {
    type: 'provider',
    id: 'anthropic.web_search_20250305',
    name: 'web_search',
    args: {},
  },
  'openai-responses': { type: 'provider', id: 'openai.web_search', name: 'web_search', args: {} },
};

/**
 * A search by the model's own means, in a request of its own: as a tool like the others it passes the hooks, which a
 * search inside an ordinary answer would not.
 */
export function webSearchOf(
  model: Model,
  { apiType, supportsNativeWebSearch }: ModelSettings,
): ((query: string) => Promise<string>) | undefined {
  const tool = supportsNativeWebSearch ? WEB_SEARCH[apiType] : undefined;
  if (!tool) return undefined;
  return async (query) => {
    const text = `请在网上搜索下面的内容，用中文列出找到的要点，每条注明出处网址：\n${query}`;
    const prompt: LanguageModelV3CallOptions['prompt'] = [
      { role: 'user', content: [{ type: 'text', text }] },
    ];
    const { content } = await model.language(PLAIN).doGenerate({
      ...model.extras(prompt, PLAIN),
      prompt,
      tools: [tool],
    });
    const found = content.map((part) => (part.type === 'text' ? part.text : '')).join('');
    const sources = content.flatMap((part) =>
      part.type === 'source' && part.sourceType === 'url' ? [part.url] : [],
    );
    if (!found) throw new Error('没有搜索到内容');
    return [found, ...(sources.length > 0 ? ['出处：', ...new Set(sources)] : [])].join('\n');
  };
}
