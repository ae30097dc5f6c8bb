// Corrections of a session's history from outside its turns, and its end.

import { type Loose, number, text } from '../../src/base/loose.ts';
import { Session } from '../memory/session.ts';
import { Refusal } from './refusal.ts';

export function deleteConversation(home: string, id: string): Loose {
  new Session(home, id).erase();
  return { ok: true };
}

/** Forgets what the person took back. */
export function deleteMessages(home: string, id: string, body: Loose): Loose {
  const session = new Session(home, id);
  session.refresh();
  if (session.isEmpty) throw new Refusal(404, 'session_not_found', 'The agent has no history of this session');
  const part = text(body.part) === 'assistant' ? 'assistant' : 'turn';
  const reason = session.remove({ userTurn: number(body.user_turn, -1), part, expected: text(body.expect_text) });
  return reason ? { ok: false, reason } : { ok: true };
}
