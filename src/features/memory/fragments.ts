// The fragments of the account: what was found in chats, and what people wrote themselves. What people wrote is never merged
// with others and never gives way to them.

import { randomUUID } from 'node:crypto';
import { isRecord, list, number, record, text } from '../../base/loose.ts';
import type { MemoryFragment } from '../../bridge/requests/memory.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';

export type { MemoryFragment };
export type Fragments = readonly MemoryFragment[];

export type NewFragment = Pick<MemoryFragment, 'type' | 'content' | 'importance' | 'tags' | 'distillLevel'> &
  Partial<Pick<MemoryFragment, 'parts' | 'sourceAgentId' | 'sourceRoleId' | 'sessionId' | 'workspaceId'>>;

export type EvictionPolicy = 'lru' | 'importance' | 'hybrid';

export const createFragment = (fragment: NewFragment, now: number): MemoryFragment => ({
  id: `mem_${randomUUID().slice(0, 12)}`,
  ...fragment,
  referenceCount: 0,
  createdAt: now,
  lastAccessedAt: now,
  distilled: true,
});

export class FragmentFile {
  readonly #file: AccountFile<Fragments>;
  #stored: Fragments | undefined;
  #all: Fragments = [];

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'memory-fragments.json', parseFragments);
  }

  all(): Fragments {
    const stored = this.#file.read();
    // Another account, or a file that can be read again.
    if (stored !== this.#stored) {
      this.#stored = stored;
      this.#all = stored;
    }
    return this.#all;
  }

  /** On disk before it returns; fails when it can't be saved. */
  write(fragments: Fragments): void {
    this.#file.write(fragments);
    this.#stored = fragments;
    this.#all = fragments;
  }

  /** They were handed out. That goes to disk with the next change. */
  noteUse(used: ReadonlySet<MemoryFragment>, now: number): void {
    this.#all = this.all().map((fragment) =>
      used.has(fragment) ? { ...fragment, lastAccessedAt: now, referenceCount: fragment.referenceCount + 1 } : fragment,
    );
  }
}

function parseFragments(stored: unknown): Fragments {
  if (stored !== undefined && !Array.isArray(stored)) throw new Error('not a list of fragments');
  const fragments = list(stored)
    .filter(isRecord)
    .filter(({ id }) => text(id) !== '')
    .map((fragment) => ({
      ...fragment,
      id: text(fragment.id),
      type: text(fragment.type, 'fact'),
      content: text(fragment.content),
      importance: number(fragment.importance),
      referenceCount: number(fragment.referenceCount),
      tags: list(fragment.tags).filter((tag) => typeof tag === 'string'),
      createdAt: number(fragment.createdAt),
      lastAccessedAt: number(fragment.lastAccessedAt),
      distilled: true as const,
      distillLevel: number(fragment.distillLevel),
      ...(Array.isArray(fragment.parts) && {
        parts: fragment.parts
          .map(record)
          .map((part) => ({ content: text(part.content), sessionId: text(part.sessionId) })),
      }),
    }));
  return [...new Map(fragments.map((fragment) => [fragment.id, fragment])).values()];
}

const worth: Readonly<Record<EvictionPolicy, (fragment: MemoryFragment, now: number) => number>> = {
  lru: ({ lastAccessedAt }) => lastAccessedAt,
  importance: ({ importance }) => importance,
  hybrid: ({ importance, lastAccessedAt, referenceCount }, now) =>
    importance * 0.5 + (lastAccessedAt / now) * 0.3 + (referenceCount / 10) * 0.2,
};

/** Those that stay when there may be no more than `most`. */
export function evict(fragments: Fragments, most: number, policy: EvictionPolicy, now: number): Fragments {
  const excess = fragments.length - most;
  if (excess <= 0) return fragments;
  const gone = fragments
    .filter(isFound)
    .sort((one, other) => worth[policy](one, now) - worth[policy](other, now))
    .slice(0, excess);
  return fragments.filter((fragment) => !gone.includes(fragment));
}

/** What people wrote themselves comes first, then the most important, then those of late. */
export function relevantAmong(fragments: Fragments, workspaceId: string | undefined, now: number): Fragments {
  const score = ({ importance, lastAccessedAt }: MemoryFragment) => importance * 0.7 + (lastAccessedAt / now) * 0.3;
  return fragments
    .filter((fragment) => !workspaceId || !fragment.workspaceId || fragment.workspaceId === workspaceId)
    .toSorted((one, other) => Number(isFound(one)) - Number(isFound(other)) || score(other) - score(one));
}

const isFound = ({ distillLevel }: MemoryFragment): boolean => distillLevel > 0;

export interface Merge {
  readonly type: string;
  readonly originalCount: number;
  readonly compressed: MemoryFragment;
}

const MERGED_IMPORTANCE = 0.9;
const MAX_MERGED_LINES = 50;

/** Where so many of one type have come from chats of one workspace, one takes their place. */
export function secondaryDistill(
  fragments: Fragments,
  threshold: number,
  now: number,
): { readonly fragments: Fragments; readonly merges: readonly Merge[] } {
  const groups = Map.groupBy(
    fragments.filter(({ distillLevel }) => distillLevel === 1),
    ({ type, workspaceId = '' }) => JSON.stringify([type, workspaceId]),
  );
  const piles = [...groups.values()].filter((pile) => pile.length >= threshold);
  const merges = piles.map((pile) => {
    const { type = '', workspaceId } = pile[0] ?? {};
    const parts = pile.map(({ content, sessionId = '' }) => ({ content, sessionId }));
    const compressed = createFragment(
      {
        ...{ sourceAgentId: 'system', sourceRoleId: 'system', sessionId: 'distill' },
        ...(workspaceId && { workspaceId }),
        ...{ type, content: compressContent(parts), parts, importance: MERGED_IMPORTANCE },
        ...{ tags: ['compressed', type], distillLevel: 2 },
      },
      now,
    );
    return { type, originalCount: pile.length, compressed };
  });
  const merged = new Set(piles.flat());
  const others = fragments.filter((fragment) => !merged.has(fragment));
  return { fragments: [...others, ...merges.map(({ compressed }) => compressed)], merges };
}

/** As if that chat had never been looked through. */
export function withoutChat(fragments: Fragments, sessionId: string): Fragments {
  const isFromChat = (one: Pick<MemoryFragment, 'sessionId'>) => one.sessionId === sessionId;
  return fragments.flatMap((fragment) => {
    if (isFromChat(fragment)) return [];
    if (!fragment.parts?.some(isFromChat)) return [fragment];
    const parts = fragment.parts.filter((part) => !isFromChat(part));
    return parts.length > 0 ? [{ ...fragment, parts, content: compressContent(parts) }] : [];
  });
}

/** Without the summaries of the chats that this one came from: they quote what people say, so it would still stand there. */
export function withoutSummaries(
  fragments: Fragments,
  { distillLevel, sessionId, parts = [] }: MemoryFragment,
): Fragments {
  const chats = distillLevel === 1 ? [sessionId] : parts.map((part) => part.sessionId);
  const isSummary = (one: MemoryFragment) => one.type === 'conversation_summary' && one.distillLevel > 0;
  return fragments.flatMap((fragment) =>
    isSummary(fragment)
      ? chats.reduce<Fragments>((left, chat) => (chat ? withoutChat(left, chat) : left), [fragment])
      : [fragment],
  );
}

/** Each line once. */
const compressContent = (pile: readonly Pick<MemoryFragment, 'content'>[]): string =>
  [...new Set(pile.flatMap(({ content }, at) => [...(at > 0 ? ['---'] : []), ...content.split('\n')]))]
    .slice(0, MAX_MERGED_LINES)
    .join('\n');
