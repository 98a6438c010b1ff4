import { EditorView } from '@codemirror/view';
import { type RefObject, useEffect } from 'react';
import type { NodeEntry } from '../../common/records/node';
import { idOfNew } from '../../common/tree';
import { useApp } from '../state/app-store';
import { followStored, readStored, writeStored } from '../state/storage';
import type { DocumentSession } from './document-state';

const KEY = 'nimbra.wantedLine';
/** A file's window opens within this time, or not at all. */
const WAIT_MS = 60_000;

interface WantedLine {
  readonly nodeId: string;
  /** Its window may have been opened by this id, before the service had heard of the file. */
  readonly earlyId: string;
  readonly line: number;
  readonly at: number;
}

/** Asks the window of a file, which may be open already, to go to a line. */
export function wantLine({ id, workspaceId, path }: NodeEntry, line: number): void {
  const earlyId = idOfNew(workspaceId, path);
  writeStored(KEY, JSON.stringify({ nodeId: id, earlyId, line, at: Date.now() } satisfies WantedLine));
}

function takeLine(nodeId: string | null): number | null {
  const wanted = JSON.parse(readStored(KEY) ?? 'null') as WantedLine | null;
  if (!wanted || (wanted.nodeId !== nodeId && wanted.earlyId !== nodeId)) return null;
  writeStored(KEY, null);
  return Date.now() - wanted.at < WAIT_MS ? wanted.line : null;
}

/** Goes to the line that another window has asked for. */
export function useWantedLine(session: DocumentSession, viewRef: RefObject<EditorView | null>): void {
  useEffect(() => {
    const go = () => {
      const view = viewRef.current;
      const wanted = view && takeLine(useApp.getState().openNodeId);
      if (!wanted) return;
      const line = session.linesNow([wanted])[0]!;
      const { doc } = view.state;
      const { from } = doc.line(Math.min(Math.max(1, line), doc.lines));
      view.dispatch({
        selection: { anchor: from },
        effects: EditorView.scrollIntoView(from, { y: 'center' }),
      });
    };
    go();
    return followStored([KEY], go);
  }, [session, viewRef]);
}
