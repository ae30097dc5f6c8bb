// A session whose agent is a worker of the runtime service. Its turns are those of any session; what people say in between
// goes to the service, which tells whether it arrived.

import { type Loose, text as textOf } from '../../../base/loose.ts';
import { QuorvaneAgentSession } from '../child/childSession.ts';
import type { AgentProgram } from '../child/sessionAgent.ts';
import { isElicitationAction } from '../protocol/questions.ts';
import { isSubagentControlAction } from '../protocol/subagentControl.ts';
import { normalizeSteerText } from '../protocol/warnings.ts';
import type {
  ElicitationAction,
  EngineProcessOptions,
  SteerOutcome,
  SubagentAction,
  SubagentReply,
} from '../session.ts';
import {
  type ControlEndpoint,
  controlSessionSubagent,
  respondSessionClarify,
  respondSessionElicitation,
  steerSession,
} from './controls.ts';
import { showProgress } from './progress.ts';
import { ServiceAgent, type WorkerService } from './serviceAgent.ts';
import { measureTurn } from './turnMetrics.ts';

const SOURCE = 'worker-session';

/** Whether the service can take a conversation right now, and has a worker for it that is warm. */
export const shouldUseWorkerSession = (service: WorkerService | null | undefined): service is WorkerService =>
  service?.getStatus() === 'ready' && service.isPoolWarm();

export class WorkerSession extends QuorvaneAgentSession {
  override readonly isWorkerSession = true;
  readonly #endpoint: ControlEndpoint;

  constructor(options: EngineProcessOptions, program: AgentProgram, service: WorkerService) {
    super(options, program, (...session) => new ServiceAgent(...session, service));
    const { getBaseUrl, getBearerToken } = service;
    // Also a service that is about to restart may still run the turn.
    this.#endpoint = { yelvoApiProc: { getBaseUrl, getBearerToken, getStatus: () => 'ready' } };
  }

  override async sendMessage(content: string): Promise<void> {
    using _progress = showProgress(this);
    using _metrics = measureTurn(this, (metrics) => {
      this.log.info(SOURCE, '[worker-path] 回合完成', { sessionId: this.sessionId, ...metrics });
    });
    await super.sendMessage(content);
  }

  /** "delivered" says that it reached the worker; whether it joined the turn shows later. */
  override async steer(given: string): Promise<SteerOutcome> {
    if (!this.hasActiveTurn()) return 'no-active-turn';
    const steered = normalizeSteerText(given);
    if (steered === '') return 'failed';
    const result = await steerSession(this.#endpoint, this.sessionId, steered);
    if (result.ok) {
      const { accepted, reason } = result.data;
      if (!accepted) this.log.info(SOURCE, '[worker-session] 中途补充未送达', { reason });
      return accepted ? 'delivered' : 'no-active-turn';
    }
    const { reason, message } = result;
    if (reason === 'unsupported') return 'unsupported';
    this.log.warn(SOURCE, '[worker-session] 中途补充调用失败', { reason, message });
    return 'failed';
  }

  override async respondElicitation(requestId: string, action: ElicitationAction, content?: Loose): Promise<boolean> {
    if (textOf(requestId) === '' || !isElicitationAction(action)) return false;
    this.noteAnswered(requestId);
    const answer = { requestId, action, ...(content && { content }) };
    const result = await respondSessionElicitation(this.#endpoint, this.sessionId, answer);
    return result.ok && result.data.ok;
  }

  override async respondClarify(requestId: string, answer?: string): Promise<boolean> {
    if (textOf(requestId) === '') return false;
    this.noteAnswered(requestId);
    const given = { requestId, ...(answer !== undefined && { answer }) };
    const result = await respondSessionClarify(this.#endpoint, this.sessionId, given);
    return result.ok && result.data.ok;
  }

  override async controlSubagent(subagentId: string, action: SubagentAction, message?: string): Promise<SubagentReply> {
    if (!isSubagentControlAction(action)) return { ok: false };
    const wish = { subagentId, action, ...(message !== undefined && { message }) };
    const result = await controlSessionSubagent(this.#endpoint, this.sessionId, wish);
    if (!result.ok) return { ok: false, message: result.message };
    const { ok, reason, subagents } = result.data;
    return { ok, ...(subagents && { subagents }), ...(reason && { message: reason }) };
  }
}
