// A model that refuses the content of a conversation refuses every later request that holds it as well. Finds what the
// refusal is probably about, so that it stays out and the chat goes on.

import { type Session, WITHHELD } from '../memory/session.ts';
import type { Message } from '../model/message.ts';

const isRequest = (message: Message) => message.role === 'user' && !message.steer;
const isWithheld = ({ content }: Message) => content === WITHHELD;

/** First what tools brought since the last reply, then all that followed from the person's message. False: nothing is left. */
export function withholdWork(session: Session): boolean {
  const { messages } = session.recent;
  const request = messages.findLastIndex(isRequest);
  const latestReply = messages.findLastIndex(({ role }) => role === 'assistant');
  const from = [latestReply, request].find(
    (position) => position >= request && !messages.slice(position + 1).every(isWithheld),
  );
  if (from !== undefined) session.withholdFrom(from + 1);
  return from !== undefined;
}

/** The person's latest message, with all that followed from it. */
export const withholdTurn = (session: Session): void =>
  session.withholdFrom(Math.max(0, session.recent.messages.findLastIndex(isRequest)));

/** Whether an older message may be at fault: another model took it, or the message before this one was refused, too. */
export function mayBeOlder(session: Session): boolean {
  const { messages, summary } = session.recent;
  const request = messages.findLastIndex(isRequest);
  const older = messages.slice(0, Math.max(0, request));
  if (older.length === 0) return summary !== '' && summary !== WITHHELD;
  const reply = older.findLast((message) => message.role === 'assistant');
  const isForeign = reply?.model !== undefined && reply.model !== session.reader;
  return isForeign || older.findLast(isRequest)?.content === WITHHELD;
}

/** The person's latest message, and what followed from it. */
export const onlyLatest = (history: readonly Message[]): readonly Message[] =>
  history.slice(Math.max(0, history.findLastIndex(isRequest)));

export const withholdOlder = (session: Session): void =>
  session.withholdOldest(session.recent.messages.findLastIndex(isRequest));
