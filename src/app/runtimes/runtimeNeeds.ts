// What the runtimes are built from: all that stands when the start-up chain comes to them.

import type { HandlerRegistry } from '../../bridge/handlers.ts';
import type { AuthState } from '../../core/accounts/accountContext.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { AccountServices } from '../../core/accounts/logout.ts';
import type { ServiceAuth } from '../../core/accounts/service/serviceAuth.ts';
import type { Desktop } from '../desktop.ts';
import type { MainWindow } from '../mainWindow/mainWindow.ts';
import type { Settings } from '../steps/openSettings.ts';

export interface RuntimeNeeds {
  readonly desktop: Desktop;
  readonly mainWindow: Pick<MainWindow, 'current' | 'navigate'>;
  readonly scope: AccountScope;
  readonly settings: Settings;
  readonly account: {
    readonly serviceAuth: ServiceAuth;
    readonly services: AccountServices;
    readonly authState: AuthState;
  };
  /** Where each of them registers its commands. */
  readonly handlers: Pick<HandlerRegistry, 'handle' | 'handleGated'>;
}
