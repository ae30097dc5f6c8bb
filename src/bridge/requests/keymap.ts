// The keys by which people act in the window.

import type { KeyActionName } from '../vocabulary/keys.ts';

export interface KeymapRequests {
  KEYMAP_GET: { gets: Keymap };
  /** Changes the named actions, all of them or none. */
  KEYMAP_SET: {
    asks: { readonly bindings: readonly { readonly action: KeyActionName; readonly keys: string }[] };
    gets: Keymap;
  };
}

export interface Keymap {
  /** One for each action, in the order of the table. */
  readonly bindings: readonly KeyBinding[];
}

export interface KeyBinding {
  readonly action: KeyActionName;
  /** Such as "Ctrl+Shift+T"; empty when no key stands for it. */
  readonly keys: string;
  readonly defaultKeys: string;
  readonly scope: 'input' | 'global';
  /** The company decides. */
  readonly isFixed?: true;
}
