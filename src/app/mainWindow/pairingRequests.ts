// Shows a new window the chats that ask to be joined with the application. They are pushed a few times, since the page may
// begin to listen late.

import { send } from '../../bridge/pushes.ts';
import type { Window } from '../../host/index.ts';

const AGAIN_AFTER_MS = [450, 1200, 2800];

export function schedulePairingPendingSnapshots(
  window: Pick<Window, 'send' | 'on'>,
  pending: () => readonly unknown[],
): void {
  const push = () => send(window, 'PAIRING_PENDING_CHANGED', pending());
  push();
  const repeats = AGAIN_AFTER_MS.map((delay) => setTimeout(push, delay));
  window.on('closed', () => repeats.forEach(clearTimeout));
}
