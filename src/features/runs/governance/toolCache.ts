// Answers agents that ask, before they run a tool, whether the same call was made earlier in the run.

import { BoundedMap } from '../../../base/boundedMap.ts';
import { type Loose, text } from '../../../base/loose.ts';
import type { TurnIo } from '../../workflow/turns/turnHooks.ts';
import type { ToolMemory } from './toolMemory.ts';

/** Such agents say that they can take an answer in place of the call. */
export const TAKES_ANSWERS = 'pre_tool_call_respond';

const MAX_GOVERNED_SESSIONS = 500;
const governedSessions = new BoundedMap<string, { readonly memory: ToolMemory; readonly supports: TurnIo['supports'] }>(
  MAX_GOVERNED_SESSIONS,
);

export const answerFrom = (memory: ToolMemory, { sessionId, supports }: TurnIo): void =>
  void governedSessions.set(sessionId, { memory, supports });

export interface ToolCacheAnswer {
  readonly hit: boolean;
  readonly result?: string;
}

export async function lookupToolCache({ sessionId, toolName, input }: Loose): Promise<ToolCacheAnswer> {
  const session = governedSessions.get(text(sessionId));
  const name = text(toolName);
  if (!session || !name || session.supports(TAKES_ANSWERS) !== true) return { hit: false };
  const known = session.memory.lookup(name, input ?? {});
  const result = known && (await session.memory.fullText(known));
  return result === undefined ? { hit: false } : { hit: true, result };
}
