// How far somebody who is new here has come.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { list, record } from '../../base/loose.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { SCENARIOS, type Scenario } from './scenarios.ts';

/**
 * Step ids are kept without their scenario, so a step id has to be unique across scenarios.
 */
interface State {
  readonly completedSteps: readonly string[];
  /** All steps taken, or no more of them wanted. */
  readonly finished: boolean;
}

export interface OnboardingNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly log: Pick<Log, 'warn'>;
}

export class OnboardingManager {
  readonly #file: AccountFile<State>;
  readonly #log: OnboardingNeeds['log'];

  constructor({ scope, log }: OnboardingNeeds) {
    // Stored values are coerced field by field: entries of the list become strings, and nothing
    // but a literal true counts as finished.
    this.#file = new AccountFile(scope, 'onboarding/state.json', (stored) => ({
      completedSteps: list(record(stored).completedSteps).map(String),
      finished: record(stored).finished === true,
    }));
    this.#log = log;
  }

  getScenarios(): readonly Scenario[] {
    return SCENARIOS;
  }

  getScenario(id: string): Scenario | undefined {
    return SCENARIOS.find((scenario) => scenario.id === id);
  }

  completeStep(stepId: string): void {
    // An id that is already there causes no write, so repeating a step leaves the list as it is.
    if (!this.isCompleted(stepId)) this.#keep({ completedSteps: [...this.#file.read().completedSteps, stepId] });
  }

  skipOnboarding(): void {
    this.#keep({ finished: true });
  }

  markFinished(): void {
    this.#keep({ finished: true });
  }

  isCompleted(stepId: string): boolean {
    return this.#file.read().completedSteps.includes(stepId);
  }

  getProgress(scenarioId: string): { readonly total: number; readonly completed: number; readonly percent: number } {
    const steps = this.getScenario(scenarioId)?.steps ?? [];
    const completed = steps.filter(({ id }) => this.isCompleted(id)).length;
    // Two of three steps give 67. An unknown scenario has no steps, and dividing by 1 instead of 0
    // makes that 0 percent and not NaN.
    return { total: steps.length, completed, percent: Math.round((100 * completed) / (steps.length || 1)) };
  }

  isFirstTime(): boolean {
    // Goes by the flag alone: having taken all steps changes nothing here until markFinished is
    // called.
    return !this.#file.read().finished;
  }

  /**
   * Lays the given fields over the state as it is now, so finishing keeps the completed steps. A
   * failure is logged and not thrown, so callers go on as usual.
   */
  #keep(news: Partial<State>): void {
    try {
      this.#file.write({ ...this.#file.read(), ...news });
    } catch (error) {
      this.#log.warn('onboarding', '引导状态保存失败', { error: messageOf(error) });
    }
  }
}
