// What a turn needs of whoever carries it, be it a pair of pipes or a stream: frames go out, and the person's words,
// decisions and wish to stop come in.

import type { AgentFrame, PermissionRequestFrame, Usage } from '../contract.ts';

export interface Answer {
  readonly allowed: boolean;
  readonly reason?: string;
}

/** Why a turn is stopped when nobody wished it: its process has to end. */
export const PROCESS_ENDS = new DOMException('The agent ends', 'AbortError');

export interface Desk {
  readonly signal: AbortSignal;
  emit(frame: AgentFrame): void;
  ask(request: PermissionRequestFrame): Promise<Answer>;
  /** How long the turn has waited for such answers: that time isn't the employee's. */
  readonly askedMs: number;
  /** What the person added since the last call. */
  takeSteers(): readonly string[];
  /** Hears of each call to a model, for whom the sum at the end comes too late. */
  onSpent?(usage: Usage): void;
}
