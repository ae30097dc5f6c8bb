// Where a run's money went: to which steps, employees and models, and how much of it to attempts that came to nothing.

import { inCny, type RunTrace } from '../../../core/telemetry/traces/runTrace.ts';
import { tokensOf } from './figures.ts';

export interface CostAttribution {
  readonly totalCny: number;
  readonly totalTokens: number;
  /** The dearest first, as in the others. */
  readonly byNode: readonly CostBucket[];
  readonly byRole: readonly CostBucket[];
  readonly byModel: readonly CostBucket[];
  /** Attempts that failed or were done again. */
  readonly wasted: { readonly costCny: number; readonly tokens: number; readonly attempts: number };
}

export interface CostBucket {
  /** Empty for what nobody is named for. */
  readonly key: string;
  readonly label: string;
  readonly costCny: number;
  readonly tokens: number;
  /** Of the cost; where nothing has a price, of the tokens. */
  readonly share: number;
}

export function attributeRunCost(trace: RunTrace): CostAttribution {
  const spent = Object.values(trace.nodes).flatMap((node) =>
    node.attempts
      .map((attempt) => ({ node, attempt, cost: attempt.costCny ?? 0, tokens: tokensOf(attempt) }))
      .filter(({ cost, tokens }) => cost !== 0 || tokens !== 0),
  );
  type Spent = (typeof spent)[number];
  const sum = (some: readonly Spent[]) => ({
    costCny: some.reduce((total, { cost }) => total + cost, 0),
    tokens: some.reduce((total, { tokens }) => total + tokens, 0),
  });
  const total = sum(spent);
  const shareOf = ({ costCny, tokens }: ReturnType<typeof sum>) =>
    total.costCny > 0 ? costCny / total.costCny : total.tokens > 0 ? tokens / total.tokens : 0;
  const by = (keyOf: (one: Spent) => string, labelOf = keyOf): CostBucket[] =>
    [...Map.groupBy(spent, keyOf)]
      .map(([key, some]) => ({ key, label: some[0] ? labelOf(some[0]) : key, ...sum(some) }))
      .map((bucket) => ({ ...bucket, costCny: inCny(bucket.costCny), share: shareOf(bucket) }))
      .toSorted((one, other) => other.costCny - one.costCny || other.tokens - one.tokens);
  const wasted = spent.filter(({ attempt }) => attempt.status === 'failed' || attempt.status === 'rerun');
  const lost = sum(wasted);
  return {
    totalCny: inCny(total.costCny),
    totalTokens: total.tokens,
    byNode: by(
      ({ node }) => node.nodeId,
      ({ node }) => node.name,
    ),
    byRole: by(({ node }) => node.roleId ?? ''),
    byModel: by(({ node, attempt }) => attempt.model ?? node.model ?? ''),
    wasted: { costCny: inCny(lost.costCny), tokens: lost.tokens, attempts: wasted.length },
  };
}
