// Does the steps of a run without a model: a test says what each employee answers. Transcripts, files and cards are real.

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../../../base/log/log.ts';
import type { TaskRunNews } from '../../../../bridge/requests/taskRuns.ts';
import { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { ApprovalEngine } from '../../../../core/approvals/ruleEngine.ts';
import { RunMasking } from '../../../../core/company-data/masking.ts';
import { resolveRoleById } from '../../../conversations/roles/resolveRole.ts';
import { TranscriptStore } from '../../../conversations/transcripts/transcriptStore.ts';
import type { WorkflowDefinition } from '../../../workflow/document/definition.ts';
import type { HumanDecision } from '../../../workflow/engine/executors.ts';
import { WorkflowTools } from '../../../workflow/tools/register.ts';
import type { RoleTurnRequest, RoleTurnResult } from '../../../workflow/turns/turn.ts';
import type { NodeNeeds } from '../needs.ts';
import type { GroupRelayOptions } from '../options.ts';

/** What an employee answers, and what it did for that. */
export type Script = (
  request: RoleTurnRequest,
) => string | Partial<RoleTurnResult> | Promise<string | Partial<RoleTurnResult>>;

/**
 * Makes a turn out of a script. A plain string stands for a reply without tool calls, and a script
 * that throws fails the turn before any progress is reported.
 */
export const scriptedTurn =
  (script: Script): NodeNeeds['runRoleTurn'] =>
  async (request) => {
    const answer = await script(request);
    const { text = '', toolCalls = [], ...rest } = typeof answer === 'string' ? { text: answer } : answer;
    // The whole reply is reported as progress once before it is returned, so callers go through
    // the same steps as with a reply that grows.
    request.onProgress?.({ text, ...(toolCalls.length > 0 && { toolCalls }) });
    return { text, toolCalls, ...rest };
  };

/**
 * What a test passes in comes last and replaces the default of that name as a whole; nothing
 * within it is merged. A test that gives its own workflowTools therefore has none of the
 * registered ones.
 */
export function scriptedNeeds(script: Script, more: Partial<NodeNeeds> = {}): NodeNeeds {
  // Every call gets a folder of its own, so the transcripts of two tests don't mix although both
  // use the same session id.
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'scripted-run-')));
  return {
    runRoleTurn: scriptedTurn(script),
    transcripts: new TranscriptStore({ scope, log: silentLog }),
    // The loader finds no role, so tests can use ids such as writer without defining them.
    resolveRoleById: (roleId) => resolveRoleById({ roleLoader: { get: () => undefined }, log: silentLog }, roleId),
    resolveBrainForRole: () => ({ provider: 'practice', model: 'practice' }),
    modelTiers: { tierModel: () => undefined, tierFallbackModel: () => undefined },
    connectors: { list: () => [], usableIds: () => [] },
    mcpFunnel: {
      runMcpFunnelSync: () => ({ routable: false, stage: 'skipped', confidence: 0, picks: [], recalled: [] }),
    },
    runTraces: { load: async () => undefined },
    modeOf: () => 'craft',
    ownEngine: () => undefined,
    workflowTools: new WorkflowTools(),
    masking: new RunMasking(() => null),
    approvalRules: new ApprovalEngine(),
    approvalGate: { requestApproval: async () => false },
    log: silentLog,
    ...more,
  };
}

export interface ScriptedRun {
  readonly options: GroupRelayOptions;
  /**
   * Both lists are filled while the run goes on, so a test can watch them for a card before the
   * run has ended.
   */
  readonly events: TaskRunNews[];
  /** Cards as they came, which `person` has answered. */
  readonly cards: (TaskRunNews & { readonly kind: 'human-confirm-requested' })['humanConfirm'][];
}

/** `person` answers each card at once; nothing leaves it open. */
export function scriptedRun(
  workflow: WorkflowDefinition,
  person: (question: string) => boolean | HumanDecision | undefined = () => undefined,
  more: Partial<GroupRelayOptions> = {},
): ScriptedRun {
  const events: TaskRunNews[] = [];
  const cards: ScriptedRun['cards'] = [];
  // The overrides come last here too. A test that replaces emitEvent has to record the news
  // itself, or events and cards miss it.
  const options: GroupRelayOptions = {
    ...{ groupSessionId: 'group', conversationId: 'conv-task', triggerMessage: '写一份周报', transcriptFrom: 0 },
    workingDirectory: mkdtempSync(join(tmpdir(), 'scripted-run-')),
    connectorDirectory: false,
    workflow,
    runId: () => 'run',
    resolveRoleName: (roleId) => roleId,
    // A card has to be announced before its resolver is registered, because the resolver takes the
    // question from the newest card.
    emitEvent: (news) => {
      events.push(news);
      if (news.kind === 'human-confirm-requested') cards.push(news.humanConfirm);
    },
    // Lines join the same list as the other news, which keeps their order among the deltas.
    onUtterance: (utterance) => events.push({ kind: 'utterance', utterance }),
    registerHumanConfirmResolver: (_key, resolve) => {
      const answer = person(cards.at(-1)?.question ?? '');
      // The answer waits for a microtask, so that the caller has its undo function in hand before
      // the card is resolved. With undefined the card stays open.
      if (answer !== undefined) queueMicrotask(() => resolve(answer));
      return () => {};
    },
    registerActiveSession: () => {},
    unregisterActiveSession: () => {},
    registerRerunAbort: () => {},
    unregisterRerunAbort: () => {},
    turnGovernance: () => ({}),
    onUnattended: () => {},
    ...more,
  };
  return { options, events, cards };
}
