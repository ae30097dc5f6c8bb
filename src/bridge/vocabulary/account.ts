// The ways into an account.

/** What a verification code is for. */
export const CODE_PURPOSES = ['register', 'login', 'bind', 'reset'] as const;
export type CodePurpose = (typeof CODE_PURPOSES)[number];
