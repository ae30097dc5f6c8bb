// What a company's main account grants its sub-accounts, on every computer of the team: which data sources they may use and
// which model serves each tier. The main account's computer tells the service what was decided there; those of sub-accounts
// ask, and keep the last answer while the service is out of reach.

import { setTimeout as wait } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { isRecord, type Loose, list, number, record, text } from '../../../base/loose.ts';
import { AccountFile } from '../accountFile.ts';
import type { AccountScope } from '../accountScope.ts';
import { type LibraryClient, ServerError, ServerUnsupportedError } from '../service/libraryClient.ts';
import { identityKeyOf, isSubAccount } from '../userRecord.ts';
import { pickAssignment, sameAssignment } from './assignment.ts';

const TEAM_GRANTS_API = '/team/grants';
const FIRST_SYNC_MS = 3000;
const SYNC_EVERY_MS = 5 * 60_000;
/** People rarely change only one thing. */
const AFTER_A_CHANGE_MS = 1000;
const withoutGrants: ReadonlySet<number> = new Set([404, 405, 501]);

export type SyncStatus = 'disabled' | 'offline' | 'unsupported' | 'ok';
type Sources = readonly string[];
type Tiers = Readonly<Record<string, Loose>>;

/** The local table of data source grants, as the main account keeps it. */
export interface LocalGrants {
  /** By the sub-account's phone number; nothing when this computer has no table of theirs. */
  grants(): Readonly<Record<string, Sources>> | undefined;
  /** Takes over what only the service holds. `decidedHere` are phones that this computer told it about. */
  adopt(held: unknown, decidedHere: ReadonlySet<string>): void;
  /**
   * What was decided on another computer of the main account takes the place of what was decided here before. Null lifts
   * every restriction.
   */
  replace(phone: string, sources: Sources | null): void;
}

export interface LocalTiers {
  readonly names: readonly string[];
  /** Nothing when no tier was ever set on this computer. */
  mapping(): Tiers | undefined;
  adopt(held: Tiers): void;
}

/** What the service holds because this computer said so. */
interface Pushed {
  readonly ds?: Readonly<Record<string, Sources>>;
  readonly mt?: Tiers;
}

interface Cache {
  /** Whose it is. */
  readonly user: string;
  readonly role?: 'sub' | 'master';
  readonly fetchedAt?: number;
  /** Of a sub-account: null is no restriction. */
  readonly dataSources?: Sources | null;
  /** Whether the service has a word on the data sources at all. */
  readonly dataSourcesSynced?: boolean;
  readonly modelTiers?: Tiers | null;
  readonly unsupported?: boolean;
  readonly pushed?: Pushed;
}

export interface TeamGrantNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly client: Pick<LibraryClient, 'request'>;
  readonly isEnabled: () => boolean;
  readonly currentUser: () => unknown;
  readonly dataSources: LocalGrants;
  readonly tiers: LocalTiers;
  /** `teamSources` says something else from now on. */
  readonly onSourcesChanged: () => void;
  readonly log: Pick<Log, 'warn'>;
  readonly now?: () => number;
}

export class TeamGrants {
  readonly #needs: TeamGrantNeeds;
  readonly #file: AccountFile<Cache>;
  #running: Promise<SyncStatus> | undefined;
  #again = false;
  #life = new AbortController();
  #changed: NodeJS.Timeout | undefined;

  constructor(needs: TeamGrantNeeds) {
    this.#needs = needs;
    this.#file = new AccountFile(needs.scope, 'team-grants.json', parseCache);
  }

  /** What whoever is signed in may use: null is no restriction, nothing means that the team has no word on it. */
  readonly teamSources = (): Sources | null | undefined => {
    const { role, dataSources = null, dataSourcesSynced } = this.#own();
    return role === 'sub' && dataSourcesSynced ? dataSources : undefined;
  };

  readonly teamTiers = (): Tiers | undefined => {
    const { role, modelTiers } = this.#own();
    return role === 'sub' ? (modelTiers ?? undefined) : undefined;
  };

  /** To be told of each decision that is made on this computer. */
  readonly noteChange = (): void => {
    clearTimeout(this.#changed);
    this.#changed = setTimeout(() => void this.sync(), AFTER_A_CHANGE_MS).unref();
  };

  /** However often it is called while one runs, only one more follows. */
  sync(): Promise<SyncStatus> {
    if (this.#running) {
      this.#again = true;
      return this.#running;
    }
    const running = this.#syncOnce()
      .catch((error): SyncStatus => {
        this.#needs.log.warn('team-grants', 'team-grants: sync failed', { detail: messageOf(error) });
        return 'offline';
      })
      .finally(() => {
        this.#running = undefined;
        if (!this.#again) return;
        this.#again = false;
        void this.sync();
      });
    this.#running = running;
    return running;
  }

  async start(): Promise<void> {
    const { signal } = this.#life;
    for (let pause = FIRST_SYNC_MS; ; pause = SYNC_EVERY_MS) {
      if (!(await wait(pause, true, { signal, ref: false }).catch(() => false))) return;
      await this.sync();
    }
  }

  stop(): void {
    this.#life.abort();
    clearTimeout(this.#changed);
  }

  #user = () => identityKeyOf(this.#needs.currentUser());

  /** Of somebody else it says nothing. */
  #own(): Partial<Cache> {
    const cache = this.#file.read();
    return cache.user !== '' && cache.user === this.#user() ? cache : {};
  }

  #keep(cache: Cache): void {
    const before = this.teamSources();
    this.#file.write(cache);
    if (!isDeepStrictEqual(before, this.teamSources())) this.#needs.onSourcesChanged();
  }

  async #syncOnce(): Promise<SyncStatus> {
    const { isEnabled, currentUser, now = Date.now } = this.#needs;
    const user = this.#user();
    if (!isEnabled() || user === '') return 'disabled';
    const { status, body } = await this.#ask('GET', '');
    // Somebody else may have signed in meanwhile.
    if (this.#user() !== user) return 'disabled';
    const { pushed } = this.#own();
    const kept = pushed && { pushed };
    if (withoutGrants.has(status)) {
      this.#keep({ user, unsupported: true, ...kept });
      return 'unsupported';
    }
    if (status !== 200 || !isRecord(body)) return 'offline';
    // The user's record may be older than the answer.
    const isSub = body.role ? body.role === 'sub' : isSubAccount(currentUser());
    const granted = isSub && {
      dataSources: sourcesIn(body.dataSources) ?? null,
      dataSourcesSynced: body.dataSourcesSynced === true,
      modelTiers: isRecord(body.modelTiers) ? tiersIn(body.modelTiers) : null,
    };
    this.#keep({ user, role: isSub ? 'sub' : 'master', fetchedAt: now(), ...granted, ...kept });
    if (!isSub) await this.#tellDecisions(body, pushed);
    return 'ok';
  }

  async #tellDecisions(held: Loose, pushed: Pushed = {}): Promise<void> {
    const ds = await this.#tellDataSources(held.dataSources, pushed.ds);
    if (ds === 'refused') return;
    const mt = await this.#tellTiers(tiersIn(held.modelTiers), pushed.mt);
    const own = this.#own();
    // Somebody else may have signed in meanwhile.
    if (own.user) this.#file.write({ ...own, user: own.user, pushed: { ...(ds && { ds }), ...(mt && { mt }) } });
  }

  async #tellDataSources(answer: unknown, pushed: Pushed['ds']): Promise<Pushed['ds'] | 'refused'> {
    const { dataSources, log } = this.#needs;
    const held = record(answer);
    // Where the table was lost, an empty one would take every restriction away.
    const told = dataSources.grants() ? pushed : undefined;
    dataSources.adopt(held, new Set(Object.keys(told ?? {})));
    const local = dataSources.grants();
    if (!local) return undefined; // nothing was decided here, so nothing may be lifted
    const base: Readonly<Record<string, unknown>> = told ?? held;
    const now: Record<string, Sources> = {};
    const phones = [...new Set([...Object.keys(local), ...Object.keys(base)])];
    const isToldAs = (phone: string) => sameKeys(local[phone], sourcesIn(base[phone]));
    for (const phone of phones.filter(isToldAs)) {
      // Else the next change here would give back what was taken away elsewhere. What is missing was lifted there, unless
      // the service has no word on data at all.
      const newest = sourcesIn(held[phone]) ?? (isRecord(answer) ? undefined : local[phone]);
      if (!sameKeys(newest, local[phone])) dataSources.replace(phone, newest ?? null);
      if (newest) now[phone] = newest;
    }
    for (const phone of phones.filter((one) => !isToldAs(one))) {
      const sources = local[phone];
      const path = `/data-sources/${encodeURIComponent(phone)}`;
      const { status, code } = await this.#ask('PUT', path, { sources: sources ?? null });
      if (isGood(status)) {
        if (sources) now[phone] = sources;
        continue;
      }
      // It is told again until they belong to the team: a restriction that was decided before must count then.
      if (code === 'NOT_OWNED') continue;
      log.warn('team-grants', 'team-grants: push data sources failed', { status: status || 'network', code });
      if (code === 'IS_SUB_ACCOUNT') return 'refused';
      // The next pass tries again, so what the service held stays the measure.
      const unchanged = sourcesIn(base[phone]);
      if (unchanged) now[phone] = unchanged;
    }
    return now;
  }

  async #tellTiers(held: Tiers, pushed: Pushed['mt']): Promise<Pushed['mt']> {
    const { log, tiers } = this.#needs;
    if (!tiers.mapping() && Object.keys(held).length > 0) {
      tiers.adopt(held);
      return held;
    }
    const local = tiers.mapping() ?? {};
    const names = tiers.names.filter((tier) => pushed || local[tier]);
    const base = pushed ?? Object.fromEntries(Object.entries(held).filter(([tier]) => names.includes(tier)));
    const changed = names.filter((tier) => !sameAssignment(local[tier], base[tier]));
    // Decided on another computer of the main account since.
    const newest = names.filter(
      (tier) => held[tier] && !changed.includes(tier) && !sameAssignment(local[tier], held[tier]),
    );
    const decided = Object.fromEntries(newest.map((tier) => [tier, held[tier]])) as Tiers;
    if (newest.length > 0) tiers.adopt({ ...local, ...decided });
    if (changed.length === 0) return { ...base, ...decided };
    const changes = Object.fromEntries(changed.map((tier) => [tier, pickAssignment(local[tier])]));
    const { status, code } = await this.#ask('PATCH', '/model-tiers', { tiers: changes });
    if (!isGood(status)) {
      log.warn('team-grants', 'team-grants: push model tiers failed', { status: status || 'network', code });
      return pushed && { ...pushed, ...decided };
    }
    const after = Object.entries({ ...base, ...decided, ...changes }).filter(([, assignment]) => assignment !== null);
    return Object.fromEntries(after) as Tiers;
  }

  /** Status 0: there is no way to the service. */
  async #ask(method: string, path: string, json?: unknown): Promise<{ status: number; body?: unknown; code?: string }> {
    try {
      return { status: 200, body: await this.#needs.client.request(method, `${TEAM_GRANTS_API}${path}`, json) };
    } catch (error) {
      if (error instanceof ServerUnsupportedError) return { status: 404 };
      if (!(error instanceof ServerError)) return { status: 0 };
      return { status: error.status, code: error.code };
    }
  }
}

const isGood = (status: number) => status === 200;
const textsIn = (value: unknown): Sources => list(value).filter((one) => typeof one === 'string');
const sourcesIn = (value: unknown): Sources | undefined => (Array.isArray(value) ? textsIn(value) : undefined);
const sameKeys = (one: Sources | undefined, other: Sources | undefined) =>
  JSON.stringify(one?.toSorted() ?? null) === JSON.stringify(other?.toSorted() ?? null);
const tiersIn = (value: unknown): Tiers =>
  Object.fromEntries(
    Object.entries(record(value)).flatMap(([tier, assignment]) => {
      const picked = pickAssignment(assignment);
      return picked ? [[tier, picked]] : [];
    }),
  );

function parseCache(stored: unknown): Cache {
  const { user, role, fetchedAt, dataSources, dataSourcesSynced, modelTiers, unsupported, pushed } = record(stored);
  const { ds, mt } = record(pushed);
  return {
    user: text(user),
    ...((role === 'sub' || role === 'master') && { role }),
    ...(fetchedAt !== undefined && { fetchedAt: number(fetchedAt) }),
    ...(dataSources !== undefined && { dataSources: sourcesIn(dataSources) ?? null }),
    ...(dataSourcesSynced === true && { dataSourcesSynced }),
    ...(modelTiers !== undefined && { modelTiers: isRecord(modelTiers) ? tiersIn(modelTiers) : null }),
    ...(unsupported === true && { unsupported }),
    ...(isRecord(pushed) && {
      pushed: {
        ...(isRecord(ds) && {
          ds: Object.fromEntries(Object.entries(ds).map(([phone, sources]) => [phone, textsIn(sources)])),
        }),
        ...(isRecord(mt) && { mt: tiersIn(mt) }),
      },
    }),
  };
}
