/**
 * Gives TypeScript callers the types of exchange.mjs, which is plain JavaScript.
 */
export function exchangeFolder(finished: string, place: string): void;
