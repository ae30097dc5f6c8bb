// An error that has crossed to a page carries, after a mark, the message that it had before it was worded for people;
// pages may translate that one with dictionaries of their own.

import { jsonIn, record, text } from '../loose.ts';

export const IPC_META_SENTINEL = '⟪quorvane-ipc-meta⟫';

export interface SplitMessage {
  /** What people see. */
  readonly visible: string;
  /** The message as it was written; empty when the error hasn't crossed to a page. */
  readonly source: string;
}

export function splitIpcMessage(message: string): SplitMessage {
  const end = message.indexOf(IPC_META_SENTINEL);
  if (end < 0) return { visible: message, source: '' };
  return { visible: message.slice(0, end).trimEnd(), source: sourceIn(message.slice(end + IPC_META_SENTINEL.length)) };
}

const sourceIn = (meta: string): string => text(record(jsonIn(meta)).sourceMessage);
