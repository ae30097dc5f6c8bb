// The tool calls of a step, as those who work with steps know them: "running", then "completed". All rounds of the turn count.

import type { ToolUse } from '../../../core/engines/protocol/toolCalls.ts';
import type { ToolCallRecord } from '../../conversations/transcripts/utterance.ts';

const STATUSES: Readonly<Partial<Record<ToolCallRecord['status'], ToolCallRecord['status']>>> = {
  pending: 'running',
  success: 'completed',
};

export class StepCalls {
  /** One that changed is a new record. */
  all: readonly ToolCallRecord[] = [];
  #earlier: readonly ToolCallRecord[] = [];
  /** By the records of the reply. */
  readonly #known = new WeakMap<ToolCallRecord, ToolCallRecord>();
  readonly #dataAccess = new Map<string, unknown>();

  get isNewRoundEmpty(): boolean {
    return this.all.length === this.#earlier.length;
  }

  beginRound(): void {
    this.#earlier = this.all;
  }

  started({ dataAccess, toolUseId }: ToolUse): void {
    if (dataAccess) this.#dataAccess.set(toolUseId, dataAccess);
  }

  /** All calls of the round. */
  update(calls: readonly ToolCallRecord[]): void {
    this.all = [...this.#earlier, ...calls.map((call) => this.#asStepCall(call))];
  }

  #asStepCall(call: ToolCallRecord): ToolCallRecord {
    const known = this.#known.get(call);
    if (known) return known;
    const dataAccess = this.#dataAccess.get(call.toolUseId);
    const status = STATUSES[call.status] ?? call.status;
    const stepCall = { ...call, status, ...(dataAccess !== undefined && { dataAccess }) };
    this.#known.set(call, stepCall);
    return stepCall;
  }
}
