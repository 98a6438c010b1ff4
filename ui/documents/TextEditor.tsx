import { EditorView } from '@codemirror/view';
import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { useApp } from '../state/app-store';
import { type AnnMark, marksOf, setAnnMarks } from './annotation-marks';
import type { DocumentSession } from './document-state';
import styles from './TextEditor.module.css';
import { editorState, replaceText, selectedLines, setLanguage } from './text-editor';
import { useWantedLine } from './wanted-line';

interface TextEditorProps {
  session: DocumentSession;
  path: string;
  viewRef: RefObject<EditorView | null>;
}

function reportSelection({ state }: EditorView) {
  const lines = selectedLines(state);
  const { selLines } = useApp.getState();
  if (lines?.start !== selLines?.start || lines?.end !== selLines?.end) useApp.setState({ selLines: lines });
}

/** The editor on screen. It holds the text; the session only hears of it. */
export function TextEditor({ session, path, viewRef }: TextEditorProps) {
  const place = useRef<HTMLDivElement>(null);
  const openedAt = useRef(path);

  useLayoutEffect(() => {
    const heard = EditorView.updateListener.of(({ docChanged, selectionSet, state, view }) => {
      if (docChanged) session.edited(state.doc);
      if (docChanged || selectionSet) reportSelection(view);
    });
    const view = new EditorView({
      state: editorState(session.doc(), openedAt.current, heard),
      parent: place.current!,
    });
    viewRef.current = view;
    const detach = session.attach({
      show: (doc) => replaceText(view, doc, true),
      follow: (doc) => replaceText(view, doc, false),
      isComposing: () => view.composing,
    });
    view.focus();
    return () => {
      detach();
      view.destroy();
      viewRef.current = null;
      useApp.setState({ selLines: null });
    };
  }, [session, viewRef]);

  useEffect(() => {
    if (path !== openedAt.current && viewRef.current) setLanguage(viewRef.current, path);
    openedAt.current = path;
  }, [path, viewRef]);

  useMarks(session, viewRef);
  useWantedLine(session, viewRef);
  return <div ref={place} className={styles.editor} />;
}

function useMarks(session: DocumentSession, viewRef: RefObject<EditorView | null>) {
  const annotations = useApp((app) => app.annotations);
  const shown = useRef<{ view: EditorView; marks: string } | null>(null);
  useEffect(() => {
    const view = viewRef.current;
    if (!view) return;
    const marks: readonly AnnMark[] = marksOf(annotations);
    const key = JSON.stringify(marks);
    // The list is read every few seconds; the text is touched only when its marks differ.
    if (shown.current?.view === view && shown.current.marks === key) return;
    const show = () => {
      shown.current = { view, marks: key };
      const starts = session.linesNow(marks.map(({ start }) => start));
      const placed = marks.map(({ end, status }, at) => ({ start: starts[at]!, end, status }));
      view.dispatch({ effects: setAnnMarks.of(placed) });
    };
    if (!view.composing) return show();
    const later = () => setTimeout(show);
    view.contentDOM.addEventListener('compositionend', later, { once: true });
    return () => view.contentDOM.removeEventListener('compositionend', later);
  }, [annotations, session, viewRef]);
}
