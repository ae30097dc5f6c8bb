// Hands what people answer to the agent that asked, as long as its turn runs. An answer that comes too late reaches it as a
// message.

import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Loose } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import type {
  ElicitationAction,
  EngineSession,
  SubagentAction,
  SubagentReply,
} from '../../../../core/engines/session.ts';
import type { RunningTurns } from '../runningTurns.ts';
import type { Permissions } from './permissions.ts';
import type { AnswerResult, LateQuestions } from './questions.ts';
import type { CardAnswer, SetUp } from './setUp.ts';

/**
 * Routes a person's reply to whatever still waits for it and reports the outcome as a result with
 * a message instead of throwing when the engine fails. Elicitations are offered to the set-up
 * cards first, then to the session whose turn holds the request open. Clarifications go to that
 * session, or to the late questions when no turn holds them. A request is marked answered only
 * after its delivery succeeded, so a failed one stays open for another try. Control of subagents
 * needs a running turn but no open request.
 */
export interface AnswersNeeds {
  readonly turns: Pick<RunningTurns, 'of' | 'user' | 'autonomous'>;
  readonly permissions: Pick<Permissions, 'markRequestAnswered'>;
  readonly questions: Pick<LateQuestions, 'answerTimedOutQuestion'>;
  readonly setUp: Pick<SetUp, 'answerCard'>;
}

export class Answers {
  readonly #needs: AnswersNeeds;

  constructor(needs: AnswersNeeds) {
    this.#needs = needs;
  }

  /** `content` is the filled-in form. */
  async respondElicitation(
    conversationId: string,
    requestId: string,
    action: ElicitationAction,
    content?: Loose,
  ): Promise<CardAnswer> {
    // A result from the card ends the matter here: the engine is not called and no request is
    // marked answered.
    const answered = await this.#needs.setUp.answerCard(conversationId, requestId, action, content);
    if (answered) return answered;
    const session = this.#sessionFor(conversationId, requestId);
    if (!session) return failed(t('这个请求已失效（回合已结束）'));
    // A rejected call counts as not delivered, just like a false result.
    const isDelivered = await session.respondElicitation(requestId, action, content).catch(() => false);
    if (!isDelivered) return failed(t('没能把回复交给运行时，可能是版本不支持或请求已失效'));
    await this.#needs.permissions.markRequestAnswered(conversationId, requestId, 'elicitation');
    return { ok: true };
  }

  /** Without an answer the person declined. */
  async respondClarify(conversationId: string, requestId: string, answer?: string): Promise<AnswerResult> {
    const { permissions, questions } = this.#needs;
    const session = this.#sessionFor(conversationId, requestId);
    // With no turn holding the request, a missing answer becomes an empty string, which is refused
    // as blank if the question did time out. An open request gets the undefined itself, which
    // means declined.
    const late = session ? undefined : await questions.answerTimedOutQuestion(conversationId, requestId, answer ?? '');
    // Undefined means that no such timed-out question was found, and the reply for an expired
    // request follows.
    if (late) return late;
    if (!session) return failed(t('这个提问已失效（回合已结束），可以直接发消息回答'));
    const isDelivered = await session.respondClarify(requestId, answer).catch(() => false);
    if (!isDelivered) return failed(t('没能把回答交给运行时，可以直接发消息回答'));
    await permissions.markRequestAnswered(conversationId, requestId, 'clarify');
    return { ok: true };
  }

  async controlSubagent(
    conversationId: string,
    subagentId: string,
    action: SubagentAction,
    text?: string,
  ): Promise<SubagentReply> {
    const session = this.#needs.turns.of(conversationId)?.session;
    if (!session) return { ok: false, message: t('当前没有进行中的回合，或运行时不支持控制子任务') };
    try {
      // Awaited inside the try, so that a rejection also becomes a failed reply.
      const reply = await session.controlSubagent(subagentId, action, text);
      if (reply.ok) return reply;
      // The service's word for it.
      if (reply.message === 'not_found') return failed(t('这个子任务不存在或已结束'));
      return reply.message ? reply : failed(t('运行时不支持控制子任务，请升级运行时'));
    } catch (error) {
      return { ok: false, message: messageOf(error) };
    }
  }

  /** The engine whose turn holds the request open. */
  #sessionFor(conversationId: string, requestId: string): EngineSession | undefined {
    const { user, autonomous } = this.#needs.turns;
    // Both turns may run at once, so the request id decides and not the mere presence of a turn.
    // If only the autonomous turn has q1 open, its session is returned although a user turn runs
    // too.
    return [user.get(conversationId), autonomous.get(conversationId)].find((turn) =>
      turn?.state.recorder.openRequests.has(requestId),
    )?.session;
  }
}

const failed = (message: string): AnswerResult => ({ ok: false, message });
