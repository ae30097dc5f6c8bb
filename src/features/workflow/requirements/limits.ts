// How much of a requirement is read, merged and shown at once.

/** More requirements than this become several tasks. */
export const REQUIREMENT_LAYER_THRESHOLD = 20;
/** In characters. */
export const EXTRACT_SEGMENT_CHARS = 8000;
/** Calls at the same time. */
export const EXTRACT_CONCURRENCY = 4;
/** Items that a model compares at once. */
export const MERGE_GROUP_THRESHOLD = 200;
/** How often steps are added for what no step sees to. */
export const COVERAGE_MAX_ROUNDS = 2;
/** In characters. */
export const ANCHOR_MAX_CHARS = 4000;
