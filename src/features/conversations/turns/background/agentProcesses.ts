// What agents started to go on beyond their turns, such as a development server, as people see it: what runs, for which chat,
// and how it is ended. Nothing is signalled whose identity isn't proved: a pid may belong to another program by now.

import { setTimeout as wait } from 'node:timers/promises';
import { finiteNumber, type Loose, list, number, present, record, text } from '../../../../base/loose.ts';
import { isRunning, readRegisteredProcesses } from '../../../../base/processes/backgroundPids.ts';
import { collectDescendants, createProcTreeSys, type ProcTreeSys } from '../../../../base/processes/tree.ts';
import { t } from '../../../../base/texts/translate.ts';
import type { AgentProcess, ProcessStopResult } from '../../../../bridge/requests/operations.ts';
import { type ProcessStart, processStarts } from './processStarts.ts';

/** The agent home of another account on this device. */
export interface OtherHome {
  readonly key: string;
  readonly home: string;
}

export interface AgentProcessNeeds {
  readonly agentHome: () => string | undefined;
  /**
   * Asked anew for each listing and each prefixed id, as `agentHome` is; entries that can't be
   * used are filtered out by `#otherHomes`.
   */
  readonly otherHomes?: () => readonly OtherHome[];
  readonly conversationOf: (sessionId: string) => Promise<string | undefined>;
  readonly system?: ProcessSystem;
}

export interface ProcessSystem
  extends Pick<ProcTreeSys, 'platform' | 'selfPid' | 'parentPid' | 'kill' | 'listProcsSoon' | 'taskkillTreeSoon'> {
  /**
   * Also called with a negative pid, which asks whether that process group exists.
   */
  readonly isRunning: (pid: number) => boolean;
  /**
   * A pid the system can't tell about is missing from the map, which counts as undecided and not
   * as a mismatch.
   */
  readonly processStarts: (pids: readonly number[]) => Promise<ReadonlyMap<number, ProcessStart>>;
}

export interface RunningProcess {
  readonly id: string;
  readonly command: string;
}

interface TableEntry {
  readonly id: string;
  readonly pid: number;
  readonly command: string;
  readonly cwd?: string;
  /** Seconds since 1970. */
  readonly startedAt?: number;
  /** The same, or clock ticks since the system started. */
  readonly pidCreateTime?: number;
  readonly sessionId?: string;
  readonly ownerPid?: number;
  /** Another machine, as far as pids go. */
  readonly isElsewhere: boolean;
  /** Runs until somebody ends it: nobody waits for that. */
  readonly isService: boolean;
}

const MAX_ID = 200;
/**
 * The prefix, a key and its colon take up to 5 + 64 + 1 characters; with an id of 200 that makes
 * 270, which fits.
 */
const MAX_PREFIXED_ID = 280;
const MAX_COMMAND = 500;
const OTHER_ACCOUNT = 'acct:';
/**
 * A key holds no colon, so the first colon after it ends it and the rest may contain more of them.
 */
const accountKey = /^[\w-]{1,64}$/;
/** Below this a creation time counts ticks. */
const FIRST_EPOCH_TIME = 100_000_000;
const CREATED_TOLERANCE_S = 2;
/**
 * Looser than the tolerance for a creation time: a stored start of 100 s still matches a system
 * start of 104 s, but not one of 106 s.
 */
const STARTED_TOLERANCE_S = 5;
/** The system tells only whole seconds. */
const SINCE_TOLERANCE_MS = 2000;
const END_GRACE_MS = 3000;
const KILL_WAIT_MS = 1000;
const LOOK_EVERY_MS = 100;

export class AgentProcessService {
  readonly #needs: AgentProcessNeeds;
  readonly #system: ProcessSystem;

  constructor(needs: AgentProcessNeeds) {
    this.#needs = needs;
    this.#system = needs.system ?? { ...createProcTreeSys(), isRunning, processStarts };
  }

  /** Of other accounts only what still runs. */
  async list(): Promise<readonly AgentProcess[]> {
    // An unreadable table shows as an empty list here, whereas `runningForSession` passes the
    // difference on.
    const own = await this.#describe(readTable(this.#needs.agentHome()) ?? []);
    const others = await Promise.all(
      this.#otherHomes().map(async ({ key, home }) => {
        const found = await this.#describe(readTable(home) ?? [], true);
        // The prefix makes the id one that `stop` can trace back to this home, and keeps it apart
        // from an equal id of our own.
        return found.map((process) => ({ ...process, id: `${OTHER_ACCOUNT}${key}:${process.id}` }));
      }),
    );
    return [...own, ...others.flat()];
  }

  /**
   * What this session has started since then, in milliseconds since 1970, and what still runs of it. Nothing when that
   * can't be told at the moment.
   */
  runningForSession(sessionId: string, since: number): readonly RunningProcess[] | undefined {
    // An entry without a start counts as begun at 0 and so drops out for any recent `since`. With
    // `since` at 10,000 ms, a start of 8 s is still taken and one of 7 s isn't.
    return readTable(this.#needs.agentHome())
      ?.filter((entry) => entry.sessionId === sessionId && !entry.isElsewhere && !entry.isService)
      .filter(({ startedAt = 0 }) => startedAt * 1000 >= since - SINCE_TOLERANCE_MS)
      .filter(({ pid }) => this.#system.isRunning(pid))
      .map(({ id, command }) => ({ id, command }));
  }

  /**
   * Looks the entry up again by its id, so a caller can't name a bare pid. The checks come before
   * `#end`, which proves nothing itself; each of them returns before anything is signalled. A
   * process that no longer runs is a success with a message.
   */
  async stop(id: string): Promise<ProcessStopResult> {
    const named = this.#homeOf(id);
    if (!named) return refused(t('进程标识无效'));
    const entry = readTable(named.home)?.find((known) => known.id === named.id);
    if (!entry) return refused(t('未找到该后台进程，可能已经结束'));
    if (entry.isElsewhere) return refused(t('该进程运行在隔离环境中，无法从本机结束'));
    const { pid } = entry;
    if (this.#isProtected(pid)) return refused(t('拒绝结束受保护的系统进程或本应用进程'));
    if (!this.#system.isRunning(pid)) return { ok: true, message: t('进程已经结束') };
    const starts = await this.#system.processStarts([pid]);
    const isSame = isSameProcess(entry, starts.get(pid));
    // Undecided must be told apart from false, as `!isSame` would cover both: either way nothing
    // is signalled, but people learn a different reason.
    if (isSame === undefined) return refused(t('无法确认进程身份，为避免误结束其他程序已放弃操作'));
    if (!isSame) return refused(t('该进程号已被系统分配给其他程序，原进程已结束，未做任何操作'));
    return this.#end(pid);
  }

  /**
   * Expects a pid whose identity `stop` has just confirmed. On Windows the whole tree is ended in
   * one step; elsewhere SIGTERM comes first, and SIGKILL follows if anything is left after 3
   * seconds.
   */
  async #end(pid: number): Promise<ProcessStopResult> {
    const { kill, listProcsSoon, platform, selfPid, taskkillTreeSoon } = this.#system;
    if (platform === 'win32') {
      await taskkillTreeSoon(pid);
      return (await this.#areGone([pid], END_GRACE_MS)) ? { ok: true } : refused(t('结束进程失败，可能需要管理员权限'));
    }
    // The processes are listed before the first signal: once a parent has ended, its children get
    // another parent and can't be found through it any more.
    const rows = await listProcsSoon();
    // Pid 20 leads its group if its pgid is 20. If our own pgid is 20 as well, the group is not
    // signalled as a whole, since that would end this application too.
    const groupOf = (member: number) => rows.find((row) => row.pid === member)?.pgid;
    // A busy system may not list them in time; it always knows whether there is such a group.
    const leadsGroup =
      rows.length > 0 ? groupOf(pid) === pid && groupOf(selfPid) !== pid : this.#system.isRunning(-pid);
    // Descendants may have moved to other groups, so they are signalled singly as well. This
    // application can be among them and is taken out.
    const pids = [pid, ...collectDescendants(rows, pid)].filter((member) => !this.#isProtected(member));
    const signal = (name: NodeJS.Signals) => {
      // A negative target reaches every process of the group, including members that aren't
      // descendants.
      for (const target of [...(leadsGroup ? [-pid] : []), ...pids]) {
        try {
          kill(target, name);
        } catch {
          // It has ended already, or the wait tells that it hasn't.
        }
      }
    };
    signal('SIGTERM');
    // Here every listed pid has to be gone, so a child that ignores SIGTERM brings on SIGKILL even
    // when its parent has ended. After SIGKILL only the process itself decides the answer.
    if (await this.#areGone(pids, END_GRACE_MS)) return { ok: true };
    signal('SIGKILL');
    return (await this.#areGone([pid], KILL_WAIT_MS)) ? { ok: true } : refused(t('结束进程失败，可能需要更高权限'));
  }

  async #areGone(pids: readonly number[], withinMs: number): Promise<boolean> {
    // A monotonic clock, so that a change of the system time neither shortens nor prolongs the
    // wait. The pids are looked at before the deadline is, so those already gone are confirmed
    // without any delay.
    const deadline = performance.now() + withinMs;
    while (pids.some((pid) => this.#system.isRunning(pid))) {
      if (performance.now() >= deadline) return false;
      await wait(LOOK_EVERY_MS);
    }
    return true;
  }

  async #describe(table: readonly TableEntry[], otherAccount = false): Promise<readonly AgentProcess[]> {
    const here = table.filter(({ isElsewhere }) => !isElsewhere);
    // Start times are asked only for pids that run, and once for each pid even if several entries
    // share it.
    const alive = new Set(here.map(({ pid }) => pid).filter((pid) => this.#system.isRunning(pid)));
    const starts = await this.#system.processStarts([...alive]);
    const conversations = otherAccount ? new Map<string, string>() : await this.#conversationsOf(here);
    return here.flatMap((entry) => {
      const { id, pid, command, cwd, ownerPid, sessionId = '', startedAt } = entry;
      // An undecided identity still shows as running, because only a proven mismatch means that
      // the pid now belongs to another program. `stop` is stricter and refuses in that case.
      const runs = alive.has(pid) && isSameProcess(entry, starts.get(pid)) !== false;
      if (otherAccount && !runs) return [];
      return present<AgentProcess>({
        id,
        pid,
        command,
        cwd,
        startedAt: startedAt && Math.round(startedAt * 1000),
        status: runs ? 'running' : 'exited',
        conversationId: conversations.get(sessionId),
        leftover: (runs && ownerPid !== undefined && !this.#system.isRunning(ownerPid)) || undefined,
        otherAccount: otherAccount || undefined,
      });
    });
  }

  async #conversationsOf(table: readonly TableEntry[]): Promise<ReadonlyMap<string, string>> {
    const sessions = new Set(table.flatMap(({ sessionId }) => sessionId ?? []));
    const found = await Promise.all(
      [...sessions].map(async (session) => {
        // Each failure is caught on its own, so a session that can't be looked up only lacks its
        // conversation and doesn't fail the whole list.
        const conversation = await this.#needs.conversationOf(session).catch(() => undefined);
        return conversation ? [[session, conversation] as const] : [];
      }),
    );
    return new Map(found.flat());
  }

  #otherHomes(): readonly OtherHome[] {
    const seen = new Set<string>();
    return (this.#needs.otherHomes?.() ?? []).filter(({ key, home }) => {
      // Our own home is left out, or its processes would be listed twice. This has to be worked
      // out before the key is added to `seen`. The first entry with a key decides, even if it is
      // itself turned down.
      const isNew = accountKey.test(key) && home !== '' && home !== this.#needs.agentHome() && !seen.has(key);
      seen.add(key);
      return isNew;
    });
  }

  /**
   * Splits "acct:bob:p31" into bob's home and "p31"; an id without the prefix belongs to our own
   * home. An unknown account gives undefined, but a missing home of our own is passed on and ends
   * in `stop` as a process not found.
   */
  #homeOf(id: string): { readonly home: string | undefined; readonly id: string } | undefined {
    if (id === '' || id.length > MAX_PREFIXED_ID) return undefined;
    const [, key, rest = ''] = /^acct:([^:]+):(.*)$/s.exec(id) ?? [];
    const isOther = id.startsWith(OTHER_ACCOUNT);
    const home = isOther ? this.#otherHomes().find((other) => other.key === key)?.home : this.#needs.agentHome();
    const own = isOther ? rest : id;
    return own === '' || own.length > MAX_ID || (isOther && !home) ? undefined : { home, id: own };
  }

  /** The system's first processes, ourselves and whoever started us. */
  #isProtected(pid: number): boolean {
    // Zero and negative numbers are covered as well: as targets of a signal they would mean whole
    // process groups.
    return pid < 2 || pid === this.#system.selfPid || pid === this.#system.parentPid;
  }
}

const refused = (message: string): ProcessStopResult => ({ ok: false, message });

/** Names them to people and agents. */
export const describeTurnProcesses = (processes: readonly Pick<RunningProcess, 'command'>[]): string =>
  processes.map(({ command }) => `\`${command}\``).join(t('、'));

/** Nothing when the system says too little. */
function isSameProcess({ pidCreateTime, startedAt }: TableEntry, start: ProcessStart | undefined): boolean | undefined {
  if (!start) return undefined;
  const { epochSec, ticks } = start;
  // A stored 500 is far below the limit and is compared with the ticks, where 501 matches and 502
  // doesn't. If the system gives no ticks the answer stays open; `startedAt` isn't tried instead.
  if (pidCreateTime !== undefined && pidCreateTime < FIRST_EPOCH_TIME) {
    return ticks === undefined ? undefined : Math.abs(pidCreateTime - ticks) <= 1;
  }
  // A creation time takes precedence over `startedAt`, which is used only when there is none.
  if (pidCreateTime !== undefined) return Math.abs(pidCreateTime - epochSec) <= CREATED_TOLERANCE_S;
  return startedAt === undefined ? undefined : Math.abs(startedAt - epochSec) <= STARTED_TOLERANCE_S;
}

function readTable(home: string | undefined): readonly TableEntry[] | undefined {
  // Of entries with the same id the first one counts, so `list` and `stop` mean the same process
  // by it. `add` returns the set, which is truthy and keeps the entry.
  const seen = new Set<string>();
  return readRegisteredProcesses(home)
    ?.flatMap((stored) => entryOf(stored) ?? [])
    .filter(({ id }) => !seen.has(id) && seen.add(id));
}

function entryOf(stored: Loose): TableEntry | undefined {
  const id = text(stored.session_id);
  // A long id is dropped and not cut, since two cut ids could become equal; a command may be cut
  // because nothing here is looked up by it. An entry without a scope counts as running on this
  // machine.
  if (id === '' || id.length > MAX_ID) return undefined;
  const sessionId = text(stored.conversation_session_id);
  return present<TableEntry>({
    id,
    pid: number(stored.pid),
    command: text(stored.command).slice(0, MAX_COMMAND),
    cwd: text(stored.cwd) || undefined,
    startedAt: finiteNumber(stored.started_at),
    pidCreateTime: finiteNumber(stored.pid_create_time),
    sessionId: sessionId.length > MAX_ID ? undefined : sessionId || undefined,
    ownerPid: finiteNumber(record(stored.owner).pid),
    isElsewhere: text(stored.pid_scope, 'host') !== 'host',
    isService: list(stored.watch_patterns).length > 0,
  });
}
