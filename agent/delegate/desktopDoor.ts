// Asks the desktop whether a tool call may run, for agents that talk with nobody. The desktop says in the agent's home where
// it answers; when it doesn't, the call is refused.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { jsonIn, number, record, text } from '../../src/base/loose.ts';
import { DESKTOP_DOOR, type PermissionRequestFrame } from '../contract.ts';
import type { Answer } from '../turn/desk.ts';

/** The answer when the desktop isn't there. */
export const NOBODY: Answer = { allowed: false, reason: 'Nobody is there to approve this. Go on without it.' };

interface AskedAs {
  /** "tool-policy": only what rules forbid is refused, and a person is asked only about danger. */
  readonly kind?: 'permission-request' | 'tool-policy';
  /** That has said yes. */
  readonly hook?: string;
}

export async function askAtDoor(
  home: string,
  sessionId: string,
  { tool_name, tool_input, reason, cwd }: PermissionRequestFrame,
  signal: AbortSignal,
  { kind = 'permission-request', hook = '' }: AskedAs = {},
): Promise<Answer> {
  const { port, token } = doorOf(home);
  if (!port) return NOBODY;
  try {
    const response = await fetch(`http://127.0.0.1:${port}/decide`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify({
        ...{ kind, toolName: tool_name, input: tool_input },
        ...{ reason, cwd, sessionId },
        ...(kind === 'tool-policy' && { ask: true, hook }),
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
