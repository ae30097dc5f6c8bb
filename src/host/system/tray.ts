// The application's icon in the system's tray or menu bar. A browser can't put one there, so opening it fails, and the
// application runs on without.

import type { Fail } from '../failure.ts';

export interface TrayLook {
  /** Image file; it is shown 16 pixels wide and high. */
  readonly icon: string;
  readonly tip: string;
  clicked(): void;
}

/** Without `chosen` and `items` it only says something. */
export type TrayItem =
  | 'separator'
  | { readonly label: string; readonly items?: readonly TrayItem[]; readonly chosen?: () => void };

export interface Tray {
  setMenu(items: readonly TrayItem[]): void;
}

export const openTray =
  (fail: Fail) =>
  async (_look: TrayLook): Promise<Tray> => {
    throw fail('TRAY_UNAVAILABLE', process.platform);
  };
