// Shows the output of a running tool as it comes, a few times a second at most.

import { type AgentFrame, TOOL_OUTPUT_DELTA_MAX_CHARS } from '../contract.ts';

const INTERVAL_MS = 100;

export class LiveOutput {
  readonly #show: (stream: 'stdout' | 'stderr', text: string, seq: number) => void;
  readonly #mask: (text: string) => string;
  readonly #waiting = { stdout: '', stderr: '' };
  #timer: NodeJS.Timeout | undefined;
  #seq = 0;

  constructor(turnId: string, toolUseId: string, mask: (text: string) => string, emit: (frame: AgentFrame) => void) {
    this.#show = (stream, text, seq) =>
      emit({ type: 'toolOutputDelta', turn_id: turnId, tool_use_id: toolUseId, stream, text, seq });
    this.#mask = mask;
  }

  add(stream: 'stdout' | 'stderr', text: string): void {
    // Masked first: nobody would know the rest of a key that was cut.
    this.#waiting[stream] = this.#mask(this.#waiting[stream] + text).slice(-TOOL_OUTPUT_DELTA_MAX_CHARS);
    this.#timer ??= setTimeout(() => this.flush(), INTERVAL_MS);
  }

  /** Shows what is left; called once more when the tool has ended. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    for (const stream of ['stdout', 'stderr'] as const) {
      if (this.#waiting[stream]) this.#show(stream, this.#waiting[stream], this.#seq++);
      this.#waiting[stream] = '';
    }
  }
}
