// The facts of a paper that can be found without a model.

import { labeledPairs } from './labels.ts';
import { patternFacts } from './patterns.ts';
import type { RuleFact } from './ruleFact.ts';

const HIGHEST_CONFIDENCE = 0.98;

/** Each value of a field once; one that was found several times is surer. In the order in which they were found. */
export function extractRuleFacts(text: string): readonly RuleFact[] {
  const found = Map.groupBy(
    [...labeledPairs(text), ...patternFacts(text)],
    ({ field, value }) => `${field}\n${value.toLowerCase()}`,
  );
  return Array.from(found.values(), (same) => {
    const surest = same.reduce((best, fact) => (fact.confidence > best.confidence ? fact : best));
    const bonus = Math.min(0.2, (same.length - 1) * 0.05);
    return {
      ...surest,
      value: same[0]?.value ?? surest.value,
      confidence: Math.min(HIGHEST_CONFIDENCE, surest.confidence + bonus),
    };
  });
}
