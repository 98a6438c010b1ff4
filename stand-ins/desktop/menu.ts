import type { MenuItemConstructorOptions } from 'electron';

/** A menu kept as data: there is no bar to draw it in, but a test reads and clicks it. */
export class Menu {
  static #application: Menu | null = null;
  static buildFromTemplate = (template: MenuItemConstructorOptions[]): Menu => new Menu(template);
  static setApplicationMenu = (menu: Menu | null): void => {
    Menu.#application = menu;
  };
  static getApplicationMenu = (): Menu | null => Menu.#application;

  readonly items: readonly MenuItemConstructorOptions[];

  constructor(template: MenuItemConstructorOptions[] = []) {
    this.items = template;
  }
}

export interface MenuEntry {
  label: string;
  role?: string;
  enabled: boolean;
  separator: boolean;
  items: MenuEntry[];
}

const itemsOf = ({ submenu }: MenuItemConstructorOptions): readonly MenuItemConstructorOptions[] =>
  Array.isArray(submenu) ? submenu : ((submenu as unknown as Menu | undefined)?.items ?? []);

export const describe = (items: readonly MenuItemConstructorOptions[]): MenuEntry[] =>
  items
    .filter((item) => item.visible !== false)
    .map((item) => ({
      label: item.label ?? '',
      role: item.role,
      enabled: item.enabled !== false,
      separator: item.type === 'separator',
      items: describe(itemsOf(item)),
    }));

/** Clicks the item under these labels, as the user would. */
export function click(items: readonly MenuItemConstructorOptions[], path: readonly string[]): void {
  const [label, ...rest] = path;
  const item = items.find((one) => one.label === label && one.visible !== false);
  if (!item) throw new Error(`No menu item "${label}" among: ${items.map((one) => one.label).join(', ')}`);
  if (rest.length > 0) {
    click(itemsOf(item), rest);
    return;
  }
  if (item.enabled === false) throw new Error(`The menu item "${label}" is disabled`);
  item.click?.(item as never, undefined, {} as never);
}
