// Counts what a step uses: calls of tools, steps of work, and its time without that in which it waits for people or the
// network.

import type { NodeLimits } from '../../../bridge/requests/taskRuns.ts';
import { NODE_MAX_MACHINE_MS, NODE_MAX_STEPS, NODE_MAX_TOOL_CALLS } from './limits.ts';
import type { MeterRecord } from './state.ts';

export const zeroMeter = (): MeterRecord => ({ steps: 0, tools: 0, nestedTools: 0, machineMs: 0, grants: 0 });

/** Each grant adds as much again. Steps are counted anew in every turn. */
export const limitsOf = ({ grants }: Pick<MeterRecord, 'grants'>): NodeLimits => ({
  steps: NODE_MAX_STEPS,
  tools: NODE_MAX_TOOL_CALLS * (1 + grants),
  machineMs: NODE_MAX_MACHINE_MS * (1 + grants),
});

export class TurnMeter {
  readonly #store: MeterRecord;
  readonly #now: () => number;
  readonly #seen = new Set<string>();
  #activeSince: number | undefined;
  /** All results of the last calls are in: the next call begins a step. */
  #betweenBatches = true;
  #turnEnded = true;
  #turnEstimate = 0;

  constructor(store: MeterRecord, now: () => number = Date.now) {
    this.#store = store;
    this.#now = now;
  }

  resume(): void {
    if (this.#turnEnded) {
      this.#turnEnded = false;
      this.#store.steps = 0;
      this.#turnEstimate = 0;
    }
    this.#activeSince ??= this.#now();
  }

  pause(): void {
    this.sync();
    this.#activeSince = undefined;
  }

  /** Brings the time up to now. */
  sync(): void {
    if (this.#activeSince === undefined) return;
    const now = this.#now();
    this.#store.machineMs += Math.max(0, now - this.#activeSince);
    this.#activeSince = now;
  }

  /** False for a call without id, or one that was counted before. */
  noteToolUse(toolUseId: string, parentToolUseId?: string): boolean {
    if (!toolUseId || this.#seen.has(toolUseId)) return false;
    this.#seen.add(toolUseId);
    this.#goOn();
    if (parentToolUseId) {
      this.#store.nestedTools += 1;
      return true;
    }
    if (this.#betweenBatches) {
      this.#betweenBatches = false;
      this.#store.steps += 1;
      this.#turnEstimate += 1;
    }
    this.#store.tools += 1;
    return true;
  }

  noteToolResult(parentToolUseId?: string): void {
    this.#goOn();
    if (!parentToolUseId) this.#betweenBatches = true;
  }

  /** The turn is over. `modelCalls`: what the agent counted itself. */
  noteDeliver(modelCalls?: number): void {
    if (this.#turnEnded) this.resume();
    // The answer is a step, too.
    const steps = modelCalls && modelCalls > 0 ? Math.round(modelCalls) : this.#turnEstimate + 1;
    this.#store.steps = steps;
    this.#store.totalSteps = (this.#store.totalSteps ?? 0) + steps;
    this.#turnEnded = true;
    this.#betweenBatches = true;
    this.pause();
  }

  #goOn(): void {
    this.resume();
    this.sync();
  }
}
