import { guard } from './guard';
import { STEER_MARKER, steer } from './steer';
import { TOOL_TARGETS } from './tool-targets';

/** The text of a program that does nothing but call one function; bundlers may wrap inner functions in `__name`. */
const program = (main: (rules: never) => void, argument: unknown) =>
  `'use strict';\nconst __name = (fn) => fn;\n(${main.toString()})(${JSON.stringify(argument)});\n`;

export const GUARD_SCRIPT = program(guard, TOOL_TARGETS);
export const STEER_SCRIPT = program(steer, STEER_MARKER);
