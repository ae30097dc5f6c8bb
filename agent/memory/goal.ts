// What a session's agent works towards beyond a single turn, beside the session's history. The desktop sets it, the agent
// keeps count.

import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { jsonIn, type Loose, number, present, record, text } from '../../src/base/loose.ts';
import { sessionFile } from './lines.ts';

export interface Goal {
  readonly objective: string;
  /**
   * Changes made here lead only to 'active' or 'paused'. A goal that is 'complete' can only be
   * replaced or cleared.
   */
  readonly status: 'active' | 'paused' | 'blocked' | 'budget_limited' | 'complete';
  readonly subgoals: readonly { readonly text: string; readonly done: boolean }[];
  readonly turns_used: number;
  readonly max_turns?: number;
  readonly tokens_used: number;
  readonly token_budget?: number;
  readonly time_used_seconds: number;
  /** Seconds since 1970. */
  readonly updated_at: number;
  readonly paused_reason?: string;
}

/**
 * The ending has to match: without it `replace` would return the history's own path, and writing a
 * goal would overwrite the history.
 */
const goalFile = (home: string, id: string) => sessionFile(home, id).replace(/\.jsonl$/, '.goal.json');

export function readGoal(home: string, id: string): Goal | undefined {
  try {
    const goal = record(jsonIn(readFileSync(goalFile(home, id), 'utf8')));
    // Only the objective is checked; the other fields come back as they were stored.
    return text(goal.objective) ? (goal as unknown as Goal) : undefined;
  } catch {
    return undefined; // none was set
  }
}

export function writeGoal(home: string, id: string, goal: Goal): Goal {
  // The time of writing replaces whatever `goal` carried, so the 0 of a new goal never reaches the
  // file. Milliseconds are cut, not rounded: 1999 becomes 1.
  const kept = { ...goal, updated_at: Math.floor(Date.now() / 1000) };
  const path = goalFile(home, id);
  mkdirSync(dirname(path), { recursive: true });
  // The mode counts only when the file is created; a later write leaves the permissions as they
  // are.
  writeFileSync(path, JSON.stringify(kept), { mode: 0o600 });
  return kept;
}

export const forgetGoal = (home: string, id: string): void => rmSync(goalFile(home, id), { force: true });

/** Nothing when there is no goal that the change could be about. */
export function changeGoal(home: string, id: string, change: Loose): Goal | null | undefined {
  // A new goal replaces the old one whatever its status, and all counts start at 0 again. A limit
  // of 0 becomes undefined, the same as none given.
  if (change.action === 'set') {
    return writeGoal(home, id, {
      objective: text(change.objective).trim(),
      status: 'active',
      subgoals: [],
      turns_used: 0,
      tokens_used: 0,
      time_used_seconds: 0,
      updated_at: 0,
      ...present({ max_turns: number(change.max_turns) || undefined }),
      ...present({ token_budget: number(change.token_budget) || undefined }),
    });
  }
  const goal = readGoal(home, id);
  // Clearing succeeds even when there was no goal. Its null tells the caller that the goal is
  // gone, while undefined means that the change didn't apply.
  if (change.action === 'clear') {
    forgetGoal(home, id);
    return null;
  }
  if (!goal || goal.status === 'complete') return undefined;
  // Resuming leaves out the reason for the pause, which would otherwise stay in the file of an
  // active goal. A goal that is 'blocked' or 'budget_limited' can be resumed as well.
  const { paused_reason: _, ...going } = goal;
  if (change.action === 'pause') return writeGoal(home, id, { ...goal, status: 'paused' });
  if (change.action === 'resume') return writeGoal(home, id, { ...going, status: 'active' });
  if (change.action !== 'add_subgoal') return undefined;
  const subgoals = [...goal.subgoals, { text: text(change.text).trim(), done: false }];
  return writeGoal(home, id, { ...goal, subgoals });
}
