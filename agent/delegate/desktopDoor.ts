// Asks the desktop whether a tool call may run, for agents that talk with nobody. The desktop says in the agent's home where
// it answers; when it doesn't, the call is refused.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { jsonIn, number, record, text } from '../../src/base/loose.ts';
import { DESKTOP_DOOR, type PermissionRequestFrame } from '../contract.ts';
import type { Answer } from '../turn/desk.ts';

const NOBODY: Answer = { allowed: false, reason: 'Nobody is there to approve this. Go on without it.' };

export async function askAtDoor(
  home: string,
  sessionId: string,
  { tool_name, tool_input, reason, cwd }: PermissionRequestFrame,
  signal: AbortSignal,
): Promise<Answer> {
  const { port, token } = doorOf(home);
  if (!port) return NOBODY;
  try {
    const response = await fetch(`http://127.0.0.1:${port}/decide`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify({
        ...{ kind: 'permission-request', toolName: tool_name, input: tool_input },
        ...{ reason, cwd, sessionId },
      }),
      signal,
    });
    const { approved, reason: why } = record(await response.json());
    return { allowed: approved === true, ...(text(why) && { reason: text(why) }) };
  } catch {
    signal.throwIfAborted();
    return NOBODY;
  }
}

function doorOf(home: string): { readonly port: number; readonly token: string } {
  try {
    const { port, token } = record(jsonIn(readFileSync(join(home, ...DESKTOP_DOOR), 'utf8')));
    return { port: number(port), token: text(token) };
  } catch {
    // The desktop isn't there.
    return { port: 0, token: '' };
  }
}
