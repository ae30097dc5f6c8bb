// All that is settled when an agent's process starts, as one text: when it differs, the conversation needs a new process.

import type { EngineSessionOptions } from './session.ts';
import { type TurnContext, turnAssemblyOf } from './turnAssembly.ts';

export function sessionFingerprint(options: EngineSessionOptions, context: TurnContext): string {
  const { brain = {}, conversationId = '', plainCompletion = false, role } = options;
  return JSON.stringify([
    role?.id ?? '',
    role?.systemPrompt ?? '',
    brain.model ?? '',
    brain.provider ?? '',
    brain.baseUrl ?? '',
    brain.apiKeyRef ?? '',
    options.workingDirectory ?? '',
    options.responseLocale ?? '',
    options.moa ?? null,
    // A connector that was added or taken away changes them.
    options.toolsets ?? null,
    plainCompletion,
    conversationId !== '' && context.isWorktreeEnabled(conversationId),
    // The date, the conversation's mode, the instructions of its folder.
    plainCompletion ? '' : context.buildLayer2Tail(turnAssemblyOf(options), 'day'),
  ]);
}
