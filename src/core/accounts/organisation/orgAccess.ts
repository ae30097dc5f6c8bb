// Who in the company may use which workbench, on the computer and on the phone. The company decides that at its service; this
// computer keeps the answers, which go on counting while the service is out of reach, up to a week. A service without such
// rules restricts nobody, so then nothing is kept.

import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import { StateFile } from '../../../base/files/stateFile.ts';
import type { Log } from '../../../base/log/log.ts';
import { isRecord, type Loose, list, number, record, text } from '../../../base/loose.ts';
import type { OrgAccessAnswer, OrgAccessSnapshot } from '../../../bridge/requests/company.ts';
import { type LibraryClient, ServerUnsupportedError } from '../service/libraryClient.ts';

const ORG_ACCESS_FRESH_MS = 60_000;
const ORG_MEMBERS_UNSUPPORTED_RETRY_MS = 10 * 60_000;
const ORG_ACCESS_GRACE_MS = 7 * 24 * 60 * 60_000;
const PROBE_MS = 3000;
const MOST_ID_CHARACTERS = 120;

export interface OrgAccessNeeds {
  /** Follows the account in use. */
  readonly dir: () => string;
  /** Fails while nobody is signed in. */
  readonly client: () => Pick<LibraryClient, 'request'>;
  readonly log: Pick<Log, 'warn'>;
  readonly now?: () => number;
}

/** One question to the service: its last answer, and when that came. */
interface Answer {
  readonly file: StateFile<Stored>;
  /** What came last, when it couldn't be written. */
  unwritten?: Stored | undefined;
  /** When it was last answered in this run; 0 for never, or when it is out of date. */
  at: number;
  triedAt: number;
  unsupportedUntil: number;
  running?: Promise<boolean> | undefined;
}

interface Stored {
  readonly fetchedAt: number;
  readonly data?: Loose | undefined;
}

interface Slot {
  readonly dir: string;
  /** Counts what made the answers out of date: one that was under way by then doesn't count as new. */
  generation: number;
  readonly mine: Answer;
  readonly members: Map<string, Answer>;
}

export interface Verdict {
  readonly configured: boolean;
  readonly allowed: boolean;
}

export interface OwnAccess {
  readonly userId: string;
  readonly companyRole: string;
  readonly configured: boolean;
  readonly expired: boolean;
  readonly issuedAt: string;
  readonly pc: Verdict;
  readonly mobile: Verdict;
}

/** Where the company has no rule, everybody may. */
const verdictOf = (side: unknown): Verdict => {
  const { configured, allowed } = record(side);
  return { configured: configured === true, allowed: configured !== true || allowed === true };
};
const cut = (value: unknown, most = MOST_ID_CHARACTERS) => text(value).slice(0, most);
const isSnapshot = (answer: unknown): answer is Loose => isRecord(answer) && isRecord(answer.workbenches);
const isMemberList = (answer: unknown): answer is Loose => isRecord(answer) && Array.isArray(answer.members);

export class OrgAccess {
  readonly #needs: OrgAccessNeeds;
  readonly #now: () => number;
  readonly #slots = new Map<string, Slot>();
  #probed = { at: -Infinity, connects: false };

  constructor(needs: OrgAccessNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** `live`: the service says so now, or did within the last minute. */
  async fetchMine(refresh = false): Promise<OrgAccessAnswer> {
    const slot = this.#slot();
    const { mine } = slot;
    if (!this.#canConnect()) return { snapshot: null, live: false };
    const live = await this.#fetch(slot, mine, refresh, '/org/access/me', isSnapshot, () => this.#forget(slot));
    return { snapshot: (storedIn(mine).data as OrgAccessSnapshot | undefined) ?? null, live };
  }

  /** Null when the company never told. */
  async fetchMembers(id: string, refresh = false): Promise<Loose | null> {
    if (id === '' || !this.#canConnect()) return null;
    const slot = this.#slot();
    const answer = this.#membersOf(slot, id);
    if (refresh || answer.unsupportedUntil <= this.#now()) {
      const path = `/org/access/workbench/${encodeURIComponent(id)}`;
      await this.#fetch(slot, answer, refresh, path, isMemberList, () => {
        answer.unsupportedUntil = this.#now() + ORG_MEMBERS_UNSUPPORTED_RETRY_MS;
      });
    }
    return storedIn(answer).data ?? null;
  }

  /** What the user may do in a workbench, as last heard; a newer answer is fetched behind the scenes. */
  mine(id: string): OwnAccess | null {
    if (!this.#canConnect()) return null;
    const { mine } = this.#slot();
    if (this.#isDue(Math.max(mine.at, mine.triedAt))) void this.fetchMine();
    const { data, fetchedAt } = storedIn(mine);
    if (!data) return null;
    const { companyRole, userId } = record(data.me);
    const { mobile, pc } = record(record(data.workbenches)[id]);
    const sides = { pc: verdictOf(pc), mobile: verdictOf(mobile) };
    return {
      userId: cut(userId),
      companyRole: cut(companyRole, 40),
      configured: sides.pc.configured || sides.mobile.configured,
      expired: this.#isExpired(data.issuedAt, fetchedAt),
      issuedAt: cut(data.issuedAt, 40),
      ...sides,
    };
  }

  /** An old list names nobody. */
  members(id: string) {
    if (!this.#canConnect()) return null;
    const answer = this.#membersOf(this.#slot(), id);
    if (this.#isDue(Math.max(answer.at, answer.triedAt))) void this.fetchMembers(id);
    const { data, fetchedAt } = storedIn(answer);
    if (!data) return null;
    const expired = this.#isExpired(data.issuedAt, fetchedAt);
    return {
      configured: data.configured === true,
      expired,
      issuedAt: cut(data.issuedAt, 40),
      version: number(data.version),
      members: (expired ? [] : list(data.members)).map(record).map((member) => ({
        userId: cut(member.userId),
        name: cut(member.name),
        phone: cut(member.phone, 40),
        wecomUserId: cut(member.wecomUserId, 80),
        deptIds: list(member.deptIds).map(String),
        pc: verdictOf(member.pc),
        mobile: verdictOf(member.mobile),
      })),
    };
  }

  async refresh(id: string, force = false): Promise<void> {
    if (force) this.invalidate();
    await Promise.allSettled([this.fetchMine(), this.fetchMembers(id)]);
  }

  /** What is known goes on counting until there is a newer answer. */
  invalidate(slot = this.#slot()): void {
    slot.generation += 1;
    for (const answer of [slot.mine, ...slot.members.values()]) {
      Object.assign(answer, { at: 0, triedAt: 0, unsupportedUntil: 0 });
    }
  }

  /** For one workbench, which may also ask about others. */
  capabilityFor(ownId: string) {
    const idOf = (asked: unknown) => text(asked).trim().slice(0, MOST_ID_CHARACTERS) || ownId;
    return {
      mine: (id?: unknown) => this.mine(idOf(id)),
      members: (id?: unknown) => this.members(idOf(id)),
      refresh: ({ solutionId, force }: { readonly solutionId?: unknown; readonly force?: unknown } = {}) =>
        this.refresh(idOf(solutionId), force === true),
    };
  }

  /** Whether what is kept is the service's word of the last minute. */
  async #fetch(
    slot: Slot,
    answer: Answer,
    refresh: boolean,
    path: string,
    isValid: (reply: unknown) => reply is Loose,
    onUnsupported: () => void,
  ): Promise<boolean> {
    if (answer.running) {
      const isLive = await answer.running;
      if (!refresh) return isLive;
      // Somebody else who waited has asked anew by now.
      if (answer.running) return answer.running;
    }
    if (refresh) this.invalidate(slot);
    const age = this.#now() - answer.at;
    if (answer.at > 0 && age >= 0 && age < ORG_ACCESS_FRESH_MS && storedIn(answer).data) return true;
    const { generation } = slot;
    answer.triedAt = this.#now();
    const running = this.#ask(path).then((reply) => {
      if (reply === 'unsupported') onUnsupported();
      else if (isValid(reply)) {
        this.#keep(answer, { fetchedAt: this.#now(), data: reply });
        answer.at = generation === slot.generation ? this.#now() : 0;
        return true;
      }
      return false;
    });
    answer.running = running.finally(() => {
      answer.running = undefined;
    });
    return answer.running;
  }

  async #ask(path: string): Promise<unknown> {
    try {
      return await this.#needs.client().request('GET', path);
    } catch (error) {
      return error instanceof ServerUnsupportedError ? 'unsupported' : undefined;
    }
  }

  #keep(answer: Answer, stored: Stored): void {
    answer.unwritten = undefined;
    try {
      answer.file.write(stored);
    } catch (error) {
      answer.unwritten = stored;
      this.#needs.log.warn('org-access', '组织权限缓存写不进去', { error: messageOf(error) });
    }
  }

  /** No old list may go on restricting anybody. */
  #forget(slot: Slot): void {
    for (const answer of [slot.mine, ...slot.members.values()]) this.#keep(answer, { fetchedAt: 0 });
    if (!existsSync(slot.dir)) return;
    const lists = readdirSync(slot.dir).filter((name) => /^workbench-.*\.json$/.test(name));
    for (const name of ['snapshot.json', ...lists]) removeTreeQuietly(join(slot.dir, name));
  }

  #slot(): Slot {
    const dir = this.#needs.dir();
    const slot = this.#slots.get(dir) ?? {
      dir,
      generation: 0,
      mine: answerIn(join(dir, 'snapshot.json')),
      members: new Map(),
    };
    this.#slots.set(dir, slot);
    return slot;
  }

  #membersOf(slot: Slot, id: string): Answer {
    // Ids come from solutions, so they make no file names.
    const answer = slot.members.get(id) ?? answerIn(join(slot.dir, `workbench-${sha256Hex(id)}.json`));
    slot.members.set(id, answer);
    return answer;
  }

  /** A clock that was set back makes everything due. */
  #isDue(at: number): boolean {
    const age = this.#now() - at;
    return at === 0 || age < 0 || age >= ORG_ACCESS_FRESH_MS;
  }

  #isExpired(issuedAt: unknown, fetchedAt: number): boolean {
    const isOld = (at: number) => !(this.#now() - at <= ORG_ACCESS_GRACE_MS);
    return isOld(fetchedAt) && isOld(Date.parse(text(issuedAt)));
  }

  #canConnect(): boolean {
    const age = this.#now() - this.#probed.at;
    if (age < 0 || age >= PROBE_MS) this.#probed = { at: this.#now(), connects: this.#connects() };
    return this.#probed.connects;
  }

  #connects(): boolean {
    try {
      return Boolean(this.#needs.client());
    } catch {
      return false;
    }
  }
}

const storedIn = ({ file, unwritten }: Answer): Stored => unwritten ?? file.read();

const answerIn = (path: string): Answer => ({
  file: new StateFile(path, parseStored),
  at: 0,
  triedAt: 0,
  unsupportedUntil: 0,
});

function parseStored(stored: unknown): Stored {
  const { fetchedAt, data } = record(stored);
  return { fetchedAt: number(fetchedAt), ...(isRecord(data) && { data }) };
}
