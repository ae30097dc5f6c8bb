// What the helpers of a run's steps used. Each batch reports its sum so far, again and again, and some reports come only
// after the run has ended: only what is new is counted.

export interface SpentTokens {
  readonly tokensIn: number;
  readonly tokensOut: number;
  /** Those of `tokensIn` that the provider still had from earlier calls. */
  readonly cacheReadTokens?: number | undefined;
  readonly model?: string | undefined;
}

export interface ScaleOutEvent {
  readonly phase: string;
  readonly batch?: unknown;
  /** Of the batch, since it began. */
  readonly usage?: SpentTokens | undefined;
  /** Of who planned the helpers' work, since the last event. */
  readonly planUsage?: SpentTokens | undefined;
  readonly [field: string]: unknown;
}

export class ScaleOutUsage {
  readonly #counted = new Map<string, Map<unknown, SpentTokens>>();

  /** What wasn't counted before. */
  count(nodeId: string, { batch, usage, planUsage }: ScaleOutEvent): readonly SpentTokens[] {
    const batches = this.#counted.get(nodeId) ?? new Map<unknown, SpentTokens>();
    this.#counted.set(nodeId, batches);
    const { tokensIn = 0, tokensOut = 0 } = batches.get(batch) ?? {};
    if (usage) {
      const most = { tokensIn: Math.max(usage.tokensIn, tokensIn), tokensOut: Math.max(usage.tokensOut, tokensOut) };
      batches.set(batch, most);
    }
    const news = usage && { ...usage, tokensIn: usage.tokensIn - tokensIn, tokensOut: usage.tokensOut - tokensOut };
    return [news, planUsage]
      .filter((spent) => spent !== undefined)
      .map((spent) => ({
        ...spent,
        tokensIn: Math.max(0, spent.tokensIn),
        tokensOut: Math.max(0, spent.tokensOut),
      }))
      .filter((spent) => spent.tokensIn + spent.tokensOut > 0);
  }

  /** The step begins anew, and so do its batches. */
  forget(nodeId: string): void {
    this.#counted.delete(nodeId);
  }
}
