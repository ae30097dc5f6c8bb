// Notices when an employee strays: calls with tools that its step wasn't planned with.

import { toolsetOfTool } from '../../workflow/toolsets.ts';
import { OFF_PLAN_FAILS, OFF_PLAN_STREAK, REMINDER_MAX_PER_REASON } from './limits.ts';

/** They serve any work. */
const ALWAYS_ON: ReadonlySet<string> = new Set(['todo', 'clarify', 'memory', 'skills', 'session_search']);
const RECENT_TOOLS = 3;

/**
 * Keeps two counts, calls in a row and failed calls, and says when the employee should be
 * reminded. `onCall` must come before `onResult` for the same id, as only ids noted there count as
 * off plan.
 */
export class OffPlanCounter {
  readonly #preferred: ReadonlySet<string>;
  readonly #offPlanIds = new Set<string>();
  readonly #reminded = { streak: 0, fails: 0 };
  #recent: readonly string[] = [];
  #streak = 0;
  #fails = 0;

  /** Without any, every tool is as good as another. */
  constructor(preferred: readonly string[]) {
    this.#preferred = new Set(preferred);
  }

  /** Only for calls of the employee itself that change something. */
  onCall(toolUseId: string, toolName: string, toolset?: string): { readonly offPlan: boolean; remind?: 'streak' } {
    if (this.#preferred.size === 0) return { offPlan: false };
    // A toolset that the caller names goes before the one looked up by the tool's name.
    const used = toolset ?? toolsetOfTool(toolName);
    // A tool of unknown toolset isn't held against the employee. It ends the streak like a planned
    // one, but failures stay counted.
    if (!used || ALWAYS_ON.has(used) || this.#preferred.has(used)) {
      this.#streak = 0;
      return { offPlan: false };
    }
    this.#offPlanIds.add(toolUseId);
    // A repeated tool moves to the end: after a, b, c a call of a gives b, c, a.
    this.#recent = [...this.#recent.filter((name) => name !== toolName), toolName].slice(-RECENT_TOOLS);
    this.#streak += 1;
    // `#mayRemind` uses up a reminder, so it is asked only once the streak is long enough. Nine
    // such calls in a row remind at the third and sixth, and no more.
    if (this.#streak < OFF_PLAN_STREAK || !this.#mayRemind('streak')) return { offPlan: true };
    this.#streak = 0;
    return { offPlan: true, remind: 'streak' };
  }

  onResult(toolUseId: string, isError: boolean): { readonly remind?: 'fails' } {
    if (!isError || !this.#offPlanIds.has(toolUseId)) return {};
    // Failures needn't follow one another; successes in between don't reset the count.
    this.#fails += 1;
    if (this.#fails < OFF_PLAN_FAILS || !this.#mayRemind('fails')) return {};
    this.#fails = 0;
    return { remind: 'fails' };
  }

  recentTools(): readonly string[] {
    return this.#recent;
  }

  #mayRemind(reason: 'streak' | 'fails'): boolean {
    if (this.#reminded[reason] >= REMINDER_MAX_PER_REASON) return false;
    this.#reminded[reason] += 1;
    return true;
  }
}
