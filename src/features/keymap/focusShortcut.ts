// A key that works in every window of the application, whichever page has the focus, and is left to other programs while none
// has it.

import type { Off } from '../../host/index.ts';

export interface FocusScopedShortcut {
  /** Such as "CommandOrControl+Shift+B". */
  readonly accelerator: string;
  readonly shortcuts: {
    isRegistered(accelerator: string): boolean;
    register(accelerator: string, pressed: () => void): unknown;
    unregister(accelerator: string): void;
  };
  readonly app: { on(event: 'focused' | 'blurred', listener: () => void): Off };
  readonly isAppFocused: () => boolean;
  readonly onTrigger: () => void;
  readonly onError?: (error: unknown) => void;
}

/** Gives the function that ends it. */
export function installFocusScopedShortcut(options: FocusScopedShortcut): Off {
  const { accelerator, shortcuts, app, isAppFocused, onTrigger, onError = () => {} } = options;
  let isArmed = false;
  const attempt = (work: () => void) => {
    try {
      work();
    } catch (error) {
      onError(error);
    }
  };
  const arm = () => {
    if (isArmed) return;
    attempt(() => {
      if (!shortcuts.isRegistered(accelerator)) shortcuts.register(accelerator, onTrigger);
      isArmed = true;
    });
  };
  const disarm = () => {
    if (!isArmed) return;
    isArmed = false;
    attempt(() => shortcuts.unregister(accelerator));
  };
  const endings = [app.on('focused', arm), app.on('blurred', disarm)];
  if (isAppFocused()) arm();
  return () => {
    for (const end of endings) end();
    disarm();
  };
}
