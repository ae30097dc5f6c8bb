// What a session on a process of its own gets beside its caller's options. All that a turn carries is read when it starts.

import { createHash } from 'node:crypto';
import { NO_TOOLS } from '../../../agent/contract.ts';
import type { AgentVariables } from './agentVariables.ts';
import type { PowerGuard } from './keepAwake.ts';
import type { TurnOptions } from './protocol/turnFields.ts';
import type { EngineProcessOptions, EngineSessionOptions } from './session.ts';
import { type TurnContext, turnAssemblyOf } from './turnAssembly.ts';
import { knownAgentFeatures } from './worker/features.ts';

const CACHE_KEY_SESSION = 200;
const CACHE_KEY_DIGEST = 12;

export interface ProcessOptionNeeds {
  readonly turnContext: TurnContext;
  readonly agentVariables: Pick<AgentVariables, 'agentEnvDefaults' | 'sessionDynamicEnv'>;
  readonly powerGuard: Pick<PowerGuard, 'acquirePowerGuard'>;
}

/** `latest` gives the options as the next turn has to take them; what the process starts with is read only once. */
export function processOptions(
  { turnContext, agentVariables, powerGuard }: ProcessOptionNeeds,
  latest: () => EngineSessionOptions,
): EngineProcessOptions {
  const { conversationId, plainCompletion = false } = latest();
  const worktree = conversationId !== undefined && turnContext.isWorktreeEnabled(conversationId);
  return {
    powerGuard: (label) => powerGuard.acquirePowerGuard(label),
    // Project instructions come with each turn: the agent must not read them a second time.
    envDefaults: () => ({ ...agentVariables.agentEnvDefaults(), QUORVANE_SKIP_PROJECT_INSTRUCTIONS: '1' }),
    dynamicEnv: () => agentVariables.sessionDynamicEnv(),
    turnOptions: () => turnOptionsOf(latest(), turnContext),
    knownCapabilities: knownAgentFeatures,
    ...(worktree && { worktree }),
    ...(plainCompletion
      ? { toolsets: [NO_TOOLS] }
      : { systemPromptSuffix: () => turnContext.buildLayer2Tail(turnAssemblyOf(latest()), 'minute') }),
  };
}

function turnOptionsOf(options: EngineSessionOptions, turnContext: TurnContext): TurnOptions {
  const fields = turnContext.buildTurnFields(turnAssemblyOf(options));
  if (options.plainCompletion) return fields;
  const { brain, hostTools, responseLocale, role, sessionId } = options;
  const parts = [role?.id, role?.systemPrompt, responseLocale, brain?.model, brain?.provider];
  return { ...fields, promptCacheKey: buildPromptCacheKey(sessionId, parts), hostTools };
}

/** Turns with the same key begin with the same instructions, which the provider then reads only once. */
export function buildPromptCacheKey(sessionId = '', parts: readonly (string | undefined)[] = []): string | undefined {
  const session = sessionId.trim().slice(0, CACHE_KEY_SESSION);
  if (!session) return undefined;
  const digest = createHash('sha1').update(parts.join('\u001f')).digest('hex');
  return `${session}:${digest.slice(0, CACHE_KEY_DIGEST)}`;
}
