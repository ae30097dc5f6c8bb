// What is told of a step while helpers share its work, and what is known of each shard.

import type { StepSharing } from '../../../bridge/requests/taskRuns.ts';
import type { Step } from '../steps/stepContext.ts';
import { addUsage, NO_USAGE, type ShardState, type TokenUsage } from './dynamicRun.ts';

export interface ScaleOutReport {
  /** "skipped": the employee does the step alone, for this `reason`. */
  readonly phase: 'skipped' | 'batch_start' | 'batch_progress' | 'batch_done' | 'failed' | 'done';
  readonly reason?: string;
  /** The number of the batch, from 1. Its `usage` is all that it spent so far. */
  readonly batch?: number;
  readonly usage?: TokenUsage;
  /** What planning cost since the last report. */
  readonly planUsage?: TokenUsage;
  /** Those at work in the batch; `helpersPeak`: the most of all batches. */
  readonly helpers?: number;
  readonly helpersPeak?: number;
  /** How many there are, and how many are done. */
  readonly shards?: number;
  readonly done?: number;
  readonly shardStates?: readonly (ShardState | FinalShardState)[];
  readonly helperRole?: string;
  readonly engine?: 'dynamic_workflow';
  readonly durationMs?: number;
  /** Labels of shards: not done, done by the employee instead, shortened for the merge. */
  readonly missing?: readonly string[];
  readonly takenOver?: readonly string[];
  readonly shortened?: readonly string[];
  readonly followups?: number;
  readonly reviewRounds?: number;
  /** Sub-tasks that were split further. */
  readonly splits?: number;
  /** The merged answer was corrected once. */
  readonly revised?: boolean;
  /** Shards whose results came from an earlier attempt. */
  readonly resumed?: number;
  /** Hints that the lead gave on its own. */
  readonly leadHints?: number;
}

export interface FinalShardState extends ShardState {
  readonly error?: string;
  readonly takenOver?: boolean;
}

/** As windows show it. Before and after the batches, no helper is at work. */
export function sharingIn({ done = 0, helpers = 0, phase, shards = 0, shardStates }: ScaleOutReport): StepSharing {
  const parts = shardStates?.map(({ activity, label, status }) => ({ label, status, ...(activity && { activity }) }));
  const isAtWork = phase === 'batch_start' || phase === 'batch_progress';
  return { helpers: isAtWork ? helpers : 0, shards, done, ...(parts && { parts }) };
}

export class TeamReport {
  readonly startedAt = Date.now();
  batches = 0;
  helpersPeak = 0;
  /** Labels of shards whose results came from an earlier attempt. */
  readonly reused = new Set<string>();
  readonly #step: Step;
  readonly #cap: number;
  readonly #states = new Map<string, ShardState>();
  #planUsage = NO_USAGE;

  constructor(step: Step, cap: number) {
    this.#step = step;
    this.#cap = cap;
  }

  tell(phase: ScaleOutReport['phase'], fields: Omit<ScaleOutReport, 'phase' | 'planUsage'> = {}): void {
    const { live, node } = this.#step;
    if (live.isStopped) return;
    const planned = this.#planUsage === NO_USAGE ? {} : { planUsage: this.#planUsage };
    this.#planUsage = NO_USAGE;
    live.emit('node:scale_out', { node, cap: this.#cap, phase, ...fields, ...planned });
  }

  addPlanning(usage: TokenUsage): void {
    this.#planUsage = addUsage(this.#planUsage, usage);
  }

  /** After a batch; a shard may be in several. */
  keepStates(states: readonly ShardState[]): void {
    for (const state of states) {
      const before = this.#states.get(state.label);
      const tokens = (before?.tokens ?? 0) + (state.tokens ?? 0);
      this.#states.set(state.label, { ...before, ...state, ...(tokens > 0 && { tokens }) });
      if (state.reused) this.reused.add(state.label);
    }
  }

  stateOf(label: string): ShardState | undefined {
    return this.#states.get(label);
  }
}
