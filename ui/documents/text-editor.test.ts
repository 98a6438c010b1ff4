// @vitest-environment happy-dom
import { undo } from '@codemirror/commands';
import { Text } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { annField, setAnnMarks } from './annotation-marks';
import { editorState, insertAfterSelection, replaceText, selectedLines } from './text-editor';

const open = (...lines: string[]) => new EditorView({ state: editorState(Text.of(lines), '一.md') });
const textOf = (view: EditorView) => view.state.doc.toString();

test('a text from outside keeps the cursor at its place and the earlier text one undo away', () => {
  const view = open('甲', '乙', '丙');
  view.dispatch({ changes: { from: 0, insert: '零' }, selection: { anchor: 5 } });
  replaceText(view, Text.of(['新的一行', '零甲', '乙', '丙']));
  expect(view.state.doc.lineAt(view.state.selection.main.head).text).toBe('丙');
  view.dispatch({ changes: { from: 0, insert: '后来写的' } });
  undo(view);
  expect(textOf(view)).toBe('新的一行\n零甲\n乙\n丙');
  undo(view);
  expect(textOf(view)).toBe('零甲\n乙\n丙');
});

test('marks stand on the first lines of their annotations and move with the text', () => {
  const view = open('甲', '乙', '丙');
  const mark = (start: number, status: string) => ({ start, end: start + 1, status });
  view.dispatch({ effects: setAnnMarks.of([mark(3, 'pending'), mark(9, 'pending'), mark(0, 'resolved')]) });
  view.dispatch({ changes: { from: 0, insert: '序\n' } });
  const marked: string[] = [];
  view.state.field(annField).between(0, view.state.doc.length, (from, _to, { spec }) => {
    marked.push(`${view.state.doc.lineAt(from).number} ${spec.class}`);
  });
  expect(marked).toEqual(['1 ann-line s-resolved', '4 ann-line s-pending']);
});

test('recognised text goes behind the selection, which stays', () => {
  const view = open('甲乙丙');
  view.dispatch({ selection: { anchor: 2, head: 1 } });
  expect(selectedLines(view.state)).toEqual({ start: 1, end: 1 });
  insertAfterSelection(view, '一\r\n二');
  expect([textOf(view), view.state.selection.main.head]).toEqual(['甲乙一\n二丙', 5]);
});
