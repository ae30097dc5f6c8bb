// What employees are writing in runs right now, for windows that were reloaded meanwhile.

import { applyTextDelta } from '../../../base/textDelta.ts';
import type { TaskRunNews, UtteranceDelta } from '../../../bridge/requests/taskRuns.ts';
import type { Utterance } from '../../conversations/transcripts/utterance.ts';

interface LiveRun {
  readonly groupSessionId: string;
  /** By id, in the order in which they were begun. */
  readonly utterances: Map<string, Utterance>;
}

export class LiveUtterances {
  readonly #runs = new Map<string, LiveRun>();

  /** Follows one event of a run; most say nothing of what is being written. */
  follow(runId: string, groupSessionId: string, news: TaskRunNews): void {
    if (news.kind === 'utterance') {
      const run = this.#runs.get(runId) ?? { groupSessionId, utterances: new Map() };
      this.#runs.set(runId, run);
      run.utterances.set(news.utterance.id, { ...news.utterance, runId });
    } else if (news.kind === 'utterance-dropped') this.settle(runId, news.delta.utteranceId);
    else if (news.kind === 'utterance-delta') {
      const utterances = this.#runs.get(runId)?.utterances;
      const written = utterances?.get(news.delta.utteranceId);
      if (written) utterances?.set(written.id, withDelta(written, news.delta));
    }
  }

  /** The transcript holds it now, or nobody writes it any more. */
  settle(runId: string, utteranceId: string): void {
    this.#runs.get(runId)?.utterances.delete(utteranceId);
  }

  endOf(runId: string): void {
    this.#runs.delete(runId);
  }

  of(groupSessionId: string): readonly Utterance[] {
    return [...this.#runs.values()]
      .filter((run) => run.groupSessionId === groupSessionId)
      .flatMap(({ utterances }) => [...utterances.values()]);
  }
}

function withDelta(written: Utterance, { content, offset, text, toolCalls }: UtteranceDelta): Utterance {
  const isPart = text !== undefined && offset !== undefined;
  const whole = content ?? (isPart ? applyTextDelta(written.content, { offset, text }) : written.content);
  return { ...written, content: whole, ...(toolCalls && { toolCalls }) };
}
