// Corrections of a session's history from outside its turns, and its end.

import { type Loose, number, text } from '../../src/base/loose.ts';
import type { ForgetReply, ForgetRequest } from '../contract.ts';
import { forget, forgetAll } from '../memory/forget.ts';
import { Refusal } from './refusal.ts';

export function deleteConversation(home: string, id: string): Loose {
  forgetAll(home, id);
  return { ok: true };
}

/** Forgets what the person took back. */
export function deleteMessages(home: string, id: string, body: Loose): ForgetReply {
  const reply = forget(home, id, {
    part: parts.find((part) => part === body.part) ?? 'turn',
    turn_id: text(body.turn_id),
    user_turn: number(body.user_turn, -1),
    text: text(body.text),
    expect_text: text(body.expect_text),
  });
  if (!reply) throw new Refusal(404, 'session_not_found', 'The agent has no history of this session');
  return reply;
}

const parts: readonly ForgetRequest['part'][] = ['turn', 'assistant', 'text'];
