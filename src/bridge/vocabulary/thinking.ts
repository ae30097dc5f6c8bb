// How hard a model thinks before it answers.

/** Lowest first. */
export const ALL_THINKING_LEVELS = ['off', 'low', 'medium', 'high'] as const;
export type ThinkingLevel = (typeof ALL_THINKING_LEVELS)[number];
