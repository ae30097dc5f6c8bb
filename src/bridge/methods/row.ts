// One row for each method that a page can call: its channel and what it sends. The bridge turns the rows into
// functions, and other readers of the tables (the interface list for solutions) see the same rows.

import type { IPC_CHANNELS } from '../channels/index.ts';
import { plainClone } from '../page/plainClone.ts';

export type ChannelName = keyof typeof IPC_CHANNELS;

/** Turns the page's arguments into the one payload that is sent. */
// biome-ignore lint/suspicious/noExplicitAny: rows name their own arguments, the page is untyped
export type Payload = (...args: any[]) => unknown;

export interface RequestRow {
  readonly kind: 'request';
  readonly channel: ChannelName;
  /** Absent: the request carries nothing. */
  readonly payload?: Payload;
  /** Starts paid model work, so the user is asked first when the balance is short. */
  readonly paid?: true;
}

export interface EventRow {
  readonly kind: 'event';
  readonly channel: ChannelName;
}

export type MethodRow = RequestRow | EventRow;
/** A group may hold nested groups. */
export type MethodGroup = { readonly [method: string]: MethodRow | MethodGroup };

export const ask = (channel: ChannelName, payload?: Payload): RequestRow => ({
  kind: 'request',
  channel,
  ...(payload && { payload }),
});
export const askPaid = (channel: ChannelName, payload?: Payload): RequestRow => ({
  ...ask(channel, payload),
  paid: true,
});
export const hear = (channel: ChannelName): EventRow => ({ kind: 'event', channel });

export const unchanged: Payload = (value) => value;
export const copied: Payload = (value) => plainClone(value);
export const copiedOrEmpty: Payload = (value) => plainClone(value ?? {});
/** `fields('itemId')` sends the first argument as { itemId }. */
export const fields =
  (...names: string[]): Payload =>
  (...args) =>
    Object.fromEntries(names.map((name, index) => [name, args[index]]));
/** `copiedAs('source')` sends a copy of the argument as { source }. */
export const copiedAs =
  (name: string): Payload =>
  (value) => ({ [name]: plainClone(value) });
