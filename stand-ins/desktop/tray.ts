import { EventEmitter } from 'node:events';
import type { Tray as ElectronTray } from 'electron';
import { event } from './browser-window';
import type { Menu } from './menu';
import type { NativeImage } from './native-image';

type Known = Pick<ElectronTray, 'destroy' | 'isDestroyed' | 'setToolTip'>;

export class Tray extends EventEmitter implements Known {
  static current: Tray | null = null;
  image: NativeImage;
  toolTip = '';
  #menu: Menu | null = null;
  #popped: Menu | null = null;

  constructor(image: NativeImage) {
    super();
    this.image = image;
    Tray.current = this;
  }

  setImage(image: NativeImage): void {
    this.image = image;
  }

  setToolTip(toolTip: string): void {
    this.toolTip = toolTip;
  }

  setContextMenu(menu: Menu | null): void {
    this.#menu = menu;
  }

  popUpContextMenu(menu?: Menu): void {
    this.#popped = menu ?? this.#menu;
  }

  /** Opens the menu as a right click does. */
  open(): Menu | null {
    this.#popped = this.#menu;
    if (!this.#menu) this.emit('right-click', event());
    return this.#popped;
  }

  destroy(): void {
    Tray.current = null;
  }

  isDestroyed(): boolean {
    return Tray.current !== this;
  }
}
