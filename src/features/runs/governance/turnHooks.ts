// Accompanies an employee's turn in a run's step: counts what it uses, reminds it when it strays or runs in circles, and has
// people asked before it acts on the world outside.

import { isAbsolute } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import {
  type ConnectorToolPolicy,
  type ConsequenceClass,
  classifyConsequence,
  connectorToolRelief,
} from '../../../core/approvals/call/consequence.ts';
import { writePaths } from '../../../core/approvals/call/writtenPaths.ts';
import type { PermissionRequestPayload } from '../../../core/engines/protocol/permissionRequest.ts';
import type { ToolUse } from '../../../core/engines/protocol/toolCalls.ts';
import type { RuntimeEvent } from '../../../core/engines/sessionEvents.ts';
import type { RoutingEvents } from '../../skills/routing/events.ts';
import { toolsetOfTool } from '../../workflow/toolsets.ts';
import type {
  CreateTurnHooks,
  DeliveredTurn,
  DeliveryDecision,
  GovernedTurnFields,
  PermissionDecision,
  TurnBlock,
  TurnGovernanceHooks,
  TurnIo,
  TurnScope,
} from '../../workflow/turns/turnHooks.ts';
import type { NodeAttempt } from './attempt.ts';
import { DegradeChain } from './degrade.ts';
import { decideDelivery } from './delivery.ts';
import { externalCalls } from './externalCalls.ts';
import { NODE_MAX_STEPS, NODE_TIME_GRACE_MS, NODE_TOOL_CALLS_GRACE } from './limits.ts';
import { limitsOf, TurnMeter, zeroMeter } from './meter.ts';
import { OffPlanCounter } from './offPlan.ts';
import { reminders } from './reminders.ts';
import type { RunGovernance } from './runGovernance.ts';
import type { MeterRecord } from './state.ts';
import { answerFrom, TAKES_ANSWERS } from './toolCache.ts';
import { blocksFor, type TurnBlockNeeds } from './turnBlocks.ts';
import { usageText } from './usage.ts';

export { lookupToolCache } from './toolCache.ts';

export interface TurnHookNeeds extends TurnBlockNeeds {
  readonly skillEvents: Pick<RoutingEvents, 'recordSkillToolUse'>;
  /** What people decided on a connector's tool; nothing for other tools. */
  connectorToolPolicy(toolName: string): ConnectorToolPolicy | undefined;
  readonly log: Pick<Log, 'warn'>;
  readonly now?: () => number;
}

/**
 * The governance belongs to the run and is shared by its turns, while each scope gets a
 * GovernedTurn with its own flags, reminders and open requests.
 */
export const composeTurnGovernance =
  (needs: TurnHookNeeds, governance: RunGovernance): CreateTurnHooks =>
  (scope) =>
    new GovernedTurn(needs, governance, scope);

type ToolEnd = Parameters<NonNullable<TurnGovernanceHooks['onToolResult']>>[0];

/** Also of steps that have no attempt of their own, such as teams: their turns are counted one by one. */
class GovernedTurn implements TurnGovernanceHooks {
  readonly #needs: TurnHookNeeds;
  readonly #governance: RunGovernance;
  readonly #scope: TurnScope;
  readonly #attempt: NodeAttempt | undefined;
  /**
   * With an attempt this is the attempt's own record, so its turns add up in one meter and share
   * one limit. Without one, the turn starts from zero.
   */
  readonly #used: MeterRecord;
  readonly #meter: TurnMeter;
  readonly #degrade = new DegradeChain();
  readonly #offPlan: OffPlanCounter;
  readonly #external;
  /** By tool use, while it runs. */
  readonly #reach = new Map<string, ConsequenceClass>();
  /**
   * Keys of code and subject that this turn has already reported.
   */
  readonly #flagged = new Set<string>();
  /** The limits at which the employee was last told to finish, and stopped. */
  readonly #told = { wrapUp: '', cancel: '' };
  /** Calls of this turn whose results are known. */
  readonly #remembered = new Set<string>();
  /**
   * Missing until bind; reminders before that go nowhere, and nothing can be cancelled.
   */
  #io: TurnIo | undefined;
  /**
   * Requests may overlap, so a count is kept instead of a yes or no.
   */
  #openRequests = 0;
  #hasSkippedTool = false;

  constructor(needs: TurnHookNeeds, governance: RunGovernance, scope: TurnScope) {
    this.#needs = needs;
    this.#governance = governance;
    this.#scope = scope;
    this.#attempt = governance.attemptAt(scope.nodeId, scope.runId);
    this.#used = this.#attempt?.meter ?? zeroMeter();
    this.#meter = new TurnMeter(this.#used, needs.now);
    this.#offPlan = new OffPlanCounter(scope.preferredToolsets);
    this.#external = externalCalls((code, text) => this.#flag(code, text), scope.intendsExternal);
  }

  /**
   * Ties the session to the run's tool memory, so that lookups by session id find it, and starts
   * the step's clock.
   */
  bind(io: TurnIo): void {
    this.#io = io;
    answerFrom(this.#governance.toolMemory, io);
    this.#meter.resume();
  }

  turnFields(): GovernedTurnFields {
    const { preferredToolsets, sharedDataDirs } = this.#scope;
    return {
      maxIterations: NODE_MAX_STEPS,
      ...(preferredToolsets.length > 0 && { preferredTools: preferredToolsets }),
      maxToolCalls: Math.max(1, limitsOf(this.#used).tools - this.#used.tools),
      externalActions: 'ask',
      ...(sharedDataDirs.length > 0 && { extraWritableRoots: sharedDataDirs }),
    };
  }

  ephemeralBlocks(): Promise<readonly TurnBlock[]> {
    return blocksFor(this.#needs, this.#scope, this.#governance.toolMemory, this.#attempt?.anchor);
  }

  onToolUse(use: ToolUse): void {
    const { parentToolUseId, toolInput: input, toolName, toolset, toolUseId } = use;
    // A call told a second time ends here, before it could be recorded, counted as straying or
    // checked against the limits again.
    if (!this.#meter.noteToolUse(toolUseId, parentToolUseId)) return;
    if (parentToolUseId) {
      this.#publish();
      return;
    }
    const { nodeId, runId, writableRoot } = this.#scope;
    this.#needs.skillEvents.recordSkillToolUse({ toolName, input, source: 'node', ...(runId && { runId }), nodeId });
    const { cls } = classifyConsequence({ ...use, writableRoot });
    this.#reach.set(toolUseId, cls);
    // Reading is free: only calls that do more than read can count as straying from the plan.
    if (cls !== 'read' && this.#offPlan.onCall(toolUseId, toolName, toolset).remind) this.#remindOfPlan();
    this.#checkLimits();
  }

  onToolResult(end: ToolEnd): void {
    const { isError, output, parentToolUseId, toolInput, toolName, toolUseId } = end;
    this.#meter.noteToolResult(parentToolUseId);
    // Results of a helper's calls touch only the meter. They are neither remembered nor counted as
    // failures of the employee's tools.
    if (parentToolUseId) return;
    // What the call itself told of its reach counts for its result.
    const cls = this.#reach.get(toolUseId) ?? classifyConsequence({ toolName, toolInput }).cls;
    this.#reach.delete(toolUseId);
    if (!isError) this.#external.done(toolName, cls);
    // A write is noted even when it failed, since it may have changed something before that; what
    // was read from there must be forgotten. Reads are remembered only when they succeeded.
    if (cls !== 'read') this.#governance.toolMemory.noteWrites(writePaths(toolInput, undefined, toolName));
    else if (!isError) this.#remember(end);
    const failing = this.#degrade.onResult(toolName, isError, output);
    if (failing) {
      this.#steer(failing.steer);
      this.#flag('tool_degraded', toolName);
    }
    if (this.#offPlan.onResult(toolUseId, isError).remind) this.#remindOfPlan();
    this.#checkLimits();
  }

  onRuntimeEvent({ kind }: RuntimeEvent): void {
    if (kind === 'waiting-network') this.#meter.pause();
    else if (kind === 'network-restored') this.#meter.resume();
  }

  /** Waiting for people takes none of the step's time. */
  async decidePermission(request: PermissionRequestPayload): Promise<PermissionDecision> {
    this.#meter.pause();
    // With two requests open, the first answer leaves the count at 1 and the clock stopped; only
    // the second starts it again.
    this.#openRequests += 1;
    const { toolInput, toolName } = request;
    const { intendsExternal, sharedDataDirs, writableRoot } = this.#scope;
    // What people decided on a connector's tool comes before any classification. Marking the tool
    // as allowed keeps its later success from being flagged as unintended.
    if (connectorToolRelief(toolName, toolInput, this.#needs.connectorToolPolicy(toolName))) {
      this.#external.allowed(toolName);
      return 'default';
    }
    const assessment = classifyConsequence({ ...request, permission: request, writableRoot });
    // Stands before the check of intendsExternal, so that a step planned to act outside still has
    // to ask with the stronger note.
    if (assessment.cls === 'destructive') return { decision: 'ask', assessment, note: 'catastrophic' };
    if (assessment.cls !== 'external') {
      // A folder is looked for only when the call reaches outside the writable root.
      const folder = assessment.outsideRoot && namedFolderOf(request, sharedDataDirs);
      return folder ? { decision: 'default', folder } : 'default';
    }
    if (intendsExternal) {
      const reason = t('这一步要在外部执行「{tool}」，请确认', { tool: toolName });
      return { decision: 'ask', assessment, note: 'external_confirm', reason };
    }
    this.#external.allowed(toolName);
    return { decision: 'ask', assessment, note: 'external_unintended' };
  }

  onPermissionSettled(): void {
    // beforeDeliver sets the count to zero, so an answer may arrive after it. That answer must
    // neither push the count below zero nor start the clock again.
    if (this.#openRequests === 0) return;
    this.#openRequests -= 1;
    if (this.#openRequests === 0) this.#meter.resume();
  }

  async beforeDeliver(end: DeliveredTurn): Promise<DeliveryDecision | undefined> {
    this.#openRequests = 0;
    this.#meter.noteDeliver(end.modelCalls);
    this.#publish(true);
    // The failing tool is dealt with first; the result is checked only if the turn isn't sent on
    // without that tool. The clock runs again only when the decision is to continue.
    const decision = this.#withoutFailingTool(end) ?? (await this.#decide(end));
    if (decision?.action === 'continue') this.#meter.resume();
    return decision;
  }

  /** The same tool failed until the agent gave up: once, the employee goes on without it if its step can do so. */
  #withoutFailingTool({ outcome }: DeliveredTurn): DeliveryDecision | undefined {
    const tool = outcome?.exitReason === 'tool_loop_halt' ? this.#degrade.mostFailed() : undefined;
    if (!tool) return undefined;
    const { preferredToolsets } = this.#scope;
    const toolset = toolsetOfTool(tool);
    // A tool can be spared only if its toolset is known and the step prefers others. Without a
    // list of preferred toolsets nothing tells what is needless, so the failure is flagged and the
    // delivery goes on to its check.
    const isNeedless = toolset && preferredToolsets.length > 0 && !preferredToolsets.includes(toolset);
    if (!isNeedless || this.#hasSkippedTool) {
      this.#flag('tool_failed', tool);
      return undefined;
    }
    this.#hasSkippedTool = true;
    this.#flag('non_core_skipped', tool);
    return { action: 'continue', message: reminders.skipTool(tool), dropsText: true };
  }

  /** A step isn't lost because its check failed. */
  async #decide(end: DeliveredTurn): Promise<DeliveryDecision | undefined> {
    try {
      // Turns without an attempt have nothing to check and get no decision.
      return this.#attempt && (await decideDelivery(this.#governance, this.#attempt, end));
    } catch (error) {
      const about = { nodeId: this.#scope.nodeId, error: messageOf(error) };
      this.#needs.log.warn('runGovernance', 'The result of a step could not be checked', about);
      return undefined;
    }
  }

  #checkLimits(): void {
    // Must come first: publishing brings the used time up to date, and the comparisons below read
    // it.
    this.#publish();
    const limits = limitsOf(this.#used);
    // Reminder and stop are each given once per set of limits. If the limits change, the key
    // changes, and both may come again.
    const key = `${limits.tools}:${limits.machineMs}`;
    // An agent that counts by itself ends its turn by itself.
    const counts = this.#io?.supports('max_tool_calls') !== true;
    // Tools are looked at before time, and the first hit names the reason. An agent that counts
    // its calls is exempt from the tool limit only, never from the time limit.
    const over = (tools: number, ms: number) => {
      if (counts && this.#used.tools >= limits.tools + tools) return 'tools';
      return this.#used.machineMs >= limits.machineMs + ms ? 'time' : undefined;
    };
    const kind = over(0, 0);
    if (kind && this.#told.wrapUp !== key) {
      this.#told.wrapUp = key;
      this.#steer(reminders.wrapUp(usageText(kind, this.#used)));
    }
    // Were the limit 80 calls and the grace 15, the reminder would come at 80 and the stop at 95.
    if (over(NODE_TOOL_CALLS_GRACE, NODE_TIME_GRACE_MS) && this.#told.cancel !== key) {
      this.#told.cancel = key;
      this.#io?.cancelTurn();
    }
  }

  #remember({ output, toolInput, toolName, toolUseId }: ToolEnd): void {
    const { nodeId } = this.#scope;
    const known = this.#governance.toolMemory.record({ nodeId, toolUseId, toolName, toolInput, output });
    const isOwn = known !== undefined && this.#remembered.has(known.toolUseId);
    this.#remembered.add(toolUseId);
    // Ends here for a first reading and for one known from another step. What an earlier attempt
    // of this step read passes, so it can bring a reminder but no flag.
    if (known?.nodeId !== nodeId) return;
    // A colleague, or an earlier attempt, may read the same.
    if (isOwn) this.#flag('duplicate_call', toolName, true);
    const { file, ordinal } = known;
    // The reminder points to the saved file, so without one there is nothing to say. Agents that
    // take answers get the result through the lookup instead.
    if (file && this.#io?.supports(TAKES_ANSWERS) !== true) this.#steer(reminders.duplicate({ file, ordinal }));
  }

  #remindOfPlan(): void {
    const { deliverable, goal, nodeName, preferredToolsets } = this.#scope;
    const preferred = preferredToolsets.join('、');
    const recent = this.#offPlan.recentTools().join(', ');
    this.#steer(reminders.offPlan({ preferred, recent, aim: deliverable || goal || nodeName }));
    this.#flag('off_plan', preferred);
  }

  /** A reminder that comes too late is none. */
  #steer(said: string): void {
    this.#io?.steer(said).catch(() => {});
  }

  /** Once in a turn, unless each time counts. */
  #flag(code: string, about: string, isCounted = false): void {
    const key = `${code}:${about}`;
    // Three equal searches therefore leave two duplicate_call flags, while two reminders of the
    // plan leave one off_plan flag.
    if (this.#flagged.has(key) && !isCounted) return;
    this.#flagged.add(key);
    this.#governance.flag(this.#scope.nodeId, code, about);
  }

  #publish(isUrgent = false): void {
    this.#meter.sync();
    this.#governance.publishMeter(this.#scope.nodeId, this.#used, isUrgent);
  }
}

/** The folder for results in which the call writes, if it writes nowhere else. */
function namedFolderOf(request: PermissionRequestPayload, folders: readonly string[]): string | undefined {
  const written = writePaths(request.toolInput, request, request.toolName);
  // A single folder must hold all written paths; writes spread over two named folders get none.
  // Relative paths don't match, and neither does /srv/team/reports/../a.md for /srv/team/reports.
  return folders.find((folder) => written.every((path) => isAbsolute(path) && isPathInside(folder, path)));
}
