// What the steps of a run have given, as texts.

import { isRecord } from '../../../base/loose.ts';
import { resultKey } from '../document/definition.ts';
import type { RunVariables } from '../engine/run.ts';
import { wordsOf } from '../steps/questions.ts';
import type { ToolStepNeeds } from '../tools/register.ts';

/** Empty for a step without a result. Of a person's decision: their words. */
export function resultText(variables: Readonly<RunVariables>, nodeId: string): string {
  const result = variables[resultKey(nodeId)];
  if (result === undefined || result === null) return '';
  if (isRecord(result) && typeof result.approved === 'boolean') return wordsOf(result);
  return typeof result === 'string' ? result : JSON.stringify(result, undefined, 2);
}

/** With the real values where company data were masked. They stay masked when the service that knows them is away. */
export async function unmasked<Value>({ masking }: Pick<ToolStepNeeds, 'masking'>, runId: string, value: Value) {
  const client = masking.runHasMaskSessions(runId) ? masking.restoreClient() : undefined;
  return client ? ((await masking.restoreDeepForRun(client, runId, value).catch(() => value)) as Value) : value;
}
