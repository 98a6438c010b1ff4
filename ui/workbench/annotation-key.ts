/** Names one annotation: however often it is sent, it is made once. */
export const newAnnotationKey = (now = Date.now(), random = Math.random()): string =>
  `chapter-ann:${now.toString(36)}:${random.toString(36).slice(2, 9).padEnd(7, '0')}`;

/** Answers the key to send an annotation with; one that was changed after a failure is another annotation. */
export function createAnnotationKeys(make: () => string = newAnnotationKey) {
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
