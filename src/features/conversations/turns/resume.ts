// Brings conversations back on their feet: turns that a restart of the agent service broke go on by themselves, and after
// a crash no conversation keeps waiting for a reply that won't come.

import { setTimeout as wait } from 'node:timers/promises';
import { t } from '../../../base/texts/translate.ts';
import { type Conversation, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { startsUserTurn, type Utterance } from '../transcripts/utterance.ts';
import type { ChatTasks } from './chatTasks.ts';
import { modelFacingContent } from './message/replay.ts';
import { noReplyLine, unreadFact } from './reply/cutOffLine.ts';
import type { UnfinishedReplies } from './reply/unfinishedReplies.ts';
import type { RunningTurns } from './runningTurns.ts';
import { type FlushNeeds, flushAndCancel } from './stop.ts';
import type { Timeline } from './windows/timeline.ts';

const IDLE_POLL_MS = 100;
const MAX_UNWINDING_MS = 30_000;
const LAST_LINES = 50;
/** For the agent. */
const GO_ON_MESSAGE = '智能体服务刚刚重启，上一轮被打断了。请接着完成刚才的任务，已经做完的步骤不要重复。';

export interface RestartNeeds extends FlushNeeds {
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly chatTasks?: Pick<ChatTasks, 'giveUp'>;
  /** Runs a turn with a message that stands in the transcript in other words. */
  readonly runTurn: (conversation: Conversation, message: string) => Promise<void>;
}

export class RestartedTurns {
  readonly #needs: RestartNeeds;
  readonly #interrupted = new Set<string>();

  constructor(needs: RestartNeeds) {
    this.#needs = needs;
  }

  /** The conversations whose turns run in the service. Those that wait for it to come back aren't among them. */
  listWorkerBusyConversations(): readonly string[] {
    const { user, autonomous } = this.#needs.turns;
    const busy = [...user, ...autonomous].filter(
      ([, { session }]) => session?.isWorkerSession && session.isProcessAlive(),
    );
    return [...new Set(busy.map(([conversationId]) => conversationId))];
  }

  /** Those whose turns end with the service: what the agent does by itself isn't taken up by the next one. */
  listCutOffConversations(): readonly string[] {
    const { autonomous, user } = this.#needs.turns;
    const cutOff = [...autonomous].filter(([id, { session }]) => session?.isWorkerSession && !user.has(id));
    return cutOff.map(([conversationId]) => conversationId);
  }

  /** To be called before the service restarts: keeps the reply so far. */
  async interruptTurn(conversationId: string): Promise<void> {
    const turn = this.#needs.turns.of(conversationId);
    if (!turn) return;
    this.#interrupted.add(conversationId);
    await flushAndCancel(this.#needs, conversationId, turn, 'agent-restart');
  }

  /** Whether the turn went on. Settles at its end. */
  async resumeInterruptedTurn(conversationId: string): Promise<boolean> {
    const { conversations, transcripts, turns, runTurn } = this.#needs;
    if (!this.#interrupted.has(conversationId)) return false;
    const conversation = await conversations.get(conversationId);
    if (!conversation) return false;
    if (conversation.kind !== 'single' || conversation.status === 'archived') {
      this.#interrupted.delete(conversationId);
      this.#needs.chatTasks?.giveUp(conversationId, 'PROCESS_INTERRUPTED');
      const notice = t('智能体服务重启了，这一轮被打断。发送“继续”可以接着做');
      await this.#note(conversationId, notice, { autoResume: false });
      return false;
    }
    const deadline = performance.now() + MAX_UNWINDING_MS;
    while (turns.isBusy(conversationId) && performance.now() < deadline) await wait(IDLE_POLL_MS);
    // The user may have written again meanwhile.
    if (!this.#interrupted.delete(conversationId) || turns.isBusy(conversationId)) return false;
    const content = t('继续');
    const { utterance } = transcripts.appendUtterance(transcriptRefOf(conversation), {
      speakerId: 'user',
      speakerName: t('我'),
      content,
      kind: 'trigger',
      meta: { autoResume: true, modelContext: GO_ON_MESSAGE },
    });
    // The turn has the conversation from this moment on.
    const turn = runTurn(conversation, modelFacingContent(utterance));
    await Promise.all([turn, conversations.appendMessage(conversationId, content, false)]);
    return true;
  }

  async notifyRestartFailed(conversationId: string): Promise<void> {
    if (!this.#interrupted.delete(conversationId)) return;
    this.#needs.chatTasks?.giveUp(conversationId, 'PROCESS_INTERRUPTED');
    const notice = t('智能体服务没能重新启动，这一轮被打断。服务恢复后发送“继续”可以接着做');
    await this.#note(conversationId, notice, { autoResume: false, failed: true });
  }

  /** For a new turn of the user, for one who wants it stopped, and for a conversation that is gone. */
  forget(conversationId: string): void {
    this.#interrupted.delete(conversationId);
    this.#needs.chatTasks?.giveUp(conversationId);
  }

  async #note(conversationId: string, notice: string, data: { readonly autoResume: false; readonly failed?: true }) {
    await this.#needs.timeline.writeTimelineEntry(conversationId, 'agent-restart', notice, { data });
  }
}

export interface RepairNeeds {
  readonly turns: Pick<RunningTurns, 'isBusy'>;
  readonly conversations: Pick<ConversationStore, 'list' | 'setStatus'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getPage'>;
  readonly unfinishedReplies: Pick<UnfinishedReplies, 'recoverAll'>;
}

/** At start: conversations whose last turn never ended. Gives how many there were. */
export async function settleStaleWaitStatus(needs: RepairNeeds): Promise<number> {
  const { turns, conversations, transcripts, unfinishedReplies } = needs;
  await unfinishedReplies.recoverAll();
  const waiting = (await conversations.list({ includeEphemeral: true })).filter(
    ({ status, sessionRef }) => sessionRef && (status === 'wait_user' || status === 'active'),
  );
  let settled = 0;
  for (const { id, kind, sessionRef, status, members } of waiting) {
    // People may write as soon as the window stands.
    if (turns.isBusy(id)) continue;
    const lines = lastLines(transcripts, sessionRef);
    const last = lines.findLast(({ speakerId }) => speakerId !== 'system');
    const isUnanswered = last?.speakerId === 'user';
    // What else was going on in a task's chat is a run, which goes on by itself.
    const wasDiscussing = isUnanswered ? last.meta?.requestId : last?.meta?.stopReason === 'crash';
    if (kind === 'task' && status === 'active' && !wasDiscussing) continue;
    if (!last || (status === 'wait_user' && !isUnanswered && !last.meta?.stopped)) continue;
    // A notice behind the message has told already why nobody answered.
    if (isUnanswered && last === lines.at(-1)) {
      const unread = lines.slice(lines.findLastIndex(startsUserTurn) + 1).filter(({ meta }) => meta?.steer);
      const facts = unreadFact(unread.map((line) => line.id));
      transcripts.appendUtterance(sessionRef, noReplyLine(members[0], 'crash', facts));
    }
    await conversations.setStatus(id, last.pendingHumanInput ? 'wait_user' : 'cooling');
    settled += 1;
  }
  return settled;
}

function lastLines(transcripts: RepairNeeds['transcripts'], transcriptRef: string): readonly Utterance[] {
  const page = transcripts.getPage(transcriptRef, { limit: LAST_LINES });
  const utterances = 'utterances' in page ? page.utterances : page;
  return utterances.filter(({ meta }) => !meta?.timeline);
}
