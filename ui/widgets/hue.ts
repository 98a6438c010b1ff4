/** One of six quiet colours that tells a name from its neighbours: a bucket from 0 to 5. */
const hueOf = (name: string): number =>
  [...name].reduce((sum, character) => sum + character.codePointAt(0)!, 0) % 6;

/** The colour of a name, as the theme has it. */
export const hueColor = (name: string): string => `var(--hue-${hueOf(name)})`;
