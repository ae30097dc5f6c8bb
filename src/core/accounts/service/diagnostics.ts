// The account client's notes for engineers, and its calls to whoever listens. Notes go to the process console and never
// carry a token, a key or a body.

import { messageOf } from '../../../base/errors/messageOf.ts';

export function diagnose(message: string, reason?: unknown): void {
  console.warn(`[auth-service] ${message}`, ...(reason === undefined ? [] : [messageOf(reason)]));
}

/** A listener that fails, now or later, changes nothing for the client. */
export function notify<T>(name: string, listener: ((value: T) => unknown) | undefined, value: T): void {
  new Promise((resolve) => resolve(listener?.(value))).catch((error) => {
    diagnose(`${name} 回调抛错（忽略）:`, error);
  });
}
