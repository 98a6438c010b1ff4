/** All that others use of the growth ladder. */

export * from './growth-blocks';
export * from './growth-check';
export * from './growth-ladder';
export * from './growth-prompts';
export * from './growth-stage';
export { LADDER_PATH } from './layout';
