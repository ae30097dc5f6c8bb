// What the steps of a run have given, as texts.

import { resultKey } from '../document/definition.ts';
import type { RunVariables } from '../engine/run.ts';
import type { ToolStepNeeds } from '../tools/register.ts';

/** Empty for a step without a result. */
export function resultText(variables: Readonly<RunVariables>, nodeId: string): string {
  const result = variables[resultKey(nodeId)];
  if (result === undefined || result === null) return '';
  return typeof result === 'string' ? result : JSON.stringify(result, undefined, 2);
}

/** With the real values where company data were masked. They stay masked when the service that knows them is away. */
export async function unmasked<Value>({ masking }: Pick<ToolStepNeeds, 'masking'>, runId: string, value: Value) {
  const client = masking.runHasMaskSessions(runId) ? masking.restoreClient() : undefined;
  return client ? ((await masking.restoreDeepForRun(client, runId, value).catch(() => value)) as Value) : value;
}
