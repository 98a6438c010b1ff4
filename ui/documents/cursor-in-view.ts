import { EditorView, ViewPlugin } from '@codemirror/view';

/** The line that is being written stays in view when the window is made smaller, or a panel opens beside it. */
export const cursorInView = ViewPlugin.define((view) => {
  const { scrollDOM } = view;
  let height = scrollDOM.clientHeight;
  const observer = new ResizeObserver(() => {
    const before = height;
    height = scrollDOM.clientHeight;
    const { head } = view.state.selection.main;
    // The editor measures its lines a moment later: these lie where they were seen.
    const { top, bottom } = view.lineBlockAt(head);
    const isSeen = bottom > scrollDOM.scrollTop && top < scrollDOM.scrollTop + before;
    if (isSeen) view.dispatch({ effects: EditorView.scrollIntoView(head) });
  });
  observer.observe(scrollDOM);
  return { destroy: () => observer.disconnect() };
});
