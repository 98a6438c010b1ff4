import { realPathSync } from '../../../disk/real-path';
import { guard } from './guard';
import { STEER_MARKER, steer } from './steer';
import { TOOL_TARGETS } from './tool-targets';

/** The text of a program that does nothing but call one function; bundlers may wrap inner functions in `__name`. */
const program = (main: (...given: never[]) => void, ...given: string[]) =>
  `'use strict';\nconst __name = (fn) => fn;\n(${main.toString()})(${given.join(', ')});\n`;

export const GUARD_SCRIPT = program(guard, JSON.stringify(TOOL_TARGETS), realPathSync.toString());
export const STEER_SCRIPT = program(steer, JSON.stringify(STEER_MARKER));
