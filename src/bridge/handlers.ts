// The one place where features install the answers to the pages' requests: one handler a channel. A handler that keeps
// the main process busy before it first waits is reported, since every window stands still meanwhile.

import { CodedError } from '../base/codedError.ts';
import { t } from '../base/texts/translate.ts';
import type { Off, Window } from '../host/index.ts';

const IPC_SLOW_MS = 200;
const SLOW_REPORT_EVERY_MS = 60_000;

/** What a page sent is unchecked: read it with the helpers of `loose.ts` or after `validatePayload`. */
export type Handler = (from: Window, payload: unknown) => unknown;

export interface Registrar {
  handle(channel: string, handler: Handler): Off;
}

export interface SlowHandler {
  /** Until the answer, rounded. */
  readonly ms: number;
  /** Until the handler first waited, rounded. */
  readonly syncMs: number;
}

export interface RegistryOptions {
  readonly onSlow?: (channel: string, report: SlowHandler) => void;
  /** A clock that never goes back, in milliseconds. */
  readonly now?: () => number;
  /** Whether the distribution has this optional module; by default it has them all. */
  readonly isModuleEnabled?: (name: string) => boolean;
}

export interface HandlerRegistry extends Registrar {
  /** Installs the handler of an optional module; where that is switched off, each call fails with "MODULE_DISABLED". */
  handleGated(channel: string, moduleName: string, handler: Handler): Off;
  /** The handlers as they were registered, by channel. */
  readonly handlers: ReadonlyMap<string, Handler>;
}

export function installIpcHandlerRegistry(registrar: Registrar, options: RegistryOptions = {}): HandlerRegistry {
  const { onSlow, now = () => performance.now(), isModuleEnabled = () => true } = options;
  const handlers = new Map<string, Handler>();
  const reportedAt = new Map<string, number>();

  function report(channel: string, startedAt: number, returnedAt: number | undefined): void {
    const endedAt = now();
    const syncMs = (returnedAt ?? endedAt) - startedAt;
    const lastReport = reportedAt.get(channel) ?? Number.NEGATIVE_INFINITY;
    if (syncMs <= IPC_SLOW_MS || endedAt - lastReport < SLOW_REPORT_EVERY_MS) return;
    reportedAt.set(channel, endedAt);
    try {
      onSlow?.(channel, { ms: Math.round(endedAt - startedAt), syncMs: Math.round(syncMs) });
    } catch {} // a failing report must not spoil the answer
  }

  const timed =
    (channel: string, handler: Handler): Handler =>
    async (from, payload) => {
      const startedAt = now();
      let returnedAt: number | undefined;
      try {
        const answer = handler(from, payload);
        returnedAt = now();
        return await answer;
      } finally {
        report(channel, startedAt, returnedAt);
      }
    };

  function handle(channel: string, handler: Handler): Off {
    handlers.set(channel, handler);
    const off = registrar.handle(channel, onSlow ? timed(channel, handler) : handler);
    return () => {
      off();
      if (handlers.get(channel) === handler) handlers.delete(channel);
    };
  }

  const handleGated = (channel: string, moduleName: string, handler: Handler) =>
    handle(channel, isModuleEnabled(moduleName) ? handler : () => failDisabled(moduleName));

  return { handle, handleGated, handlers };
}

function failDisabled(moduleName: string): never {
  const message = t('模块 "{moduleName}" 在当前发行版中未启用', { moduleName });
  throw new CodedError('MODULE_DISABLED', message, { detail: { module: moduleName } });
}
