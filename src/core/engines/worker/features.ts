// What the runtime service declared in its last health answer. Nothing is known before the first one: callers tell
// "no" from "not known yet".

import { CAPABILITIES } from '../../../../agent/contract.ts';
import { record } from '../../../base/loose.ts';
import { declaredCapabilities } from '../protocol/frames.ts';

let agentFeatures: ReadonlySet<string> | undefined;

/** An answer without a list leaves the last one standing. */
export function recordAgentFeaturesFromHealth(answer: unknown): void {
  const { features } = record(answer);
  if (Array.isArray(features)) agentFeatures = declaredCapabilities({ capabilities: features });
}

/** Whether the service has all of them; nothing while that isn't known. */
export const agentSupports = (...capabilities: readonly string[]): boolean | undefined =>
  agentFeatures && capabilities.every((capability) => agentFeatures?.has(capability));

/** Before the first answer, what the agent that is shipped with the application has. */
export const knownAgentFeatures = (): readonly string[] => [...(agentFeatures ?? CAPABILITIES)];
