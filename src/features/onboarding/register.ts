// What pages ask about the first steps.

import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { HandlerRegistry } from '../../bridge/handlers.ts';
import type { OnboardingState } from '../../bridge/requests/onboarding.ts';
import type { OnboardingManager } from './onboarding.ts';
import { FIRST_STEPS } from './scenarios.ts';

const MODULE = 'onboarding';

export function registerOnboarding(
  { handleGated }: Pick<HandlerRegistry, 'handleGated'>,
  onboarding: OnboardingManager,
): void {
  // Built anew for each answer, after the change that a request asked for, so a page gets the
  // whole state back and titles are translated at that moment.
  const state = (): OnboardingState => ({
    isFirstTime: onboarding.isFirstTime(),
    steps: (onboarding.getScenario(FIRST_STEPS)?.steps ?? []).map(({ id, title, address }) => ({
      id,
      title: t(title),
      address,
      isCompleted: onboarding.isCompleted(id),
    })),
  });
  handleGated('ONBOARDING_GET', MODULE, state);
  handleGated('ONBOARDING_COMPLETE_STEP', MODULE, ({ stepId }) => {
    onboarding.completeStep(text(stepId));
    // Has to follow completeStep, as it reads the progress just stored. With three steps, two give
    // 67, so 100 is reached with the third. Marking it finished before state() makes the same
    // answer say that the first time is over.
    if (onboarding.getProgress(FIRST_STEPS).percent === 100) onboarding.markFinished();
    return state();
  });
  handleGated('ONBOARDING_SKIP', MODULE, () => {
    onboarding.skipOnboarding();
    return state();
  });
}
