// How long a step waits for a person: it reminds, calls somebody else, and in the end fails. Silence never approves.

import { t } from '../../../base/texts/translate.ts';
import { nameOf } from '../document/definition.ts';
import type { Step } from './stepContext.ts';

const MINUTE = 60_000;
/** Timers can't count further. */
const LONGEST_TIMER = 2 ** 31 - 1;

export interface LongWait extends Disposable {
  /** Aborts when nobody answered in time. */
  readonly signal: AbortSignal;
}

export function watchWait({ live, node }: Step, question: string): LongWait {
  const { timeoutSec = 0, timeoutPolicy = {} } = node.config ?? {};
  const { remindAfterMin = 0, escalateAfterMin = 0, escalateTo, expireAfterMin = 0 } = timeoutPolicy;
  const expiry = new AbortController();
  const remind = (kind: 'remind' | 'escalate') => () =>
    live.emit('node:human_reminder', { node, kind, escalateTo, question });
  const message = t('「{p0}」等了很久没有人答复，已停下；可以从这一步重新开始', { p0: nameOf(node) });
  const timers = [
    after(remindAfterMin * MINUTE, remind('remind')),
    after(escalateAfterMin * MINUTE, remind('escalate')),
    after(expireAfterMin * MINUTE || timeoutSec * 1000, () => expiry.abort(new Error(message))),
  ];
  return {
    signal: expiry.signal,
    [Symbol.dispose]: () => {
      for (const end of timers) end();
    },
  };
}

/** Calls once, after any number of milliseconds; 0 never does. Gives the end. */
function after(milliseconds: number, action: () => void): () => void {
  let timer: NodeJS.Timeout | undefined;
  const arm = (left: number) => {
    const next = left > LONGEST_TIMER ? () => arm(left - LONGEST_TIMER) : action;
    timer = setTimeout(next, Math.min(left, LONGEST_TIMER)).unref();
  };
  if (milliseconds > 0) arm(milliseconds);
  return () => clearTimeout(timer);
}
