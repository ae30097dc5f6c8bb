// Streams a text that an employee is writing to whoever watches: at once, then as often as windows can show it. Between two
// changes the newest text counts.

import { type TextDelta, textDelta, UTTERANCE_DELTA_INTERVAL_MS } from '../../../base/textDelta.ts';

export interface DeltaThrottle {
  /** Takes the whole text so far. Only with `force` it doesn't wait its turn. */
  emit(text: string, force?: boolean): void;
  /** What still waits is never sent. */
  cancel(): void;
}

export function createDeltaThrottle(send: (delta: TextDelta) => void): DeltaThrottle {
  let sent = '';
  let waiting: string | undefined;
  let pause: NodeJS.Timeout | undefined;

  const cancel = () => {
    clearTimeout(pause);
    pause = undefined;
    waiting = undefined;
  };
  const emit = (text: string, force = false) => {
    if (pause && !force) {
      waiting = text;
      return;
    }
    cancel();
    pause = setTimeout(() => {
      pause = undefined;
      if (waiting !== undefined) emit(waiting);
    }, UTTERANCE_DELTA_INTERVAL_MS);
    if (text === sent) return;
    const delta = textDelta(sent, text);
    sent = text;
    send(delta);
  };
  return { emit, cancel };
}
