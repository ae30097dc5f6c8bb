// Builds what a page gets from the tables of methods: one function a row.

import type { Link } from '../../host/index.ts';
import { IPC_CHANNELS } from '../channels/index.ts';
import type { MethodGroup, MethodRow, Payload } from '../methods/row.ts';
import type { Invoke } from './invoke.ts';
import type { Subscribe } from './listen.ts';

export interface Roads {
  readonly invoke: Invoke;
  readonly send: Link['send'];
  /** Goes before each request that starts paid model work. */
  readonly spendGate: () => Promise<void>;
  readonly listen: (channel: string) => Subscribe;
  /** What the script itself provides, by the name that the rows call it. */
  readonly locals: Readonly<Record<string, unknown>>;
}

export function bridgeMethodsOf(group: MethodGroup, roads: Roads): Record<string, unknown> {
  const methods = Object.entries(group).map(([name, entry]) => [
    name,
    isRow(entry) ? methodOf(entry, roads) : bridgeMethodsOf(entry, roads),
  ]);
  return Object.fromEntries(methods);
}

const isRow = (entry: MethodRow | MethodGroup): entry is MethodRow => typeof entry.kind === 'string';

function methodOf(row: MethodRow, { invoke, send, spendGate, listen, locals }: Roads): unknown {
  if (row.kind === 'local') return locals[row.name];
  const channel = IPC_CHANNELS[row.channel];
  if (row.kind === 'event') return listen(channel);

  const payload = row.payload as Payload | undefined;
  const sent = (args: unknown[]) => (payload ? [payload(...args)] : []);
  if (row.kind === 'message') return (...args: unknown[]) => send(channel, ...sent(args));
  if (!row.paid) return async (...args: unknown[]) => invoke(channel, ...sent(args));
  return async (...args: unknown[]) => {
    const once = sent(args);
    await spendGate();
    return invoke(channel, ...once);
  };
}
