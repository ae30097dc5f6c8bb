// A step with all that an employee's turn in it needs, real but for the agent, which plays scripts.

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../../../base/log/log.ts';
import { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { noCompany } from '../../../../core/accounts/companyRules.ts';
import { ApprovalGate } from '../../../../core/approvals/gate/gate.ts';
import { ApprovalEngine } from '../../../../core/approvals/ruleEngine.ts';
import type { SessionProvider } from '../../../../core/engines/provider.ts';
import type { DecisionDetail, SteerOutcome } from '../../../../core/engines/session.ts';
import { brainsOfRoles } from '../../../../core/models/settings/roleBrain.ts';
import { ComingTurns } from '../../../conversations/context/comingTurns.ts';
import { resolveRoleById } from '../../../conversations/roles/resolveRole.ts';
import { OutputCaps } from '../../../conversations/settings/outputCap.ts';
import { RuntimeState } from '../../../conversations/settings/runtimeState.ts';
import { RunningTurns } from '../../../conversations/turns/runningTurns.ts';
import { type Script, ScriptedSession } from '../../../conversations/turns/testing/scriptedSession.ts';
import { type RoleTurnNeeds, runRoleTurn } from '../roleTurn.ts';
import type { RoleTurnRequest } from '../turn.ts';

/**
 * Both the gate's mode lookup and the default tag use this id, so a turn runs under the mode that
 * the runtime state holds for it.
 */
const CHAT = 'conv-00000000-0000-4000-8000-000000000000';

/** What it is told beside its messages. */
class StepAgent extends ScriptedSession {
  /** Of permission requests: the id, whether it was allowed, and why not. */
  readonly answers: unknown[] = [];
  /**
   * Kept in the order they came, also those that met no running turn.
   */
  readonly steered: string[] = [];

  /**
   * The reason becomes a third entry only when there is one: a plain approval of "r1" is kept as
   * ["r1", true]. Whoever answers always hears true, whatever the id.
   */
  override respondToPermission(requestId: string, approved: boolean, detail?: DecisionDetail): boolean {
    this.answers.push([requestId, approved, ...(detail?.reason ? [detail.reason] : [])]);
    return true;
  }

  /**
   * The text is noted first, then the state decides the outcome: "merged" only while the agent is
   * thinking.
   */
  override async steer(text: string): Promise<SteerOutcome> {
    this.steered.push(text);
    return this.getState() === 'thinking' ? 'merged' : 'no-active-turn';
  }

  /**
   * Sets the state after the inherited closing, so that "closed" is the last word.
   */
  override close(): void {
    super.close();
    this.setState('closed');
  }
}

/**
 * A script that only raises the request and doesn't wait; the answer turns up in the agent's
 * `answers`.
 */
export const asks =
  (requestId: string, toolName: string, toolInput: object): Script =>
  (agent) =>
    agent.emit('permissionRequest', { requestId, toolName, toolInput, description: '', riskLevel: 'medium' });

/**
 * Creating and getting a session both give the one agent, so a test finds everything in its
 * `answers` and `steered`, however many turns it runs.
 */
export function openStep(...scripts: readonly Script[]) {
  const agent = new StepAgent(scripts);
  const provider = {
    engineId: agent.engineId,
    create: () => agent,
    get: () => agent,
    close: () => agent.close(),
    cancel: () => agent.cancel(),
  };
  return { agent, ...openStepWith(provider) };
}

/**
 * Each call has its own folder, gate, rules and state, so steps opened side by side don't
 * influence each other.
 */
export function openStepWith(provider: SessionProvider) {
  const folder = mkdtempSync(join(tmpdir(), 'step-'));
  const scope = new AccountScope(folder);
  const gate = new ApprovalGate();
  const events: string[] = [];
  const runtimeState = new RuntimeState({ scope, company: noCompany, log: silentLog });
  // A function, not a value: the mode is read whenever the gate asks, so a test may still change
  // it in `runtimeState` after opening the step.
  gate.configureApprovalGate({ conversationMode: () => runtimeState.getConversationModeState(CHAT).mode });
  const needs: RoleTurnNeeds = {
    approvalGate: gate,
    approvalRules: new ApprovalEngine(),
    runtimeState,
    applyModelOverride: (brain, model) => ({ ...brain, model }),
    comingTurns: new ComingTurns(),
    outputCaps: new OutputCaps(),
    ensureRolesInstalled: async () => {},
    resolveBrainForRole: brainsOfRoles({ appConfig: {}, agentHome: () => folder }),
    // The loader finds no role, so what comes back for an id is the resolver's own answer.
    resolveRoleById: (roleId) => resolveRoleById({ roleLoader: { get: () => undefined }, log: silentLog }, roleId),
    resolveSessionProvider: () => provider,
    runTraces: {
      // Several codes are joined by commas: findings a and b give "flag a,b".
      flag: (_runId, _nodeId, findings) => void events.push(`flag ${findings.map(({ code }) => code)}`),
      noteLlmCall: (_runId, _nodeId, { tokensIn, tokensOut }) => {
        events.push('spent');
        return { tokensIn, tokensOut, costCny: 0 };
      },
      noteSession: () => {},
    },
    toolReports: { onToolExecuted: () => {} },
    turns: new RunningTurns(),
    forgetSession: () => events.push('forgotten'),
    log: silentLog,
  };
  const stop = new AbortController();
  const unattended: string[] = [];
  return {
    events,
    gate,
    needs,
    stop,
    unattended,
    // The tag comes after the request's other fields and is merged field by field: a request with
    // only a `nodeId` in its tag keeps the run, folder and stop signal from here. An
    // `onUnattended` of its own replaces the one that fills `unattended`.
    run: (request: Partial<RoleTurnRequest> = {}) =>
      runRoleTurn(needs, {
        roleId: 'general_assistant',
        inputText: 'Write the report',
        ...request,
        tag: {
          ...{ runId: 'run', nodeId: 'step', conversationId: CHAT, workingDirectory: folder, signal: stop.signal },
          onUnattended: (note) => void unattended.push(note),
          ...request.tag,
        },
      }),
  };
}
