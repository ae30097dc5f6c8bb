// The first steps of somebody who is new here.

export interface OnboardingRequests {
  ONBOARDING_GET: { gets: OnboardingState };
  ONBOARDING_COMPLETE_STEP: { asks: { readonly stepId: string }; gets: OnboardingState };
  /** The person has seen enough of it. */
  ONBOARDING_SKIP: { gets: OnboardingState };
}

export interface OnboardingState {
  /** True until the person has taken all steps, or wants no more of them. */
  readonly isFirstTime: boolean;
  readonly steps: readonly OnboardingStep[];
}

export interface OnboardingStep {
  readonly id: string;
  readonly title: string;
  /** Of the place where it is taken. */
  readonly address: string;
  readonly isCompleted: boolean;
}
