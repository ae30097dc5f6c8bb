// One row for each method that a page can call: its channel and what it sends. The bridge turns the rows into
// functions, pages see their types (`pageMethods.ts`), and other readers of the tables (the interface list for solutions) see the
// same rows. What a row sends and answers follows from the declaration in `requests`; a method whose request isn't
// declared yet is `planned`: it can be called, but pages don't see it.

import type { IPC_CHANNELS } from '../channels/index.ts';
import { plainClone } from '../page/plainClone.ts';
import type { Asks, PushName, RequestName } from '../requests/index.ts';

export type ChannelName = keyof typeof IPC_CHANNELS;

/** Turns the page's arguments into the one payload that is sent. */
// biome-ignore lint/suspicious/noExplicitAny: stands for that of whichever row
export type Payload = (...args: any[]) => any;

export interface RequestRow {
  readonly kind: 'request';
  readonly channel: ChannelName;
  /** A `Payload`. Absent: the request carries nothing. */
  readonly payload?: unknown;
  /** Starts paid model work, so the user is asked first when the balance is short. */
  readonly paid?: true;
}

/** What pages pass to it, and which declaration it follows. */
export interface Declared<Args extends readonly unknown[], Name extends RequestName> {
  readonly channel: Name;
  readonly payload?: (...args: Args) => unknown;
}

export interface EventRow<Name extends ChannelName = ChannelName> {
  readonly kind: 'event';
  readonly channel: Name;
}

/** Sent one way: nobody answers. */
export type MessageRow = Omit<RequestRow, 'kind'> & { readonly kind: 'message' };

/** A function or value that the page's script itself provides under this name. */
export interface LocalRow<Value = unknown> {
  readonly kind: 'local';
  readonly name: string;
  /** Only the type is of use. */
  readonly value?: Value;
}

export type MethodRow = RequestRow | EventRow | MessageRow | LocalRow;
/** A group may hold nested groups. */
export type MethodGroup = { readonly [method: string]: MethodRow | MethodGroup };

type AsksNothing = { [Name in RequestName]: Asks<Name> extends undefined ? Name : never }[RequestName];

export function ask<Name extends AsksNothing>(channel: Name): RequestRow & Declared<[], Name>;
export function ask<Name extends RequestName, Args extends readonly unknown[] = [Asks<Name>]>(
  channel: Name,
  payload: Whole | ((...args: Args) => Asks<Name>),
): RequestRow & Declared<Args, Name>;
export function ask(channel: ChannelName, payload?: unknown): RequestRow {
  return { kind: 'request', channel, ...(payload !== undefined && { payload }) };
}

/** `paid(ask(…))`: the request starts paid model work. */
export const paid = <Row extends RequestRow>(row: Row): Row => ({ ...row, paid: true });

export const hear = <Name extends PushName>(channel: Name): EventRow<Name> => ({ kind: 'event', channel });

/** `tell(ask(…))`: sent one way, nobody answers. */
export const tell = <Row extends RequestRow>(row: Row): Omit<Row, 'kind'> & { readonly kind: 'message' } => ({
  ...row,
  kind: 'message',
});

export const local = <Value = unknown>(name: string): LocalRow<Value> => ({ kind: 'local', name });

// A method whose request isn't declared yet: say `planned.ask(…)`, and drop the word when it is. Once the request is
// declared, the row doesn't compile with it any more.

export interface Planned {
  readonly planned: true;
}
type PlannedName = Exclude<ChannelName, RequestName | PushName>;

export const planned = {
  ask: (channel: PlannedName, payload?: Whole | Payload): RequestRow & Planned => ({
    kind: 'request',
    channel,
    ...(payload && { payload }),
    planned: true,
  }),
  hear: (channel: PlannedName): EventRow & Planned => ({ kind: 'event', channel, planned: true }),
};

// What a row sends. An argument that the page leaves out is absent from the payload, never null.

/** The page's one argument as a whole. */
interface Whole {
  readonly sends: 'whole';
}
const whole = (payload: Payload) => payload as unknown as Whole;

export const unchanged = whole((value) => value);
export const unchangedOrEmpty = whole((value) => value ?? {});
export const copied = whole(plainClone);
export const copiedOrEmpty = whole((value) => plainClone(value ?? {}));
export const emptyRecord: Payload = () => ({});

type Needed<T> = { [Name in keyof T]-?: undefined extends T[Name] ? never : Name }[keyof T];
/** The types of these fields, as arguments: optional fields are optional arguments. */
type ValuesOf<T, Names extends readonly unknown[]> = Names extends readonly [infer First extends keyof T, ...infer More]
  ? [...(undefined extends T[First] ? [T[First]?] : [T[First]]), ...ValuesOf<T, More>]
  : [];

/** `fields('id', 'name')` sends a copy of the first two arguments as { id, name }. */
export const fields =
  <Asked, const Names extends readonly (keyof Asked & string)[]>(
    ...names: Names
  ): ((
    ...args: ValuesOf<Asked, Names>
  ) => Needed<Asked> extends Names[number] ? Asked : { leftOut: Exclude<Needed<Asked>, Names[number]> }) =>
  (...args) =>
    plainClone(Object.fromEntries(names.map((name, index) => [name, args[index]]))) as never;

/** `fieldAndMore('id')` sends the first argument as { id }, joined with the fields of the second, which win. */
export const fieldAndMore =
  <Asked, const Name extends keyof Asked>(name: Name) =>
  (value: Asked[Name], more?: Omit<Asked, Name>): Asked =>
    plainClone({ [name]: value, ...more }) as Asked;

/** Sends only these fields of the argument, and nothing at all without one. */
export const onlyFields =
  (...names: string[]): Payload =>
  (value) =>
    value ? plainClone(Object.fromEntries(names.map((name) => [name, value[name]]))) : undefined;

/** For rows that send a list only when the page gave one: a click handler passes its event instead. */
export const listOrNone = (value: unknown) => (Array.isArray(value) ? value : undefined);
