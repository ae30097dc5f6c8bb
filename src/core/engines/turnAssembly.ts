// What is known of a session's turns before any of them starts. Conversations decide from it what each turn carries.

import { present } from '../../base/loose.ts';
import type { TurnOptions } from './protocol/turnFields.ts';
import type { EngineSessionOptions } from './session.ts';
import { type SessionGovernance, sessionGovernanceAssembly } from './sessionGovernance.ts';

export interface TurnAssembly extends SessionGovernance {
  readonly conversationId?: string;
  readonly sessionId?: string;
  readonly model?: string;
  readonly provider?: string;
  readonly plainCompletion: boolean;
  readonly workingDirectory?: string;
  /** What the turns are for, such as "single_chat". */
  readonly thinkingTask?: string;
  readonly temperature?: number;
  /** Somebody is there to answer the agent's questions. */
  readonly interactive: boolean;
  readonly responseLocale?: string;
}

/** What conversations add to the turns of an agent. None of it fails: a piece that can't be had is left out. */
export interface TurnContext {
  buildTurnFields(assembly: TurnAssembly): TurnOptions;
  /** The end of the system prompt; by the day it stays the same until midnight, unless something in it changes. */
  buildLayer2Tail(assembly: TurnAssembly, granularity: 'minute' | 'day'): string;
  /** The conversation's agent works in a copy of the folder's repository. */
  isWorktreeEnabled(conversationId: string): boolean;
}

export function turnAssemblyOf(options: EngineSessionOptions): TurnAssembly {
  const { brain = {}, conversationId, sessionId, thinkingTask, temperature, responseLocale } = options;
  const plainCompletion = options.plainCompletion === true;
  return present({
    conversationId,
    sessionId: sessionId || undefined,
    model: brain.model || undefined,
    provider: brain.provider || undefined,
    plainCompletion,
    workingDirectory: options.workingDirectory?.trim() ? options.workingDirectory : undefined,
    thinkingTask,
    temperature,
    interactive: options.interactive === true && !plainCompletion,
    responseLocale,
    ...sessionGovernanceAssembly(options),
  });
}
