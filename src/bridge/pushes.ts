// What the main process tells windows unasked. The declaration in `requests` says what each push carries.

import { broadcastToRenderers, onRendererEvent } from '../base/broadcast.ts';
import type { Off, Window } from '../host/index.ts';
import { IPC_CHANNELS } from './channels/index.ts';
import type { Pushes, PushName } from './requests/index.ts';

/** To all windows, and to whoever listens in the main process. */
export const broadcast = <Name extends PushName>(push: Name, payload: Pushes[Name]): void =>
  broadcastToRenderers(IPC_CHANNELS[push], payload);

export type Broadcast = typeof broadcast;

/** To this window only, if it is there. */
export const send = <Name extends PushName>(
  window: Pick<Window, 'send'> | undefined,
  push: Name,
  payload: Pushes[Name],
): void => window?.send(IPC_CHANNELS[push], payload);

/** Hears in the main process what all windows are told. */
export const onPush = <Name extends PushName>(push: Name, listener: (payload: Pushes[Name]) => void): Off =>
  onRendererEvent((channel, payload) => {
    if (channel === IPC_CHANNELS[push]) listener(payload as Pushes[Name]);
  });
