// One turn of an employee in a step of a workflow, from opening its session to the work that it hands in. A stop, or a person who
// wants the step done anew, ends it at any moment, also while the session still opens. Once it has ended, nothing late acts.

import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { CodedError } from '../../../base/codedError.ts';
import { type Loose, present } from '../../../base/loose.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import { registerWorkflowApprovalSession } from '../../../core/approvals/workflowScope.ts';
import { inputBudgetChars } from '../../../core/models/calls/tokenEstimate.ts';
import type { ResolvedBrain } from '../../../core/models/settings/brain.ts';
import { modelReady } from '../../../core/models/settings/startupKey.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import { workFolderDirective } from '../../conversations/roles/directives.ts';
import type { RunningTurns } from '../../conversations/turns/runningTurns.ts';
import type { SingleTurnNeeds } from '../../conversations/turns/singleTurn.ts';
import type { TurnControl } from '../../conversations/turns/turnControl.ts';
import { isStopped, stoppedError } from '../stopped.ts';
import { condenseRolePromptForWorkflowNode } from './rolePrompt.ts';
import { withWorkflowTurn } from './runningTurns.ts';
import { closeCarried, endCarried, runtimeSupports } from './sessionCarry.ts';
import { StepWork, type StepWorkNeeds } from './stepWork.ts';
import type { CarriedSession, RoleTurnRequest, RoleTurnResult } from './turn.ts';

export interface RoleTurnNeeds
  extends StepWorkNeeds,
    Pick<
      SingleTurnNeeds,
      'ensureRolesInstalled' | 'readyForTurn' | 'resolveBrainForRole' | 'resolveRoleById' | 'resolveSessionProvider'
    > {
  /** The same brain with the model that somebody named. */
  readonly applyModelOverride: (brain: ResolvedBrain, model: string) => ResolvedBrain;
  readonly runTraces: Pick<RunTraceRecorder, 'flag' | 'noteLlmCall' | 'noteSession'>;
  readonly turns: Pick<RunningTurns, 'rememberSession'>;
  /** Erases what the agent remembers of a session that nobody goes on with. */
  readonly forgetSession?: (sessionId: string) => unknown;
}

/** For an agent that was broken off in the middle of the step. */
const GO_ON_MESSAGE =
  '你上次做这一步时被打断了。请接着完成，已经做完的部分不要重复，最后给出这一步的完整交付。下面是这一步的任务：';
/** A killed agent goes on from here. */
const REMEMBERS_MID_TURN = 'turn_interruption_record';

/** Rejects on failure, on a stop, and with a `RerunError` when a person wants the step done anew. */
export function runRoleTurn(needs: RoleTurnNeeds, request: RoleTurnRequest): Promise<RoleTurnResult> {
  const { nodeId, registerRerunAbort, runId, unregisterRerunAbort } = request.tag;
  return withWorkflowTurn(
    runId,
    async (control) => {
      if (runId) registerRerunAbort?.(runId, control.handle);
      try {
        return await new RoleTurn(needs, request, control).run();
      } finally {
        if (runId) unregisterRerunAbort?.(runId, control.handle);
      }
    },
    nodeId,
  );
}

class RoleTurn {
  readonly #needs: RoleTurnNeeds;
  readonly #request: RoleTurnRequest;
  readonly #control: TurnControl;
  readonly #ending = new AbortController();
  #opened: CarriedSession | undefined;
  #work: StepWork | undefined;

  constructor(needs: RoleTurnNeeds, request: RoleTurnRequest, control: TurnControl) {
    this.#needs = needs;
    this.#request = request;
    this.#control = control;
    this.#opened = request.carried;
  }

  async run(): Promise<RoleTurnResult> {
    const { keepsSession, tag } = this.#request;
    const stop = () => this.#end(stoppedError());
    tag.signal?.addEventListener('abort', stop, { once: true });
    if (tag.signal?.aborted) stop();
    this.#control.bind({ stop: this.#end, cancel: () => {} });
    try {
      const result = await this.#converse();
      if (keepsSession) return { ...result, carried: this.#opened };
      if (this.#opened) endCarried(this.#opened);
      return result;
    } catch (error) {
      void this.#close(isStopped(error));
      throw error;
    } finally {
      this.#control.markSettled();
      this.#ending.abort();
      tag.signal?.removeEventListener('abort', stop);
    }
  }

  readonly #end = (error: Error): void => this.#ending.abort(error);

  /** The agent may still tell what it took. A step that was only stopped can go on later: its agent remembers it. */
  async #close(goesOnLater: boolean): Promise<void> {
    const opened = this.#opened;
    opened?.session.cancel();
    await this.#work?.settled;
    if (opened) (goesOnLater ? closeCarried : endCarried)(opened);
  }

  async #converse(): Promise<RoleTurnResult> {
    const { signal } = this.#ending;
    signal.throwIfAborted();
    const request = this.#request;
    const control = this.#control;
    const { resume, tag } = request;
    const { conversationId, nodeId, runId } = tag;
    await this.#fetchRole();
    await untilAborted(
      modelReady(() => this.#brain(), this.#needs.readyForTurn),
      signal,
    );
    const brain = this.#brain();
    const { provider, session } = this.#openSession(brain);
    const { sessionId } = session;

    using holds = new DisposableStack();
    if (runId) {
      holds.defer(registerWorkflowApprovalSession(sessionId, { runId, nodeId, conversationId }));
      const remembers = runtimeSupports(session, REMEMBERS_MID_TURN) === true;
      if (nodeId) this.#needs.runTraces.noteSession(runId, nodeId, sessionId, remembers);
    }
    if (conversationId) this.#needs.turns.rememberSession(sessionId, conversationId);
    tag.registerActiveSession?.(sessionId, provider);
    holds.defer(() => tag.unregisterActiveSession?.(sessionId));
    const work = holds.use(
      new StepWork(this.#needs, {
        request: resume ? { ...request, inputText: `${GO_ON_MESSAGE}\n\n${request.inputText}` } : request,
        ...{ session, control, signal, end: this.#end },
        model: brain.model,
        inputBudget: inputBudgetChars(brain),
      }),
    );
    this.#work = work;
    control.bind({ session, stop: this.#end, cancel: () => {} });
    return await work.run();
  }

  /** The general assistant stands in for an employee that can't be had. */
  async #fetchRole(): Promise<void> {
    const { ensureRolesInstalled, resolveRoleById } = this.#needs;
    const { roleId } = this.#request;
    if (resolveRoleById(roleId).id !== roleId) await untilAborted(ensureRolesInstalled([roleId]), this.#ending.signal);
  }

  #brain(): ResolvedBrain {
    const { applyModelOverride, resolveBrainForRole } = this.#needs;
    const { model, roleId } = this.#request;
    const brain = resolveBrainForRole(roleId);
    return model ? applyModelOverride(brain, model) : brain;
  }

  /** Under the id of an earlier session the agent still knows what it did there. */
  #openSession(brain: ResolvedBrain): CarriedSession {
    const { forgetSession, resolveRoleById, resolveSessionProvider } = this.#needs;
    const { carried, hooks, resume, roleId, systemPrompt, tag, thinkingTask, toolsets } = this.#request;
    const provider = carried?.provider ?? resolveSessionProvider(roleId, brain);
    if (!provider) throw new CodedError('ENGINE_UNAVAILABLE', t('没有可用的智能体引擎，这一步没法开始'));
    const workingDirectory =
      resume?.directory && existsSync(resume.directory) ? resume.directory : tag.workingDirectory;
    if (workingDirectory) mkdirSync(workingDirectory, { recursive: true });
    const own = systemPrompt ?? condenseRolePromptForWorkflowNode(resolveRoleById(roleId).systemPrompt ?? '');
    const sessionId = carried?.session.sessionId ?? resume?.sessionId ?? newSessionId(this.#request);
    const session = provider.create({
      sessionId,
      role: { id: roleId, systemPrompt: [own, workFolderDirective(workingDirectory)].filter(Boolean).join('\n\n') },
      brain,
      responseLocale: getLocale(),
      thinkingTask: thinkingTask ?? 'workflow_implement',
      interactive: false,
      governanceFields: () => governanceFields(hooks),
      ...present({ conversationId: tag.conversationId, workingDirectory, toolsets }),
    });
    this.#opened = { session, provider, forget: forgetSession && (() => void forgetSession(sessionId)) };
    return this.#opened;
  }
}

/** The run of a session can be found by its beginning. */
const newSessionId = ({ roleId, tag }: RoleTurnRequest): string =>
  ['wfrun', tag.runId?.slice(0, 8) ?? '', tag.nodeId ?? '', roleId, randomUUID()].join('_');

function governanceFields(hooks: RoleTurnRequest['hooks']): Loose | undefined {
  try {
    return { ...hooks?.turnFields?.() };
  } catch {
    return undefined; // a hook that fails is as good as none
  }
}
