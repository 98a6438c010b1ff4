import type { BookProfileDto, BookProfileInput } from '../records/book-profile';
import type {
  PlanPresetSnapshot,
  PromptLibrary,
  ProseSkillReply,
  ProseStage,
  RadarAutoScan,
  RadarWishes,
  ShortTaxonomy,
  ShortTrendDigest,
  SkillFileImport,
  SkillItem,
} from '../records/library';
import type { ItemList } from '../records/shared';
import type { InWorkspace, NoArg } from './table';

export interface LibraryRequests {
  'skills:list': { arg: NoArg; result: ItemList<SkillItem> };
  'skills:import-file': { arg: NoArg; result: SkillFileImport };
  'plan-presets:get': { arg: NoArg; result: PlanPresetSnapshot };
  /** null: nothing published, or not reachable. */
  'prompt-library:get': { arg: NoArg; result: PromptLibrary | null };
  'writing:prose-skill': {
    arg: { readonly stage: ProseStage; readonly workspaceId?: string };
    result: ProseSkillReply;
  };
  'radar-auto:get': { arg: InWorkspace; result: RadarAutoScan };
  'radar-auto:save': {
    arg: InWorkspace & {
      readonly enabled: boolean;
      readonly cadenceHours?: number;
      readonly input?: RadarWishes;
    };
    result: RadarAutoScan;
  };
  'bookprofile:list': { arg: NoArg; result: ItemList<BookProfileDto> };
  'bookprofile:put': { arg: InWorkspace & BookProfileInput; result: { readonly item: BookProfileDto } };
  'short:taxonomy': { arg: { readonly platform?: string } | undefined; result: ShortTaxonomy };
  /** The latest day first. */
  'short:trends': {
    arg: { readonly platform?: string; readonly days?: number } | undefined;
    result: ItemList<ShortTrendDigest>;
  };
}
