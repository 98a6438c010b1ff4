import type { Display, Screen as ElectronScreen, Point, Rectangle } from 'electron';
import type { ScreenInfo } from './chromium';

type Known = Pick<
  ElectronScreen,
  | 'getAllDisplays'
  | 'getPrimaryDisplay'
  | 'getDisplayMatching'
  | 'getDisplayNearestPoint'
  | 'getCursorScreenPoint'
>;

const overlap = (a: Rectangle, b: Rectangle) =>
  Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)) *
  Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y));

const distance = ({ bounds }: Display, { x, y }: Point) =>
  Math.hypot(
    Math.max(bounds.x - x, 0, x - (bounds.x + bounds.width)),
    Math.max(bounds.y - y, 0, y - (bounds.y + bounds.height)),
  );

let displays: Display[] = [];

export function setScreens(screens: readonly ScreenInfo[]): void {
  displays = [...screens]
    .sort((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
    .map((info, id) => {
      const bounds = { x: info.left, y: info.top, width: info.width, height: info.height };
      const workArea = {
        x: info.availLeft,
        y: info.availTop,
        width: info.availWidth,
        height: info.availHeight,
      };
      return { id, bounds, workArea, scaleFactor: info.devicePixelRatio } as Display;
    });
}

/** Windows can open once the screens are known. */
export const isReady = () => displays.length > 0;

const primary = () => {
  const [first] = displays;
  if (!first) throw new Error("The 'screen' module can't be used before the app 'ready' event");
  return first;
};

const nearest = (point: Point) =>
  displays.reduce((best, next) => (distance(next, point) < distance(best, point) ? next : best), primary());

export const screen: Known = {
  getAllDisplays: () => [...displays],
  getPrimaryDisplay: primary,
  getDisplayNearestPoint: nearest,
  getDisplayMatching: (rect) => {
    const best = displays.reduce(
      (a, b) => (overlap(b.bounds, rect) > overlap(a.bounds, rect) ? b : a),
      primary(),
    );
    return overlap(best.bounds, rect) > 0 ? best : nearest(rect);
  },
  // The pointer's place on the screen is not known to a browser that it is not over.
  getCursorScreenPoint: () => ({ x: primary().workArea.x, y: primary().workArea.y }),
};
