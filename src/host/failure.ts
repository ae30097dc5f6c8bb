// Failures of the host carry a code for callers and a sentence for people. Those sentences come from above; the ones
// here stand in where nobody gave any.

import type { HostFailure, HostOptions } from './index.ts';

const sentences: Record<HostFailure, string> = {
  ALREADY_RUNNING: 'The application is already running',
  BROWSER_NOT_STARTED: 'The browser that shows the windows could not be started',
  CHANNEL_NOT_HANDLED: 'Nothing answers this request',
  DIALOG_UNAVAILABLE: 'The system can show no dialog',
  PAGE_NOT_LOADED: 'The page could not be loaded',
  PAGE_NOT_STARTED: 'The system lets no page run',
  SECRETS_UNAVAILABLE: 'The system offers no protected storage',
  TRAY_UNAVAILABLE: 'There is no system tray here',
  WINDOW_CLOSED: 'The window was closed',
};

export type Fail = (failure: HostFailure, subject: string) => Error;

export const failWith =
  (explain: HostOptions['explain'] = (failure, subject) => `${sentences[failure]}: ${subject}`): Fail =>
  (failure, subject) =>
    Object.assign(new Error(explain(failure, subject)), { code: failure, detail: { subject } });
