// What a chat holds of data that must stay with the company. An employee's own memory is guarded by the agent; this is for
// earlier turns that are told again, to an agent that lost them or to another engine.

import { CodedError } from '../../base/codedError.ts';
import { endpointIsOnPrem, HOLDS_COMPANY_DATA, type ModelPlace } from '../../base/onPremises.ts';
import { t } from '../../base/texts/translate.ts';
import type { ResidencyPolicy } from '../../bridge/requests/companyData.ts';
import type { ToolCallRecord } from '../../bridge/requests/transcripts.ts';
import { databaseAskedBy } from './dataTools.ts';
import { isNoEgress } from './residency.ts';

/** Fails when this model isn't the company's own, and the calls have read what must not leave. */
export function refuseHeldData(
  calls: readonly ToolCallRecord[],
  policy: ResidencyPolicy,
  model: ModelPlace | undefined,
): void {
  if (endpointIsOnPrem(model, policy.privateModelHosts)) return;
  const sources = calls.flatMap((call) => (call.status === 'success' ? (databaseAskedBy(call) ?? []) : []));
  if (!sources.some((source) => isNoEgress(source, policy))) return;
  throw new CodedError('DATA_RESIDENCY_BLOCKED', t(HOLDS_COMPANY_DATA));
}
