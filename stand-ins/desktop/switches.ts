import { resolve } from 'node:path';

interface Switches {
  /** The core's bundle, as named on the command line. */
  main: string;
  userDataDir: string | null;
  headless: boolean;
  /** A test sits at the other end of the process channel and acts for the user. */
  control: boolean;
  /** Where to save a picture of the first window, for a machine without a display. */
  picture: string | null;
}

const switchValue = (args: readonly string[], name: string) =>
  args.find((arg) => arg.startsWith(`--${name}=`))?.slice(name.length + 3) || null;

function readSwitches(argv: readonly string[], env: NodeJS.ProcessEnv): Switches {
  const args = argv.slice(2);
  const display = process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
  const userDataDir = switchValue(args, 'user-data-dir');
  return {
    main: resolve(args.find((arg) => !arg.startsWith('--')) ?? 'dist/core/main.cjs'),
    userDataDir: userDataDir === null ? null : resolve(userDataDir),
    headless: args.includes('--headless') || !display,
    control: args.includes('--control') && process.send !== undefined,
    picture: switchValue(args, 'picture'),
  };
}

export const switches = readSwitches(process.argv, process.env);
