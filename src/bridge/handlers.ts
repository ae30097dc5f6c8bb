// The one place where features install the answers to the pages' requests: one handler a channel. A handler that keeps
// the main process busy before it first waits is reported, since every window stands still meanwhile.

import { CodedError } from '../base/codedError.ts';
import { t } from '../base/texts/translate.ts';
import type { Off, Window } from '../host/index.ts';
import { IPC_CHANNELS } from './channels/index.ts';
import type { Gets, RequestName, Sent } from './requests/index.ts';

const IPC_SLOW_MS = 200;
const SLOW_REPORT_EVERY_MS = 60_000;

/**
 * What the page sent, then its window. The fields of what was sent are unchecked: read them with the helpers of `loose.ts`,
 * with `oneOf` or after `validatePayload`. Where a page sends nothing, an empty record comes.
 */
export type Answer<Name extends RequestName> = (payload: Sent<Name>, from: Window) => Gets<Name> | Promise<Gets<Name>>;

/** Where features install their answers: `handle('CONVERSATION_RENAME', ({ conversationId, title }) => …)`. */
export interface Registrar {
  handle<Name extends RequestName>(request: Name, answer: Answer<Name>): Off;
}

/** As the host calls it. */
export type Handler = (from: Window, payload: unknown) => unknown;

/** The host's end, which knows only the names of channels. */
export interface ChannelHost {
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
  /** Installs the answer of an optional module; where that is switched off, each call fails with "MODULE_DISABLED". */
  handleGated<Name extends RequestName>(request: Name, moduleName: string, answer: Answer<Name>): Off;
  /** By channel. */
  readonly handlers: ReadonlyMap<string, Handler>;
}

export function installIpcHandlerRegistry(host: ChannelHost, options: RegistryOptions = {}): HandlerRegistry {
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

  function handle<Name extends RequestName>(request: Name, answer: Answer<Name>): Off {
    const channel = IPC_CHANNELS[request];
    const handler: Handler = (from, payload) => answer((payload ?? {}) as Sent<Name>, from);
    handlers.set(channel, handler);
    const off = host.handle(channel, onSlow ? timed(channel, handler) : handler);
    return () => {
      off();
      if (handlers.get(channel) === handler) handlers.delete(channel);
    };
  }

  const handleGated: HandlerRegistry['handleGated'] = (request, moduleName, answer) =>
    handle(request, isModuleEnabled(moduleName) ? answer : () => failDisabled(moduleName));

  return { handle, handleGated, handlers };
}

function failDisabled(moduleName: string): never {
  const message = t('模块 "{moduleName}" 在当前发行版中未启用', { moduleName });
  throw new CodedError('MODULE_DISABLED', message, { detail: { module: moduleName } });
}
