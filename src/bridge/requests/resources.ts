// What AI employees can use on this computer, by kind, and what of it is missing.

import type { ResourceKind } from '../vocabulary/resources.ts';

export interface ResourceRequests {
  RESOURCE_ENUMERATE_ALL: { gets: Readonly<Record<ResourceKind, readonly ResourceEntry[]>> };
  RESOURCE_ENUMERATE: { asks: { readonly kind: ResourceKind }; gets: readonly ResourceEntry[] };
  /** Null when there is none. */
  RESOURCE_RESOLVE: { asks: { readonly kind: ResourceKind; readonly id: string }; gets: ResourceEntry | null };
  /** Installs it. May take minutes. */
  RESOURCE_ACQUIRE: { asks: { readonly kind: ResourceKind; readonly id: string }; gets: AcquireResult };
}

export interface ResourcePushes {
  /** To the window that wanted it. */
  RESOURCE_ACQUIRE_PROGRESS: AcquireProgress & { readonly kind: ResourceKind; readonly id: string };
}

export type ResourceEntry = {
  readonly kind: ResourceKind;
  /** Unique within the kind. */
  readonly id: string;
  readonly name: string;
  /** It can be used on this computer. */
  readonly available: boolean;
  /** Nobody has switched it off. */
  readonly enabled: boolean;
  /** A file, a folder, an address or a command. */
  readonly location?: string;
  /** A word or a sentence on why it can't be used. */
  readonly reason?: string;
  readonly acquirable?: true;
  readonly detail?: Readonly<Record<string, unknown>>;
};

export type AcquireResult = {
  readonly ok: boolean;
  /** For people. */
  readonly message: string;
};

export interface AcquireProgress {
  readonly phase: 'installing';
  readonly message: string;
}
