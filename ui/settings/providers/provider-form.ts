import type { ApiType, ModelManual, ModelPreset, ProviderModel } from '../../../common/records/provider';
import { API_TYPE_OPTIONS } from './labels';

/** One model of the form. */
export interface ModelRow {
  readonly key: number;
  readonly model: ProviderModel;
  /** What the service knows of the id that was asked for; the row's id may be another by now. */
  readonly known?: { readonly id: string; readonly preset: ModelPreset | null };
}

export interface Connection {
  readonly apiType: ApiType;
  readonly baseUrl: string;
}

export const presetToManual = (preset: ModelPreset): ModelManual => ({
  contextWindow: preset.contextWindow ?? 131_072,
  maxOutputTokens: preset.maxOutputTokens ?? 8192,
  supportsImage: preset.supportsImage ?? false,
  supportsVideo: preset.supportsVideo ?? false,
  supportsPdf: preset.supportsPdf ?? false,
  supportsJsonSchemaOutput: preset.supportsJsonSchemaOutput ?? false,
  supportsNativeWebSearch: false,
  supportsMidConversationSystem: preset.supportsMidConversationSystem ?? true,
  reasoningLevels: (preset.reasoningLevels ?? '')
    .split(',')
    .map((level) => level.trim())
    .filter(Boolean),
  reasoningLevelMap: '',
});

/** A configuration that came from a preset alone: only the user can give the map of the levels. */
export const isFromPreset = ({ manual }: ProviderModel): boolean => manual?.reasoningLevelMap === '';

export const idOf = ({ model }: ModelRow): string => model.id.trim();

export const presetOf = (row: ModelRow): ModelPreset | null =>
  row.known?.id === idOf(row) ? row.known.preset : null;

export const needsLookup = (row: ModelRow): boolean =>
  idOf(row) !== '' && !row.model.manual && row.known?.id !== idOf(row);

/** The row with another id; what a preset filled in goes with the id that it was found for. */
export function withId(row: ModelRow, id: string): ModelRow {
  const { manual, ...rest } = row.model;
  const stays = manual && !(isFromPreset(row.model) && id.trim() !== idOf(row));
  return { ...row, model: { ...rest, id, ...(stays ? { manual } : {}) } };
}

/** Takes the answer for an id into the row, unless the row has another id by now. */
export function learn(row: ModelRow, id: string, preset: ModelPreset | null): ModelRow {
  if (idOf(row) !== id) return row;
  const manual = row.model.manual ?? (preset?.contextWindow ? presetToManual(preset) : undefined);
  return { ...row, model: manual ? { ...row.model, manual } : row.model, known: { id, preset } };
}

/** What a preset suggests for a new provider; what the user chose or typed stays. */
export function takeSuggestion(connection: Connection, preset: ModelPreset): Connection {
  const suggested = API_TYPE_OPTIONS.find(({ value }) => value === preset.suggestApiType)?.value;
  return {
    baseUrl: connection.baseUrl.trim() ? connection.baseUrl : (preset.suggestBaseUrl ?? connection.baseUrl),
    apiType:
      connection.apiType === API_TYPE_OPTIONS[0]!.value
        ? (suggested ?? connection.apiType)
        : connection.apiType,
  };
}

/** Token counts as they are usually given: 131072 reads 128K. */
export const tokenText = (count: number): string =>
  count >= 1024 ? `${Math.round(count / 1024)}K` : String(count);
