import { StateEffect, StateField } from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view';
import type { Annotation } from '../../common/records/annotation';

export interface AnnMark {
  readonly start: number;
  readonly end: number;
  readonly status: string;
}

/** An annotation that lost its lines has no place in the text. */
export const marksOf = (annotations: readonly Annotation[]): AnnMark[] =>
  annotations
    .filter(({ anchorStatus }) => anchorStatus !== 'orphaned')
    .map(({ startLine: start, endLine: end, status }) => ({ start, end, status }));

export const setAnnMarks = StateEffect.define<readonly AnnMark[]>();

/** Marks the first line of every annotation; the marks move with the text. */
export const annField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(marks, { changes, effects, state }) {
    const fresh = effects.find((effect) => effect.is(setAnnMarks));
    if (!fresh) return marks.map(changes);
    const { doc } = state;
    const lines = (fresh.value as readonly AnnMark[])
      .filter(({ start }) => start <= doc.lines)
      .toSorted((a, b) => a.start - b.start)
      .map(({ start, status }) =>
        Decoration.line({ class: `ann-line s-${status}` }).range(doc.line(Math.max(1, start)).from),
      );
    return Decoration.set(lines);
  },
  provide: (field) => EditorView.decorations.from(field),
});
