import { useApp } from './app-store';

/** Tells each time that the connection to the service is back. Answers the operation that ends it. */
export const onBackOnline = (then: () => void): (() => void) =>
  useApp.subscribe(({ wsState }, before) => {
    if (wsState === 'online' && before.wsState !== 'online') then();
  });
