// Makes agents run the application's hooks: their settings name a small program in their home, which reads beside it what
// is to run. Nothing is written that stands there already.

import { chmodSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  APPROVED_HOOKS,
  type ApprovedHooks,
  type HookEntry as ConfigEntry,
  DESKTOP_HOOK_MARK,
  DESKTOP_HOOKS,
  type HookMoment,
} from '../../../agent/contract.ts';
import { canonicalJson } from '../../base/canonicalJson.ts';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { literally } from '../../base/literally.ts';
import { isRecord, jsonIn, type Loose, list, record, text } from '../../base/loose.ts';
import type { HookRun, WorkHookEvent } from '../../bridge/requests/hooks.ts';
import {
  ensureQuorvaneVetoHookTimeout,
  vetoHookLimitSecondsOf,
  writeQuorvaneConfigTopLevelBlock,
} from '../../core/models/agentHome/blocks.ts';
import { isConfigError, readQuorvaneConfigDocument } from '../../core/models/agentHome/configFile.ts';
import { isWorkEvent } from './hookDef.ts';
import type { HookEntry, HookMessages, RunnerSpecification } from './hookRunner.ts';
import { agentCommand, wrapperFor } from './wrapper.ts';

/**
 * wantedEntries walks this table, so an event without a row would not reach the agent; the Record
 * type demands a row for each WorkHookEvent.
 */
const MOMENTS: Readonly<Record<WorkHookEvent, HookMoment>> = {
  'pre-tool-use': 'pre_tool_call',
  'post-tool-use': 'post_tool_call',
  'permission-request': 'permission_request',
  'subagent-start': 'subagent_start',
  'subagent-stop': 'subagent_stop',
};

/**
 * In seconds, unlike the deadlines below. 300 s lies above the runner's 280 s and 285 s, so its
 * answer can arrive before the agent's limit ends.
 */
const AGENT_ENTRY_TIMEOUT_S = 300;
const TOOL_CACHE_ENTRY_TIMEOUT_S = 5;
const RUNNER_DEADLINE_MS = 280_000;
const APPROVAL_DEADLINE_MS = 285_000;
const VETO_HOOK_TIMEOUT_MARGIN_S = 15;
const VETO_HOOK_EARLY_EXIT_MS = 5000;

export interface ConnectorLevels {
  readonly approval: string;
  readonly tools?: ReadonlyMap<string, string>;
}

export interface AgentSync {
  readonly agentHome: string;
  readonly entries: readonly HookEntry[];
  readonly messages: HookMessages;
  /** The Node that runs them. */
  readonly runtime: string;
  /** For agents that don't ask the approval gate themselves. */
  readonly connectorApprovals?: readonly ConnectorLevels[];
  readonly toolPolicy?: { readonly matcher: string; readonly ask: boolean } | undefined;
  /** `keepOnly`: only where it is registered already. */
  readonly toolCache?: { readonly matcher: string; readonly keepOnly: boolean } | undefined;
  readonly platform?: NodeJS.Platform;
}

export interface AgentSyncResult {
  readonly configChanged: boolean;
  /** The agent's settings are damaged: nothing was registered. */
  readonly configUnreadable: boolean;
  readonly events: readonly HookMoment[];
}

/** Joined code lies beside this file under another ending. */
const runnerSource = fileURLToPath(new URL('./hookRunner.ts', import.meta.url));
/**
 * A plain `.ts` becomes `.mts`, so that Node takes the lone copy for an ES module without a
 * package.json; other endings stay. The name must begin with `hook-runner.`, because the runner
 * acts as a program only under such a name.
 */
const runnerName = `hook-runner${extname(runnerSource) === '.ts' ? '.mts' : extname(runnerSource)}`;

/**
 * The files come first, then the settings that name them, then the approvals, so a registered
 * command finds its program in place. With unreadable settings the files are still renewed, but
 * nothing is registered or approved.
 */
export function syncAgentHooks(sync: AgentSync): AgentSyncResult {
  const { agentHome, connectorApprovals = [], messages, platform = process.platform, runtime, toolPolicy } = sync;
  const folder = join(agentHome, DESKTOP_HOOKS);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const wrapper = wrapperFor({ platform, runtime, runnerName });
  writeIfChanged(join(folder, runnerName), readFileSync(runnerSource, 'utf8'), 0o644);
  writeIfChanged(join(folder, wrapper.name), wrapper.text, 0o755);
  rmSync(join(folder, wrapper.otherName), { force: true });

  const config = readQuorvaneConfigDocument(agentHome) ?? undefined;
  const current = record(config?.hooks);
  // Hooks of a chat's own moments stay out, since the agent has no entry for them. Disabled and
  // unconfirmed ones do go into hooks.json; the runner skips them itself.
  const hooks = sync.entries.filter(({ def }) => isWorkEvent(def.event));
  // Must precede the specification, whose deadlines depend on the timeouts of these entries.
  const wanted = wantedEntries({ ...sync, entries: hooks }, current, (kind) =>
    agentCommand(join(folder, wrapper.name), kind, platform),
  );
  // The runner reads this at each start. `tools` becomes a plain object because JSON.stringify
  // writes a Map as `{}`.
  const specification: RunnerSpecification = {
    version: 1,
    ...budgetFor(agentHome, config, wanted.get('pre_tool_call') ?? []),
    messages,
    hooks,
    connectorApprovals: connectorApprovals.map(({ tools, ...one }) => ({
      ...one,
      tools: Object.fromEntries(tools ?? []),
    })),
    toolPolicy: { enabled: toolPolicy !== undefined, ask: toolPolicy?.ask === true },
  };
  writeIfChanged(join(folder, 'hooks.json'), JSON.stringify(specification, null, 2), 0o600);
  if (!config) return { configChanged: false, configUnreadable: true, events: [] };

  const merged = mergeHooksBlock(config.hooks, wanted);
  const configChanged = canonicalJson(merged) !== canonicalJson(config.hooks);
  try {
    if (configChanged) writeQuorvaneConfigTopLevelBlock(agentHome, 'hooks', merged);
  } catch (error) {
    if (isConfigError(error, 'corrupt')) return { configChanged: false, configUnreadable: true, events: [] };
    throw error;
  }
  // Also runs when the block was unchanged, so approvals lost meanwhile come back.
  approve(join(agentHome, APPROVED_HOOKS), wanted);
  return { configChanged, configUnreadable: false, events: [...wanted.keys()] };
}

type Wanted = ReadonlyMap<HookMoment, readonly ConfigEntry[]>;

function wantedEntries(
  { connectorApprovals = [], entries, toolCache, toolPolicy }: AgentSync,
  current: Loose,
  commandOf: (kind: string) => string,
): Wanted {
  const entryFor = (kind: string, timeout = AGENT_ENTRY_TIMEOUT_S, matcher = ''): ConfigEntry => ({
    command: commandOf(kind),
    ...(matcher && { matcher }),
    timeout,
  });
  const wanted = new Map<HookMoment, ConfigEntry[]>();
  for (const [event, moment] of Object.entries(MOMENTS)) {
    // What nobody has confirmed needn't cost a moment at each call.
    const hooks = entries.filter(
      ({ def, managed, trustedHash }) => def.enabled && def.event === event && (managed || trustedHash !== null),
    );
    // One entry serves all hooks of an event: the command carries the event's name, and the runner
    // picks the hooks and runs them one after the other.
    if (hooks.length > 0) wanted.set(moment, [entryFor(event, AGENT_ENTRY_TIMEOUT_S, toolsOf(hooks))]);
  }
  // A connector on 'auto' still needs the gate when one of its tools has another level.
  const needsApproval = connectorApprovals.some(
    ({ approval, tools }) => approval !== 'auto' || [...(tools?.values() ?? [])].some((level) => level !== 'auto'),
  );
  // Compares the whole command, so with `keepOnly` the entry survives only where the same wrapper
  // call is registered already.
  const isCached = list(current.pre_tool_call).some((entry) => record(entry).command === commandOf('tool-cache'));
  const beforeCalls = [
    ...(wanted.get('pre_tool_call') ?? []),
    // The agent compares whole names: this takes those with one underscore as well.
    ...(needsApproval ? [entryFor('connector-approval', AGENT_ENTRY_TIMEOUT_S, 'mcp_.*')] : []),
    ...(toolPolicy?.matcher ? [entryFor('tool-policy', AGENT_ENTRY_TIMEOUT_S, toolPolicy.matcher)] : []),
    ...(toolCache?.matcher && (isCached || !toolCache.keepOnly)
      ? [entryFor('tool-cache', TOOL_CACHE_ENTRY_TIMEOUT_S, toolCache.matcher)]
      : []),
  ];
  // This replaces the list from the loop above, so `beforeCalls` has to begin with what was there.
  if (beforeCalls.length > 0) wanted.set('pre_tool_call', beforeCalls);
  return wanted;
}

/** As the agent compares names of tools; empty for all of them. */
function toolsOf(hooks: readonly HookEntry[]): string {
  if (hooks.some(({ def }) => !def.toolMatcher)) return '';
  const patterns = hooks.flatMap(({ def }) => def.toolMatcher ?? []);
  // `['Bash', 'mcp_*']` gives `(?i:Bash|mcp_.*)`. Ignoring case agrees with matchesTool in the
  // runner, which checks again for each hook; a narrower expression here would keep hooks from
  // being asked.
  const expressions = patterns.map((pattern) => pattern.split('*').map(literally).join('.*'));
  return `(?i:${[...new Set(expressions)].join('|')})`;
}

function budgetFor(home: string, config: Loose | undefined, beforeCalls: readonly ConfigEntry[]) {
  const longest = Math.max(0, ...beforeCalls.map(({ timeout = 0 }) => timeout));
  if (longest === 0) return runnerBudgetForVetoLimit(Number.POSITIVE_INFINITY);
  let limit = vetoHookLimitSecondsOf(config ?? {});
  // With an entry of 300 s this asks for 315 s, which leaves both deadlines at their full 280 s
  // and 285 s.
  const needed = longest + VETO_HOOK_TIMEOUT_MARGIN_S;
  try {
    // The new limit counts only when this call returns true; after a failure or without settings
    // the deadlines follow the old one.
    if (config && ensureQuorvaneVetoHookTimeout(home, needed)) limit = needed;
  } catch {
    // The hooks have to be quicker then.
  }
  return runnerBudgetForVetoLimit(limit);
}

/** The runner answers before the agent gives up on it. */
export function runnerBudgetForVetoLimit(limitSeconds: number) {
  // Zero, negative, NaN and infinite limits count as no limit; the negated comparison is what
  // catches NaN.
  if (!(limitSeconds > 0) || !Number.isFinite(limitSeconds)) {
    return { deadlineMs: RUNNER_DEADLINE_MS, approvalDeadlineMs: APPROVAL_DEADLINE_MS };
  }
  // With 60 s, `cap` is 55,000 ms: approvals get 55,000 and hooks 50,000. With 4 s, `cap` is
  // -1000, and the floors give 3000 and 2000.
  const cap = Math.floor(limitSeconds * 1000) - VETO_HOOK_EARLY_EXIT_MS;
  return {
    deadlineMs: Math.min(RUNNER_DEADLINE_MS, Math.max(2000, cap - VETO_HOOK_EARLY_EXIT_MS)),
    approvalDeadlineMs: Math.min(APPROVAL_DEADLINE_MS, Math.max(3000, cap)),
  };
}

/**
 * Ownership is judged by the command's text alone. A command of ours without the mark would pass
 * for a person's own: it would be kept and registered once more at each sync.
 */
const isOurs = (entry: unknown) => text(record(entry).command).includes(DESKTOP_HOOK_MARK);

/** People's own entries keep their place before ours. */
function mergeHooksBlock(current: unknown, wanted: Wanted): Loose | undefined {
  // A copy, since the caller compares the result with the old block; changing that in place would
  // hide the difference.
  const block: Record<string, unknown> = { ...record(current) };
  for (const [moment, entries] of Object.entries(block)) {
    if (!Array.isArray(entries) || !entries.some(isOurs)) continue;
    const others = entries.filter((entry) => !isOurs(entry));
    if (others.length > 0) block[moment] = others;
    else delete block[moment];
  }
  for (const [moment, entries] of wanted) block[moment] = [...list(block[moment]), ...entries];
  // An empty block that was there stays, so it isn't taken for a change; where none was and
  // nothing is wanted, none appears.
  return Object.keys(block).length > 0 || isRecord(current) ? block : undefined;
}

function approve(file: string, wanted: Wanted): void {
  const written = readIfThere(file);
  // A missing file starts empty; content that isn't an object is left untouched rather than
  // overwritten.
  const stored = written === undefined ? {} : jsonIn(written);
  if (!isRecord(stored)) return;
  const approvals = list(stored.approvals);
  const pairs = [...wanted].flatMap(([event, entries]) => entries.map(({ command }) => ({ event, command })));
  const isPair = (approval: unknown, { command, event }: { command: string; event: string }) =>
    record(approval).event === event && record(approval).command === command;
  // Approvals of others stay; ours go once no wanted entry has the same moment and command.
  const kept = approvals.filter((approval) => !isOurs(approval) || pairs.some((pair) => isPair(approval, pair)));
  const missing = pairs.filter((pair) => !kept.some((approval) => isPair(approval, pair)));
  if (kept.length === approvals.length && missing.length === 0) return;
  // Cuts the milliseconds: `03:04:05.678Z` becomes `03:04:05Z`.
  const approvedAt = new Date().toISOString().replace(/\.\d+Z$/, 'Z');
  const added: ApprovedHooks['approvals'] = missing.map((pair) => ({
    ...pair,
    approved_at: approvedAt,
    script_mtime_at_approval: null,
  }));
  writeFileAtomicSync(file, JSON.stringify({ ...stored, approvals: [...kept, ...added] }, null, 2));
}

function readIfThere(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}

function writeIfChanged(file: string, content: string, mode: number): void {
  if (readIfThere(file) === content) {
    try {
      chmodSync(file, mode);
    } catch {
      // It belongs to somebody else, and says what it should.
    }
    return;
  }
  // After a power cut the next start writes it anew.
  writeFileAtomicSync(file, content, { mode, fsync: false });
  // What the system takes from a new file's rights.
  chmodSync(file, mode);
}

/** Oldest first. */
export function readAgentRuns(agentHome: string, limit: number): readonly HookRun[] {
  // The runner appends here, so the last lines are the newest. A limit of 0 still takes one line,
  // since slice(-0) would return them all. Lines without a usable run are dropped after that cut,
  // so fewer than `limit` may come back.
  const lines = (readIfThere(join(agentHome, DESKTOP_HOOKS, 'runs.jsonl')) ?? '').split('\n').filter(Boolean);
  return lines
    .slice(-Math.max(1, limit))
    .map((line) => record(jsonIn(line)))
    .filter(({ hookId, startedAt }) => typeof hookId === 'string' && typeof startedAt === 'number')
    .map((run) => run as unknown as HookRun);
}
