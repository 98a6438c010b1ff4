/** The reference shelf as the phone sees it. */

import type { ShelfEntry, ShelfFolder } from '../../common/records/shelf';
import type { Invoke } from '../state/request';
import type { NameCandidate } from '../studies/names';
import type { PhonePersonaEvidence, PhonePersonaReview } from './persona-study';
import type { StructureReview } from './structure-study';
import type { StudyBookSelection } from './study-book';
import type { StyleReview, StyleSampleSummary, StyleStudyInput } from './style-study';

interface StyleText extends StyleStudyInput {
  /** The file that holds it. */
  readonly path: string;
}

interface StylePrompt extends StyleText {
  /** Names this very prompt. */
  readonly token: string;
  /** Fingerprint of the text that the author confirmed. */
  readonly confirmedHash?: number;
  readonly confirmationId?: string;
}

/** Changed by one command after the other, and then written whole. */
export interface ShelfState {
  items: readonly ShelfEntry[];
  selection?: StudyBookSelection;
  studyResult?: StructureReview;
  studyAnnotationId?: string;
  /** Only of this turn. */
  savedAs?: string;
  importedId?: string;
  /** A folder of this computer that its author has opened for the phone. */
  localBrowse?: ShelfFolder & { readonly canceled?: false };
  personaSuggestions?: readonly NameCandidate[];
  personaEvidence?: PhonePersonaEvidence;
  personaResult?: PhonePersonaReview;
  personaAnnotationId?: string;
  /** Only of this turn. */
  personaSavedAs?: string;
  styleSample?: StyleSampleSummary;
  styleResult?: StyleReview;
  /** "manual" for a result that was pasted. */
  styleAnnotationId?: string;
  styleSavedAs?: string;
  styleManual?: StyleText;
  stylePrompt?: StylePrompt;
  /** The question that this state answers. */
  turn?: string;
}

/** In the order in which the file has them. */
export const SHELF_FIELDS = [
  'items',
  'selection',
  'studyResult',
  'studyAnnotationId',
  'savedAs',
  'importedId',
  'localBrowse',
  'personaSuggestions',
  'personaEvidence',
  'personaResult',
  'personaAnnotationId',
  'personaSavedAs',
  'styleSample',
  'styleResult',
  'styleAnnotationId',
  'styleSavedAs',
  'styleManual',
  'stylePrompt',
  'turn',
] as const satisfies readonly (keyof ShelfState)[];

/** What hangs on the chosen book. */
const STUDY_FIELDS = SHELF_FIELDS.filter((field) => /^(?:study|persona|style)/.test(field));

export function clearStudies(state: ShelfState): void {
  for (const field of STUDY_FIELDS) delete state[field as Exclude<keyof ShelfState, 'items'>];
}

/** The shelf that a command of the phone works on. */
export interface Desk {
  readonly invoke: Invoke;
  readonly workspaceId: string;
  readonly annotationId: string;
  readonly state: ShelfState;
}
