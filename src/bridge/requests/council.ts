// The expert council: several models answer one question, judge each other's answers without knowing whose they are, and a
// chairman writes the final one.

import type { ModelOfProvider } from './models.ts';

export interface CouncilRequests {
  /** One at a time. What comes of it is pushed while it happens. */
  ZEDEVED_RUN: {
    asks: {
      readonly question: string;
      readonly attachments?: readonly { readonly path: string; readonly name?: string }[];
      /** Whose tools members may use. */
      readonly connectorIds?: readonly string[];
      /** The conversation whose declined connectors stay out. */
      readonly declineScopeId?: string;
      /** The members. Without them, the machines of the cluster take part. */
      readonly models?: readonly ModelOfProvider[];
    };
    gets: Council;
  };
  /** The one that runs, or ran last; null when there was none since the start. */
  ZEDEVED_GET: { gets: Council | null };
  /** Stops the one that runs; its answers stay. */
  ZEDEVED_CANCEL: { gets: { readonly ok: boolean } };
}

export interface CouncilPushes {
  ZEDEVED_PROGRESS: Council;
}

/** Records of it never change; a change is a new record. */
export interface Council {
  readonly question: string;
  readonly stage: CouncilStage | 'done' | 'failed' | 'cancelled';
  readonly stage1: readonly CouncilAnswer[];
  /** Ids of members, the best answer first; empty until they are ranked. */
  readonly ranking: readonly string[];
  /** Empty until it is there. */
  readonly finalAnswer: string;
  /** Sentences for people, such as that only a part of a file was read. */
  readonly notes: readonly string[];
  /** Why it failed, for people. */
  readonly error?: string;
}

/** Answering, ranking, writing the final answer. */
export type CouncilStage = 'stage1' | 'stage2' | 'chairman';

export interface CouncilMember {
  readonly id: string;
  readonly displayName: string;
  readonly tags: readonly string[];
}

export type CouncilAnswer = { readonly member: CouncilMember } & (
  | { readonly status: 'running' }
  | { readonly status: 'ok'; readonly response: string }
  /** `error`: why, for people. */
  | { readonly status: 'failed'; readonly error: string }
);
