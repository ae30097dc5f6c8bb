// What an employee is saying in a step while it says it. It ends as a line of the transcript under the same id, or is
// withdrawn. Nothing comes after its end.

import { randomUUID } from 'node:crypto';
import { record, text } from '../../../base/loose.ts';
import type { TaskRunNews, UtteranceDelta } from '../../../bridge/requests/taskRuns.ts';
import type { Utterance } from '../../conversations/transcripts/utterance.ts';
import { createDeltaThrottle, type DeltaThrottle } from '../../workflow/turns/deltaThrottle.ts';
import type { TurnProgress } from '../../workflow/turns/turn.ts';

const REASONING_INTERVAL_MS = 500;
const HEARTBEAT_INTERVAL_MS = 2000;

/** Other events of a turn mean nothing to whoever watches a run. */
const SHOWN_EVENTS: ReadonlySet<string> = new Set([
  ...['state-change', 'retry-status', 'waiting-network', 'network-restored', 'network-wait-exhausted'],
  ...['model-rerouted', 'context-compacted', 'reasoning', 'subagent-start', 'subagent-progress', 'subagent-complete'],
]);

export class LiveUtterance {
  readonly id = `live-${randomUUID()}`;
  readonly #nodeId: string;
  readonly #emit: (news: TaskRunNews) => void;
  readonly #text: DeltaThrottle;
  #thoughts = '';
  #thoughtsAt = 0;
  #thoughtsLater: NodeJS.Timeout | undefined;
  #isOver = false;

  constructor(
    emit: (news: TaskRunNews) => void,
    nodeId: string,
    speaker: Pick<Utterance, 'speakerId' | 'speakerName' | 'runId'>,
  ) {
    this.#emit = emit;
    this.#nodeId = nodeId;
    this.#text = createDeltaThrottle((delta) => this.#tell(delta));
    const line = { ...speaker, id: this.id, content: '', kind: 'node', timestamp: Date.now(), nodeId } as const;
    emit({ kind: 'utterance', nodeId, utterance: line });
  }

  progress({ text: said, toolCalls }: TurnProgress): void {
    if (this.#isOver) return;
    if (said !== undefined) this.#text.emit(said);
    if (!toolCalls) return;
    this.#flushThoughts();
    this.#tell({ toolCalls });
  }

  hear(event: { readonly kind: string }): void {
    if (this.#isOver || !SHOWN_EVENTS.has(event.kind)) return;
    if (event.kind === 'reasoning') {
      this.#think(text(record(event).text));
      return;
    }
    this.#flushThoughts();
    this.#tellEvent(event);
  }

  /** The finished line is about to take its place. */
  end(): void {
    this.#isOver = true;
    this.#text.cancel();
    clearTimeout(this.#thoughtsLater);
  }

  /** Its turn came to nothing. */
  drop(): void {
    if (this.#isOver) return;
    this.end();
    this.#emit({ kind: 'utterance-dropped', nodeId: this.#nodeId, delta: { utteranceId: this.id } });
  }

  /** Without a text it only says that the employee still thinks. */
  #think(thought: string): void {
    const waited = Date.now() - this.#thoughtsAt;
    if (thought === '') {
      if (waited >= HEARTBEAT_INTERVAL_MS) this.#tellThoughts();
      return;
    }
    this.#thoughts += thought;
    if (waited >= REASONING_INTERVAL_MS) this.#flushThoughts();
    else this.#thoughtsLater ??= setTimeout(() => this.#flushThoughts(), REASONING_INTERVAL_MS - waited);
  }

  #flushThoughts(): void {
    clearTimeout(this.#thoughtsLater);
    this.#thoughtsLater = undefined;
    if (this.#thoughts !== '') this.#tellThoughts({ text: this.#thoughts });
    this.#thoughts = '';
  }

  #tellThoughts(thoughts: { readonly text?: string } = {}): void {
    this.#thoughtsAt = Date.now();
    this.#tellEvent({ kind: 'reasoning', ...thoughts });
  }

  #tellEvent(event: { readonly kind: string }): void {
    this.#tell({ runtimeEvent: { ...event, at: Date.now() } });
  }

  #tell(change: Omit<UtteranceDelta, 'utteranceId'>): void {
    this.#emit({ kind: 'utterance-delta', nodeId: this.#nodeId, delta: { utteranceId: this.id, ...change } });
  }
}
