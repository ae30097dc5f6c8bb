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

/** Sent one way: nobody answers. */
export interface MessageRow {
  readonly kind: 'message';
  readonly channel: ChannelName;
  readonly payload?: Payload;
}

/** A function or value that the page's script itself provides under this name. */
export interface LocalRow {
  readonly kind: 'local';
  readonly name: string;
}

export type MethodRow = RequestRow | EventRow | MessageRow | LocalRow;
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
export const tell = (channel: ChannelName, payload?: Payload): MessageRow => ({
  kind: 'message',
  channel,
  ...(payload && { payload }),
});
export const local = (name: string): LocalRow => ({ kind: 'local', name });

// What a row sends. An argument that the page leaves out is absent from the payload, never null.

export const unchanged: Payload = (value) => value;
export const unchangedOrEmpty: Payload = (value) => value ?? {};
export const copied: Payload = (value) => plainClone(value);
export const copiedOrEmpty: Payload = (value) => plainClone(value ?? {});
export const emptyRecord: Payload = () => ({});

/** `fields('id', 'name')` sends a copy of the first two arguments as { id, name }. */
export const fields =
  (...names: string[]): Payload =>
  (...args) =>
    plainClone(Object.fromEntries(names.map((name, index) => [name, args[index]])));

/** `fieldAndMore('id')` sends the first argument as { id }, joined with the fields of the second, which win. */
export const fieldAndMore =
  (name: string): Payload =>
  (value, more) =>
    plainClone({ [name]: value, ...more });

/** Sends only these fields of the argument, and nothing at all without one. */
export const onlyFields =
  (...names: string[]): Payload =>
  (value) =>
    value ? plainClone(Object.fromEntries(names.map((name) => [name, value[name]]))) : undefined;

/** For rows that send a list only when the page gave one: a click handler passes its event instead. */
export const listOrNone = (value: unknown) => (Array.isArray(value) ? value : undefined);
