/** Starts the link to the phone after the first screen, which does not need it. */
export function startPhoneLater(): { dispose(): void } {
  let link: { dispose(): void } | null = null;
  let isDisposed = false;
  import('./background').then(
    ({ startPhoneLink }) => {
      if (!isDisposed) link = startPhoneLink();
    },
    (error) => console.error('[phone]', error),
  );
  return {
    dispose() {
      isDisposed = true;
      link?.dispose();
    },
  };
}
