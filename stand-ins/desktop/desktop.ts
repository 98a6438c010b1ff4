import { join } from 'node:path';
import type { Route } from 'playwright-core';
import { Chromium } from './chromium';
import { Pages } from './pages';
import { userDataDir } from './paths';
import { switches } from './switches';

export const pages = new Pages();

/** Set by the windows: says whether a page may load this document itself. */
export const navigation: { allows(route: Route): boolean } = { allows: () => true };

let browser: Chromium | null = null;

/** The browser of this process, which keeps its pages' storage in the user-data folder. */
export function chromium(): Chromium {
  browser ??= new Chromium({
    profile: join(userDataDir(), 'browser'),
    headless: switches.headless,
    remote: switches.control,
    serve: (route) => (navigation.allows(route) ? pages.serve(route) : route.abort('aborted')),
  });
  return browser;
}

export const closeBrowser = async () => browser?.close();
