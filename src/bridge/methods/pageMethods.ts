// The types of the methods that pages call, as they follow from the rows and the declarations.

import type { Gets, Pushes, PushName, RequestName } from '../requests/index.ts';
import type { Declared, EventRow, LocalRow, Planned } from './row.ts';

type Method<Entry> = Entry extends Planned
  ? never
  : Entry extends EventRow<infer Name extends PushName>
    ? (callback: (payload: Pushes[Name]) => void) => () => void
    : Entry extends { readonly kind: 'request' | 'message' } & Declared<infer Args, infer Name extends RequestName>
      ? (...args: Args) => Entry['kind'] extends 'request' ? Promise<Gets<Name>> : void
      : Entry extends LocalRow<infer Value>
        ? Value
        : [keyof Methods<Entry>] extends [never]
          ? never
          : Methods<Entry>;

/** Planned methods are left out, and so are groups that have no others. */
export type Methods<Group> = {
  readonly [Name in keyof Group as [Method<Group[Name]>] extends [never] ? never : Name]: Method<Group[Name]>;
};
