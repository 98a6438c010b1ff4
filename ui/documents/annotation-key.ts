/** A name for one annotation: however often it is sent under it, it is made once. */
export function newIdemKey(prefix: string, length: number): string {
  const random = crypto.getRandomValues(new Uint8Array(length));
  return `${prefix}:${Date.now().toString(36)}:${[...random].map((byte) => (byte % 36).toString(36)).join('')}`;
}

/** Answers the key to send an annotation with; one that was changed after a failure is another annotation. */
export function createAnnotationKeys(make: () => string) {
  let key = make();
  let tried: string | null = null;
  return {
    keyFor(draft: unknown): string {
      const wanted = JSON.stringify(draft);
      if (tried !== null && tried !== wanted) key = make();
      tried = wanted;
      return key;
    },
    done(): void {
      key = make();
      tried = null;
    },
  };
}
