// Keeps what is worth remembering of chats: rules find some of it at once, a model finds more in the background. A chat is
// looked through in its first round and in every tenth, never in between, or each message would cost a question to a model.
// What was said before somebody last corrected or deleted a fragment isn't looked at again: it would come back.

import { EventEmitter } from 'node:events';
import { messageOf } from '../../base/errors/messageOf.ts';
import { redactSecrets } from '../../base/log/redaction.ts';
import { number, record } from '../../base/loose.ts';
import type { MemoryStats } from '../../bridge/requests/memory.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { distillPrompt, readEngineReply } from './engineReply.ts';
import {
  createFragment,
  type EvictionPolicy,
  evict,
  FragmentFile,
  type Fragments,
  type MemoryFragment,
  type Merge,
  relevantAmong,
  secondaryDistill,
  withoutChat,
  withoutSummaries,
} from './fragments.ts';
import { type ChatMessage, distillByRules, type Found } from './rules.ts';

export interface DistillRequest {
  readonly messages: readonly ChatMessage[];
  readonly sessionId?: string;
  readonly agentId?: string;
  readonly roleId?: string;
  readonly workspaceId?: string;
  /** In whatever round. */
  readonly force?: boolean;
}

export interface DistillResult {
  readonly fragments: Fragments;
  readonly summary: string;
  /** Of the fragments, those that aren't the summary. */
  readonly knowledgeCount: number;
}

interface DistillerEvents {
  'distill:completed': [DistillResult];
  'distill:engine_completed': [{ readonly count: number }];
  'distill:engine_error': [{ readonly message: string }];
  'distill:secondary': [Merge];
  'fragment:saved': [MemoryFragment];
  /** Somebody deleted or corrected it: nobody may be told what it said any more. */
  'fragment:withdrawn': [MemoryFragment];
  'memory:evicted': [{ readonly count: number }];
  'persist:error': [{ readonly message: string }];
}

export interface DistillerNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  /** Its answer to a prompt. Nothing while there is no model. */
  readonly model: () => ((prompt: string) => Promise<string>) | undefined;
  readonly now?: () => number;
}

export interface DistillerSettings {
  readonly autoDistillAfterRounds?: number;
  readonly maxFragments?: number;
  readonly evictionPolicy?: EvictionPolicy;
  readonly secondaryDistillThreshold?: number;
}

const ROUNDS = 10;
const MAX_FRAGMENTS = 500;
const MERGE_FROM = 20;
const MANUAL_IMPORTANCE = 0.7;
const MOST_RELEVANT = 20;
const NOTHING: DistillResult = { fragments: [], summary: '', knowledgeCount: 0 };

export class MemoryDistiller extends EventEmitter<DistillerEvents> {
  readonly #needs: DistillerNeeds;
  readonly #settings: DistillerSettings;
  readonly #file: FragmentFile;
  readonly #now: () => number;
  /** When somebody last corrected or deleted something. */
  readonly #corrected: AccountFile<{ readonly at: number }>;
  /** By conversation, since the start. */
  readonly #rounds = new Map<string, number>();
  /** What models are asked, by conversation. An answer to anything else comes too late. */
  readonly #asked = new Map<string, DistillRequest>();

  constructor(needs: DistillerNeeds, settings: DistillerSettings = {}) {
    super();
    this.#needs = needs;
    this.#settings = settings;
    this.#file = new FragmentFile(needs.scope);
    this.#corrected = new AccountFile(needs.scope, 'memory-corrected.json', (stored) => ({
      at: number(record(stored).at),
    }));
    this.#now = needs.now ?? Date.now;
  }

  /** Returns at once; what a model finds comes later. */
  distill({ messages: said, ...request }: DistillRequest): DistillResult {
    const key = request.sessionId || request.agentId || 'default';
    const round = (this.#rounds.get(key) ?? 0) + 1;
    this.#rounds.set(key, round);
    const every = Math.max(1, this.#settings.autoDistillAfterRounds || ROUNDS);
    if (!request.force && round !== 1 && round % every !== 0) return NOTHING;
    // What is remembered goes into other chats, too.
    const since = this.#corrected.read().at;
    const messages = said
      .filter(({ at = this.#now() }) => at > since)
      .map(({ role, content }) => ({ role, content: redactSecrets(content) }));
    if (messages.length === 0) return NOTHING;
    void this.#distillWithEngine(key, { ...request, messages });
    return this.#distillWithRules({ ...request, messages });
  }

  /** Nothing of what was said until now is looked at any more. */
  startAnew(): void {
    this.#asked.clear();
    this.#corrected.write({ at: this.#now() });
  }

  /** A chat is gone, or something of it: what is left is looked through after its next turn. */
  forgetChat(conversationId: string): void {
    this.#asked.delete(conversationId);
    this.#rounds.delete(conversationId);
    const all = this.#file.all();
    const others = withoutChat(all, conversationId);
    if (others.length < all.length || others.some((fragment, at) => fragment !== all[at])) this.#file.write(others);
  }

  getAllFragments(): Fragments {
    return this.#file.all();
  }

  /** For a chat, which needs nothing that comes from itself. */
  getRelevantMemories(
    _roleId: string | undefined,
    workspaceId?: string,
    limit = MOST_RELEVANT,
    { exceptSession = '' } = {},
  ): Fragments {
    const now = this.#now();
    const others = this.#file.all().filter(({ sessionId }) => !exceptSession || sessionId !== exceptSession);
    const relevant = relevantAmong(others, workspaceId, now).slice(0, limit);
    if (relevant.length > 0) this.#file.noteUse(new Set(relevant), now);
    return relevant;
  }

  /** With the id of a fragment it takes that one's place. Fails when it can't be saved. */
  saveFragment({
    id,
    content,
    ...given
  }: Pick<MemoryFragment, 'content'> &
    Partial<Pick<MemoryFragment, 'id' | 'type' | 'tags' | 'workspaceId' | 'sourceRoleId'>>): MemoryFragment {
    const all = this.#file.all();
    const known = all.find((fragment) => fragment.id === id);
    const { type = known?.type ?? 'fact', tags = ['manual'], sourceRoleId = 'user' } = given;
    const workspaceId = given.workspaceId ?? known?.workspaceId;
    const fresh = createFragment(
      {
        ...{ sourceAgentId: 'user', sourceRoleId, sessionId: 'manual' },
        ...(workspaceId && { workspaceId }),
        ...{ type, content, importance: MANUAL_IMPORTANCE, tags, distillLevel: 0 },
      },
      this.#now(),
    );
    const saved = known ? { ...fresh, id: known.id } : fresh;
    if (known) this.startAnew();
    const corrected = all.map((fragment) => (fragment === known ? saved : fragment));
    this.#write(known ? withoutSummaries(corrected, known) : [...all, saved]);
    if (known) this.emit('fragment:withdrawn', known);
    this.emit('fragment:saved', saved);
    return saved;
  }

  /** False when there is none. Fails when it can't be saved. */
  deleteFragment(id: string): boolean {
    const all = this.#file.all();
    const known = all.find((fragment) => fragment.id === id);
    if (!known) return false;
    this.startAnew();
    const others = all.filter((fragment) => fragment !== known);
    this.#file.write(withoutSummaries(others, known));
    this.emit('fragment:withdrawn', known);
    return true;
  }

  getStats(): MemoryStats {
    const all = this.#file.all();
    const counted = (groups: Map<string | number, Fragments>) =>
      Object.fromEntries([...groups].map(([name, group]) => [name, group.length]));
    return {
      total: all.length,
      byType: counted(Map.groupBy(all, ({ type }) => type)),
      byLevel: counted(Map.groupBy(all, ({ distillLevel }) => distillLevel)),
    };
  }

  #distillWithRules(request: DistillRequest): DistillResult {
    const found = distillByRules(request.messages);
    const fragments = this.#add(request, found, { mayMerge: true });
    const summary = found.find(({ type }) => type === 'conversation_summary')?.content ?? '';
    const knowledgeCount = fragments.filter(({ type }) => type !== 'conversation_summary').length;
    const result = { fragments, summary, knowledgeCount };
    this.emit('distill:completed', result);
    return result;
  }

  async #distillWithEngine(key: string, request: DistillRequest): Promise<void> {
    const home = this.#needs.scope.accountPath();
    this.#asked.set(key, request);
    try {
      const reply = await this.#needs.model()?.(distillPrompt(request.messages));
      const read = reply === undefined ? undefined : readEngineReply(reply);
      // By now another account may be in use, which isn't told of this one's chats.
      const isStale = this.#needs.scope.accountPath() !== home || this.#asked.get(key) !== request;
      if (!read || isStale) return;
      this.#add(request, read.found);
      this.emit('distill:engine_completed', { count: read.count });
    } catch (error) {
      this.emit('distill:engine_error', { message: messageOf(error) });
    }
  }

  /** What is known word for word isn't remembered twice. A file that can't be written costs only what was found now. */
  #add(
    { agentId, roleId, sessionId, workspaceId }: DistillRequest,
    found: readonly Found[],
    { mayMerge = false } = {},
  ) {
    const source = {
      ...(agentId && { sourceAgentId: agentId }),
      ...(roleId && { sourceRoleId: roleId }),
      ...(sessionId && { sessionId }),
      ...(workspaceId && { workspaceId }),
    };
    const all = this.#file.all();
    const same = ({ type, content }: Found, workspace = workspaceId) => JSON.stringify([type, content, workspace]);
    const known = new Set(all.map((fragment) => same(fragment, fragment.workspaceId)));
    const fragments = found
      .filter((one) => !known.has(same(one)))
      .map((one) => createFragment({ ...source, ...one, distillLevel: 1 }, this.#now()));
    if (fragments.length === 0) return fragments;
    try {
      this.#write([...all, ...fragments], { mayMerge });
    } catch (error) {
      this.emit('persist:error', { message: messageOf(error) });
    }
    return fragments;
  }

  #write(fragments: Fragments, { mayMerge = false } = {}): void {
    const {
      maxFragments = MAX_FRAGMENTS,
      evictionPolicy = 'hybrid',
      secondaryDistillThreshold = MERGE_FROM,
    } = this.#settings;
    const kept = evict(fragments, maxFragments, evictionPolicy, this.#now());
    const merged = mayMerge
      ? secondaryDistill(kept, secondaryDistillThreshold, this.#now())
      : { fragments: kept, merges: [] };
    this.#file.write(merged.fragments);
    if (kept.length < fragments.length) this.emit('memory:evicted', { count: fragments.length - kept.length });
    for (const merge of merged.merges) this.emit('distill:secondary', merge);
  }
}
