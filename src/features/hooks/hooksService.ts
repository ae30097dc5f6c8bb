// Hooks: the user's, those of plugin bundles and the company's. Here is decided which run, and agents are told of each
// change. A hook that isn't the company's runs only as somebody has confirmed it: one that was changed since then, or whose
// script was, waits for that again.

import { CodedError } from '../../base/codedError.ts';
import { sha256Hex } from '../../base/digest.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { type AuditEntry, audit } from '../../base/log/auditTrail.ts';
import type { Log } from '../../base/log/log.ts';
import { record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { HookDef, HookEvent, HookRun, ListedHook } from '../../bridge/requests/hooks.ts';
import type { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { assertNotLocked, forcedValue, type Lookup, lockedKey, recordRefusal } from '../../core/governance/locks.ts';
import { fitContext } from './addedContext.ts';
import { type AgentSync, type AgentSyncResult, readAgentRuns, syncAgentHooks } from './agentSync.ts';
import { invalidHook, isWorkEvent, MAX_HOOKS, normalizeHookDef } from './hookDef.ts';
import {
  computeHookHash,
  type HookContext,
  type HookEntry,
  type HookMessages,
  type HookPayload,
  type HookVerdict,
  runEvent,
} from './hookRunner.ts';
import { companyHooks, type ManagedHooks } from './managedHooks.ts';
import { HookRuns, RUNS_KEEP } from './runs.ts';
import { openStoredHooks, type StoredHooks } from './storedHooks.ts';

/**
 * The functions are called when their answer is needed and the answers aren't kept, so a changed
 * setting or agent home counts from the next call on.
 */
export interface HooksNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly governance: Lookup;
  readonly managed: Pick<ManagedHooks, 'read'>;
  /** The company wants no others than its own. */
  readonly runsOnlyManaged: () => boolean;
  /** Whether those of chats run. The company's always do. */
  readonly runsChatHooks: () => boolean;
  readonly agentHome: () => string;
  /** The Node that runs hooks. */
  readonly runtime: () => string;
  /** What else agents ask before a call. */
  readonly gates?: () => Pick<AgentSync, 'connectorApprovals' | 'toolPolicy' | 'toolCache'>;
  /** The conversation in which an agent's session speaks. */
  readonly conversationOf?: (sessionKey: string) => string | undefined;
  /** What the programs of hooks find in their environment. */
  readonly environment?: () => NodeJS.ProcessEnv;
  readonly log: Log;
}

export interface EndedTurn extends HookPayload {
  /**
   * Counts as true when left out.
   */
  readonly completed?: boolean;
  /** A hook had asked for this turn. */
  readonly stopHookActive?: boolean;
  readonly lastReply: string;
}

const LOG_SOURCE = 'hooks';
const MAX_ID = 64;
/**
 * Used when no limit is given, or one that is zero or not a number.
 */
const USUAL_RUNS = 50;
const MAX_LAST_REPLY = 8000;
const MAX_CONTINUATION = 4000;

/**
 * Lookups go through `#entries`, which merges the company's hooks with the stored ones at each
 * call, so the service holds no merged copy that could go stale. `save`, `remove` and `trust`
 * first refuse what the company manages or locks, then write the store, and end in `#changed`,
 * which syncs agents and gives the new list.
 */
export class HooksService {
  readonly #needs: HooksNeeds;
  readonly #stored: AccountFile<StoredHooks>;
  readonly #runs: HookRuns;

  constructor(needs: HooksNeeds) {
    this.#needs = needs;
    this.#stored = openStoredHooks(needs.scope, needs.log);
    this.#runs = new HookRuns(needs.scope, needs.log);
  }

  /** The company's first. */
  list(): readonly ListedHook[] {
    const isBarred = this.#needs.runsOnlyManaged();
    // The hash is computed anew for each listing, so a script edited on disk shows as unconfirmed
    // without any save.
    return this.#entries().map(({ def, managed, trustedHash }) => {
      const contentHash = computeHookHash(def);
      // A user's hook under a lock is shown as managed; the stored definition keeps its own
      // source.
      const isLocked = !managed && lockedKey(this.#needs.governance, keysOf(def.id)) !== undefined;
      return {
        ...def,
        ...(isLocked && { source: 'managed' as const }),
        contentHash,
        trusted: managed || trustedHash === contentHash,
        ...(isBarred && !managed && { barred: true as const }),
      };
    });
  }

  /**
   * Merges in order of rank: the company's file, then policy, then the user's store. Where ids
   * collide, the earlier source wins.
   */
  #entries(): readonly HookEntry[] {
    const { governance, log, managed } = this.#needs;
    const ownFile = managed.read();
    const forced = this.#forced(governance, log);
    const ids = new Set(ownFile.map(({ id }) => id));
    // Their trusted hash is taken from the present content, so it matches from the start and needs
    // no confirmation.
    const companys = [...ownFile, ...(forced ?? []).filter(({ id }) => !ids.has(id))].map(
      (def): HookEntry => ({ def, trustedHash: computeHookHash(def), managed: true }),
    );
    // An empty list is truthy, so a policy of `false` ends here as well, and just the hooks of the
    // company's file remain.
    if (forced) return companys;
    const { hooks, trust } = this.#stored.read();
    const own = hooks
      .filter(({ id }) => !ids.has(id))
      .map((def): HookEntry => ({ def, trustedHash: trustIn(trust, def.id), managed: false }));
    return [...companys, ...own];
  }

  /** What the company puts in the place of all hooks of users. */
  #forced(governance: Lookup, log: Log): readonly HookDef[] | undefined {
    const found = forcedValue(governance, ['hooks']);
    if (!found) return undefined;
    const { value } = found;
    const hooks = Array.isArray(value) ? value : record(value).hooks;
    if (Array.isArray(hooks)) return companyHooks(hooks, 'hooks: skipped an invalid policy hook', log);
    // Unlike undefined, the empty list makes `#entries` skip the store.
    if (value === false || value === null) return [];
    // With any other value, such as true, stored hooks stay in the list, while a lock on the key
    // still blocks changes to them.
    log.warn(LOG_SOURCE, 'hooks: enterprise policy value for hooks is not a list; treated as lock only');
    return undefined;
  }

  #isManaged(id: string): boolean {
    return this.#entries().some(({ def, managed }) => managed && def.id === id);
  }

  /** Those that may run now, if they are confirmed. */
  #running(): readonly HookEntry[] {
    const entries = this.#entries();
    // Disabled and unconfirmed hooks are still among these. `runEvent` filters by `enabled` and
    // event, and each entry carries the hash that was confirmed.
    return this.#needs.runsOnlyManaged() ? entries.filter(({ managed }) => managed) : entries;
  }

  /** Adds a hook or replaces the one with the same id. */
  save(input: unknown): readonly ListedHook[] {
    const { governance } = this.#needs;
    const given = text(record(input).id).trim();
    const message = t('钩子由企业策略管理，不能在本机修改');
    assertNotLocked(governance, keysOf(given), { action: 'hook.save', subject: given, message });
    if (given !== '' && this.#isManaged(given)) throw refused(t('企业下发的钩子不能在本机修改'));
    const stored = this.#stored.read();
    const before = stored.hooks.find(({ id }) => id === given);
    // An edited bundle hook keeps its source, so that `removeHooks` still takes it away with its
    // bundle.
    const def = normalizeHookDef(input, before?.source === 'bundle' ? 'bundle' : 'user');
    // Replacing a hook is possible at the limit; a new one is not.
    if (!before && stored.hooks.length >= MAX_HOOKS) throw tooMany();
    // The old confirmation stays in the store. It still holds if the new definition has the same
    // hash, and otherwise simply no longer matches.
    this.#stored.write({ ...stored, hooks: withHook(stored.hooks, def) });
    const isTrusted = trustIn(stored.trust, def.id) === computeHookHash(def);
    const reason = isTrusted ? '' : 'untrusted';
    audited({ action: 'hook.save', subject: `${def.event} ${def.name}`, reason, source: def.source });
    return this.#changed();
  }

  remove(id: string): readonly ListedHook[] {
    if (this.#isManaged(id)) throw refused(t('企业下发的钩子不能删除'));
    const message = t('钩子由企业策略管理，不能在本机删除');
    assertNotLocked(this.#needs.governance, keysOf(id), { action: 'hook.delete', subject: id, message });
    // An unknown id is no error: nothing is written, audited or synced.
    if (!this.#stored.read().hooks.some((hook) => hook.id === id)) return this.list();
    this.#drop([id]);
    audited({ action: 'hook.delete', subject: id });
    return this.#changed();
  }

  /** The hook may run, if it still is what the user has seen. */
  trust(id: string, contentHash: string): readonly ListedHook[] {
    if (this.#isManaged(id)) return this.list();
    const message = t('钩子由企业策略管理，不能在本机修改确认状态');
    assertNotLocked(this.#needs.governance, keysOf(id), { action: 'hook.trust', subject: id, message });
    const stored = this.#stored.read();
    const def = stored.hooks.find((hook) => hook.id === id);
    if (!def) throw new CodedError('UNKNOWN_HOOK', t('钩子不存在：{p0}', { p0: id }));
    // The hash of this moment is compared with the one the user was shown, so a change between
    // looking and confirming is refused.
    if (computeHookHash(def) !== contentHash) {
      audited({ action: 'hook.trust', subject: id, result: 'deny', reason: 'hash-mismatch' });
      throw new CodedError('HOOK_CHANGED', t('钩子内容已变化，请刷新后重新确认'));
    }
    this.#stored.write({ ...stored, trust: { ...stored.trust, [id]: contentHash } });
    audited({ action: 'hook.trust', subject: id, reason: contentHash });
    return this.#changed();
  }

  /** Newest first. */
  runs(limit: unknown = USUAL_RUNS): readonly HookRun[] {
    // Text that is no number and 0 give 50, -5 ends as 1, 12.7 as 12, and large values stop at
    // `RUNS_KEEP`.
    const wanted = Math.floor(Number(limit) || USUAL_RUNS);
    // Joins the events this service ran itself with the records found in the agents' home.
    const all = [...this.#runs.all(), ...readAgentRuns(this.#needs.agentHome(), RUNS_KEEP)];
    return all
      .toSorted((one, other) => other.startedAt - one.startedAt)
      .slice(0, Math.min(RUNS_KEEP, Math.max(1, wanted)))
      .map((run) => {
        const conversationId = run.conversationId ?? (run.sessionKey && this.#conversationOf(run.sessionKey));
        return conversationId ? { ...run, conversationId } : run;
      });
  }

  #conversationOf(sessionKey: string): string | undefined {
    try {
      return this.#needs.conversationOf?.(sessionKey);
    } catch {
      return undefined; // the record says enough without
    }
  }

  /** As they would be installed. Fails when they can't be. */
  #ofBundle(bundleId: string, defs: readonly unknown[]): readonly HookDef[] {
    const hooks = defs.map((input, index) => {
      // A hook without an id is numbered by its place, from 1: the second in the bundle `safe`
      // becomes `bundle.safe.2`. Moving it within the bundle therefore changes its id.
      const id = bundleHookId(bundleId, text(record(input).id).trim() || `${index + 1}`);
      return normalizeHookDef({ ...record(input), id }, 'bundle');
    });
    const ids = hooks.map(({ id }) => id);
    const message = t('钩子由企业策略管理，不能安装带钩子的插件包');
    const keys = ['hooks', ...ids.map((id) => `hooks.${id}`)];
    // A bundle without hooks passes even while hooks are locked.
    if (hooks.length > 0) {
      assertNotLocked(this.#needs.governance, keys, { action: 'hook.save', subject: bundleId, message });
    }
    const { hooks: known } = this.#stored.read();
    for (const id of ids) {
      if (this.#isManaged(id)) throw refused(t('插件包里的钩子与企业下发钩子重名：{p0}', { p0: id }));
      const other = known.find((hook) => hook.id === id);
      // A hook that came from a bundle may be replaced, which makes installing again an update; a
      // user's may not.
      if (other && other.source !== 'bundle') throw refused(t('插件包里的钩子与已有钩子重名：{p0}', { p0: id }));
    }
    // Counts the union of ids, so that replaced hooks don't count twice: with a, b and c stored,
    // installing b and d makes 4.
    if (new Set([...known.map(({ id }) => id), ...ids]).size > MAX_HOOKS) throw tooMany();
    return hooks;
  }

  /** Writes nothing. */
  validateBundleHooks(bundleId: string, defs: readonly unknown[]): void {
    // Goes through the same tests as installing and drops the result; a problem shows as an
    // exception.
    this.#ofBundle(bundleId, defs);
  }

  /** They don't run before somebody has confirmed them. Gives their ids. */
  installBundleHooks(bundleId: string, defs: readonly unknown[]): readonly string[] {
    // Throws before anything is written, so one bad definition keeps the whole bundle out.
    const hooks = this.#ofBundle(bundleId, defs);
    if (hooks.length === 0) return [];
    const stored = this.#stored.read();
    // If a bundle repeats an id, the later definition wins in the `reduce` below, and the id is
    // given back once.
    const ids = [...new Set(hooks.map(({ id }) => id))];
    const trust = Object.entries(stored.trust).filter(([id]) => !ids.includes(id));
    // Hooks and confirmations go out in one write, so a new definition isn't stored beside an old
    // confirmation.
    this.#stored.write({ ...stored, hooks: hooks.reduce(withHook, stored.hooks), trust: Object.fromEntries(trust) });
    this.#changed();
    return ids;
  }

  /** Only those of bundles go, and none that the company keeps. */
  removeHooks(ids: readonly string[]): void {
    const { governance } = this.#needs;
    // A locked hook is recorded as refused and left in place while the rest go on; `remove` throws
    // instead.
    const free = ids.filter((id) => {
      const key = lockedKey(governance, keysOf(id));
      const reason = t('企业策略锁定：{p0}', { p0: key ?? '' });
      if (key !== undefined) recordRefusal({ actor: 'user', action: 'hook.delete', subject: id, reason });
      return key === undefined;
    });
    const { hooks } = this.#stored.read();
    const gone = hooks.filter(({ id, source }) => source === 'bundle' && free.includes(id)).map(({ id }) => id);
    // Without a match there is neither a write nor a sync.
    if (gone.length === 0) return;
    this.#drop(gone);
    this.#changed();
  }

  /**
   * Looks in the store alone, so hooks from the company's file or policy aren't found. Unknown ids
   * are left out, and the order is that of the store.
   */
  getHookDefs(ids: readonly string[]): readonly HookDef[] {
    return this.#stored.read().hooks.filter(({ id }) => ids.includes(id));
  }

  /**
   * Takes the confirmations along, so that a later hook with the same id doesn't inherit one.
   * Callers bring agents in line themselves.
   */
  #drop(ids: readonly string[]): void {
    const { hooks, trust } = this.#stored.read();
    this.#stored.write({
      version: 1,
      hooks: hooks.filter(({ id }) => !ids.includes(id)),
      trust: Object.fromEntries(Object.entries(trust).filter(([id]) => !ids.includes(id))),
    });
  }

  async runEvent(event: HookEvent, payload: HookPayload): Promise<HookVerdict> {
    // The switch concerns the events of chats: work events run without it, and the company's hooks
    // ignore it.
    const runsAll = isWorkEvent(event) || this.#needs.runsChatHooks();
    const entries = this.#running().filter(
      ({ def, managed }) => def.enabled && def.event === event && (runsAll || managed),
    );
    // With nothing to run the event is allowed, and no run is recorded.
    if (entries.length === 0) return { decision: 'allow', reason: '', contexts: [], runs: [] };
    // The payload may replace version, channel and timestamp, but not `event`, which is set last.
    const told = { version: 1, channel: 'desktop', timestamp: Date.now(), ...payload, event };
    const environment = this.#needs.environment?.();
    const verdict = await runEvent(entries, event, told, { messages: messages(), ...(environment && { environment }) });
    this.#runs.record(verdict.runs);
    return verdict;
  }

  /** A hook that refuses says what is still to be done: with that the conversation goes on, once. */
  async runTurnEnd(
    turn: EndedTurn,
  ): Promise<{ readonly continueWith: string | undefined; readonly runs: readonly HookRun[] }> {
    const { completed = true, lastReply, stopHookActive = false } = turn;
    // Keeps the end of a long reply: of 10,000 characters the first 2,000 are dropped.
    const told = { ...turn, completed, stopHookActive, lastReply: lastReply.slice(-MAX_LAST_REPLY) };
    const { runs } = await this.runEvent('turn-end', told);
    // The last run decides. An earlier refusal that is followed by another outcome asks for
    // nothing.
    const last = runs.at(-1);
    // One that failed has said nothing of the work.
    const wanted = last?.outcome === 'deny' && !stopHookActive ? (last.message ?? '') : '';
    // An empty message becomes undefined, so a refusal without words doesn't continue the
    // conversation.
    return { continueWith: wanted.slice(0, MAX_CONTINUATION) || undefined, runs };
  }

  fitContext(contexts: readonly HookContext[]): string {
    return fitContext(contexts, this.#needs.scope.accountPath('hooks', 'context'), this.#needs.log);
  }

  /** Brings what agents run in line with what is decided here. Nothing without a home of theirs. */
  syncAgent(): AgentSyncResult | undefined {
    const { agentHome, gates, log, runtime } = this.#needs;
    // A failure ends as a warning, because `#changed` calls this when the store is already
    // written: a hook that was saved must not look unsaved just because agents couldn't be told.
    try {
      const result = syncAgentHooks({
        ...gates?.(),
        agentHome: agentHome(),
        entries: this.#running(),
        messages: messages(),
        runtime: runtime(),
      });
      const { configChanged, configUnreadable, events } = result;
      if (configUnreadable) {
        log.warn(LOG_SOURCE, 'hooks: agent config.yaml cannot be parsed; hook registration skipped');
      }
      if (configChanged) log.info(LOG_SOURCE, 'hooks: agent hook registration updated', { events });
      return result;
    } catch (error) {
      log.warn(LOG_SOURCE, 'hooks: agents cannot be told of the hooks', { error: messageOf(error) });
      return undefined;
    }
  }

  #changed(): readonly ListedHook[] {
    // Has to follow the write, since the sync reads the store again; before it, agents would be
    // given the former hooks.
    this.syncAgent();
    return this.list();
  }
}

/**
 * `hasOwn` keeps an id such as `constructor` from finding something inherited. Null means
 * unconfirmed and equals no hash.
 */
const trustIn = (trust: StoredHooks['trust'], id: string) => (Object.hasOwn(trust, id) ? trust[id] : null) ?? null;
/**
 * `dlp` gives `hooks` and `hooks.dlp`, so a lock on either covers the hook.
 */
const keysOf = (id: string) => ['hooks', id && `hooks.${id}`];
const refused = (message: string) => new CodedError('HOOK_REFUSED', message);
const tooMany = () => invalidHook(t('钩子数量已达上限'));

/**
 * Replaces in place, which keeps the order of the list, and appends what is new.
 */
const withHook = (hooks: readonly HookDef[], def: HookDef): readonly HookDef[] =>
  hooks.some(({ id }) => id === def.id) ? hooks.map((hook) => (hook.id === def.id ? def : hook)) : [...hooks, def];

/** Long ones end in a digest, so that two of them never become one. */
export function bundleHookId(bundleId: string, id: string): string {
  const whole = `bundle.${bundleId}.${id}`;
  // 55 characters, a hyphen and 8 digits of the digest make exactly 64. The digest is taken of the
  // whole id, including the part that is cut off.
  return whole.length <= MAX_ID ? whole : `${whole.slice(0, MAX_ID - 9)}-${sha256Hex(whole).slice(0, 8)}`;
}

/** The runner fills in the names. */
function messages(): HookMessages {
  // Each placeholder gets itself as its value, so the translated text still holds `{name}` and
  // `{reason}`.
  const later = { name: '{name}', reason: '{reason}' };
  return {
    denied: t('钩子「{name}」没有允许这一步：{reason}', later),
    failed: t('钩子「{name}」没有运行成功：{reason}', later),
    timedOut: t('钩子「{name}」没有及时答复', later),
    changed: t('钩子「{name}」的内容变了，请在「设置 → 钩子」里重新确认', later),
    unanswered: t('应用没有答复，这一步没有执行'),
  };
}

function audited({
  reason,
  result = 'ok',
  ...entry
}: Pick<AuditEntry, 'action' | 'subject'> & Partial<AuditEntry>): void {
  // The entry is spread after the default actor and may name another; an empty reason is left out.
  audit({ actor: 'user', result, ...entry, ...(reason && { reason }) });
}
