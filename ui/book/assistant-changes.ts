import type { On } from '../state/request';

/**
 * Calls `look` when the assistant has changed a page's file, in a chat or for a note. The catalogue tells of it seconds
 * later, and the writer's next word comes before.
 */
export function onAssistantChange(on: On, pathNow: () => string, look: () => void): () => void {
  // A task names the file as its tool did, which may be by its whole path.
  const isOurs = (path: string) => path.replaceAll('\\', '/').endsWith(pathNow());
  const ends = [
    on('agent:chat-event', ({ event }) => {
      if (event.type === 'change' && isOurs(event.path)) look();
    }),
    on('agent:local-task', (news) => {
      if ('event' in news && news.event.type === 'change' && isOurs(news.event.path)) look();
    }),
  ];
  return () => {
    for (const end of ends) end();
  };
}
