// Shows every entry of the application log in the main window while one of its pages asks for that.

import type { LogEntry } from '../base/log/logger.ts';
import { IPC_CHANNELS } from '../bridge/channels/index.ts';
import type { Window } from '../host/index.ts';

export interface LogPushNeeds {
  readonly mainWindow: () => Window | undefined;
  readonly hasSubscribers: () => boolean;
}

export function createLogPush({ mainWindow, hasSubscribers }: LogPushNeeds): (entry: LogEntry) => void {
  let isPushing = false;
  return (entry) => {
    // What sending itself logs would go round in circles.
    if (isPushing || !hasSubscribers()) return;
    isPushing = true;
    mainWindow()?.send(IPC_CHANNELS.LOGS_PUSH, entry);
    isPushing = false;
  };
}
