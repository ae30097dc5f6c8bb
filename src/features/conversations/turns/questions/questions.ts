// Questions of an agent that went on without an answer. They stay in the conversation, and a person may still answer them
// once: the agent gets the answer as an addition to its running turn, or as the next message.

import { type Loose, list, record, text } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import { transcriptRefOf } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import type { RunningTurns, TurnState } from '../runningTurns.ts';
import type { Steering } from '../steering/steering.ts';
import type { Timeline } from '../windows/timeline.ts';

/**
 * Keeps a timed-out question answerable through two entries in the transcript. Recording writes
 * clarify-timeout while a turn still holds the pending question; answering finds that entry by
 * request id, steers the answer to the agent and then writes clarify-answered. Without the first
 * entry an answer yields undefined, and with the second it is refused. The lasting state is in the
 * transcript, while a set in memory covers only answers still on their way.
 */
export interface AnswerResult {
  readonly ok: boolean;
  /** For people. */
  readonly message?: string;
}

export interface LateQuestionsNeeds {
  readonly turns: Pick<RunningTurns, 'user' | 'autonomous' | 'isImConversation'>;
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'getNewest'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry' | 'writeTimelineEntrySync'>;
  readonly steering: Pick<Steering, 'steer'>;
}

export class LateQuestions {
  readonly #needs: LateQuestionsNeeds;
  /**
   * Questions whose answer is being steered, before an entry can tell that they were answered.
   */
  readonly #answering = new Set<string>();

  constructor(needs: LateQuestionsNeeds) {
    this.#needs = needs;
  }

  async recordTimedOutQuestion(conversationId: string, requestId: string, state: TurnState): Promise<void> {
    const { turns, timeline } = this.#needs;
    if (!requestId || turns.isImConversation(conversationId)) return;
    // The state passed in comes first, then the running turns; the first that knows the request
    // wins.
    const pending = [state, turns.user.get(conversationId)?.state, turns.autonomous.get(conversationId)?.state]
      .map((each) => each?.pendingQuestions.get(requestId))
      .find((question) => question !== undefined);
    if (!pending) return;
    // A single question is treated as a list of one: { question: 'Which colour?' } gives one item
    // with that question and no choices.
    const { question, choices = [], items = [{ question, choices }] } = pending;
    const questions = items.filter((item) => item.question.trim() !== '');
    if (questions.length === 0) return;
    const asked = questions.map((item) => item.question).join(' / ');
    const notice = t('AI 的提问没等到回答，它在没有你回答的情况下继续了：{question}', { question: asked });
    const data = { requestId, questions };
    // Each timeout needs an entry of its own, even with the same wording, since answers are
    // matched by request id.
    await timeline.writeTimelineEntry(conversationId, 'clarify-timeout', notice, { data, dedupe: false });
  }

  /** Nothing when no such question timed out. */
  async answerTimedOutQuestion(
    conversationId: string,
    requestId: string,
    given: string,
  ): Promise<AnswerResult | undefined> {
    const conversation = await this.#needs.conversations.get(conversationId);
    if (!conversation) return undefined;
    const transcriptRef = transcriptRefOf(conversation);
    const question = this.#entryOf(transcriptRef, 'clarify-timeout', requestId);
    if (!question) return undefined;
    // As JSON the two ids stay distinct, whatever characters they contain.
    const key = JSON.stringify([conversationId, requestId]);
    // There must be no await between this check and the add below, or two answers given at once
    // could both pass.
    if (this.#answering.has(key) || this.#entryOf(transcriptRef, 'clarify-answered', requestId)) {
      return { ok: false, message: t('这道提问已经回答过了') };
    }
    const answer = given.trim();
    // Refused before the question is claimed, so a blank answer does not use up the one chance.
    if (answer === '') return { ok: false, message: t('回答不能为空') };

    this.#answering.add(key);
    try {
      const questions = list(question.questions).map((item) => text(record(item).question));
      const message = t('补答你之前提的问题（当时没等到我的回答）。\n问题：{question}\n我的回答：{answer}', {
        question: questions.join('\n'),
        answer,
      });
      const { accepted, reason } = await this.#needs.steering.steer(conversationId, message);
      // Nothing is recorded for a refused message, and the finally block releases the key, so the
      // person can try again.
      if (!accepted) return { ok: false, message: reason || t('回答没有送达') };
      const notice = t('已补答：{answer}', { answer });
      const data = { requestId, answer };
      const entry = { data, dedupe: false };
      // Written synchronously, before the key is released. Otherwise another answer could slip in
      // when neither the key nor the entry blocks it.
      this.#needs.timeline.writeTimelineEntrySync(conversationId, transcriptRef, 'clarify-answered', notice, entry);
      return { ok: true };
    } finally {
      this.#answering.delete(key);
    }
  }

  /** The data of the timeline's entry of this kind for the request. */
  #entryOf(transcriptRef: string, kind: string, requestId: string): Loose | undefined {
    // Messages without a timeline contribute nothing, and the first entry that matches both kind
    // and request id is taken.
    const entries = this.#needs.transcripts.getNewest(transcriptRef).flatMap(({ meta }) => meta?.timeline ?? []);
    const wanted = entries.filter((entry) => entry.kind === kind).map(({ data }) => record(data));
    return wanted.find((data) => data.requestId === requestId);
  }
}
