// An employee may end its turn while something that it started still runs, such as a build. Once that has ended and nobody
// speaks, the employee is asked to tell what came of it, once.

import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import { t } from '../../../../base/texts/translate.ts';
import { transcriptRefOf } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import type { RunningTurns } from '../runningTurns.ts';
import type { Steering } from '../steering/steering.ts';
import { type AgentProcessService, describeTurnProcesses } from './agentProcesses.ts';

export interface BackgroundReportNeeds {
  readonly agentProcesses: Pick<AgentProcessService, 'runningForSession'>;
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly turns: Pick<RunningTurns, 'isBusy' | 'isImConversation'>;
  readonly steering: Pick<Steering, 'hasQueuedSteers'>;
  readonly send: (conversationId: string, content: string) => Promise<void>;
  readonly log: Log;
}

interface Watch {
  readonly sessionId: string;
  /** The start of the first turn whose processes are watched, in milliseconds since 1970. */
  since: number;
  /** Commands by the ids of their processes. */
  readonly pending: Map<string, string>;
  readonly timer: NodeJS.Timeout;
}

const BACKGROUND_POLL_MS = 5000;

export class BackgroundReports {
  readonly #needs: BackgroundReportNeeds;
  readonly #pollMs: number;
  readonly #watches = new Map<string, Watch>();
  /** Ids of processes that nobody has to hear of any more. */
  readonly #settled = new Set<string>();

  constructor(needs: BackgroundReportNeeds, pollMs = BACKGROUND_POLL_MS) {
    this.#needs = needs;
    this.#pollMs = pollMs;
  }

  /** `since`: when the turn began, in milliseconds since 1970. */
  async watchAfterTurn(conversationId: string, since: number): Promise<void> {
    const { agentProcesses, conversations, turns } = this.#needs;
    if (turns.isImConversation(conversationId)) return;
    const conversation = await conversations.get(conversationId);
    if (conversation?.kind !== 'single') return;
    const sessionId = transcriptRefOf(conversation);
    const running = agentProcesses.runningForSession(sessionId, since) ?? [];
    const left = running.filter(({ id }) => !this.#settled.has(id));
    if (left.length === 0) return;
    const watch = this.#watches.get(conversationId) ?? this.#begin(conversationId, sessionId, since);
    watch.since = Math.min(watch.since, since);
    for (const { id, command } of left) watch.pending.set(id, command);
  }

  /** A person has ended it, and knows. */
  settle(processId: string): void {
    this.#settled.add(processId);
    for (const [conversationId, { pending }] of this.#watches) {
      if (pending.delete(processId) && pending.size === 0) this.forget(conversationId);
    }
  }

  forget(conversationId: string): void {
    clearInterval(this.#watches.get(conversationId)?.timer);
    this.#watches.delete(conversationId);
  }

  #begin(conversationId: string, sessionId: string, since: number): Watch {
    const timer = setInterval(() => void this.#look(conversationId), this.#pollMs).unref();
    const watch: Watch = { sessionId, since, pending: new Map(), timer };
    this.#watches.set(conversationId, watch);
    return watch;
  }

  async #look(conversationId: string): Promise<void> {
    const { agentProcesses, conversations, log, send, steering, turns } = this.#needs;
    try {
      const conversation = await conversations.get(conversationId);
      const watch = this.#watches.get(conversationId);
      if (!watch) return;
      if (!conversation || conversation.status === 'archived') {
        this.forget(conversationId);
        return;
      }
      const running = agentProcesses.runningForSession(watch.sessionId, watch.since);
      // Nobody can tell now, or a message would only be added to what is said already.
      if (!running || turns.isBusy(conversationId) || steering.hasQueuedSteers(conversationId)) return;
      const done = [...watch.pending].filter(([id]) => !running.some((process) => process.id === id));
      if (done.length === 0) return;
      for (const [id] of done) this.settle(id);
      const count = done.length;
      log.info('conversation', '[background] processes finished after the turn, sending an automatic report turn', {
        conversationId,
        count,
      });
      const list = describeTurnProcesses(done.map(([, command]) => ({ command })));
      await send(
        conversationId,
        t('（自动汇报）之前放到后台的任务已经跑完：{list}。请查看结果，用一两句话告诉我结果如何。', { list }),
      );
    } catch (error) {
      log.warn('conversation', '[background] automatic report failed', { conversationId, error: messageOf(error) });
    }
  }
}
