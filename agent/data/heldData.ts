// What a conversation holds of data that must stay with the company: as long as a source is marked 「不出网」, only the
// company's own models get to read a conversation in which it was asked.

import type { ModelPlace } from '../../src/base/onPremises.ts';
import type { Session } from '../memory/session.ts';
import { inputOf } from '../model/message.ts';
import { type DataReader, databaseIn, mustStayFrom } from './access.ts';

export function mayReadConversation(session: Session, reader: DataReader, model: ModelPlace | undefined): boolean {
  return !databasesAskedIn(session).some((name) => mustStayFrom(reader, name, model));
}

/** Replies may repeat what was found, and so may a summary: the question tells where it came from. */
function databasesAskedIn({ said }: Session): readonly string[] {
  const answered = new Set(
    said.flatMap((message) => (message.role === 'tool' && !message.isError ? message.callId : [])),
  );
  const calls = said.flatMap((message) => (message.role === 'assistant' ? (message.calls ?? []) : []));
  const asked = calls.filter(({ id, name }) => name === 'db_query' && answered.has(id));
  return [...new Set(asked.map((call) => databaseIn(inputOf(call))))].filter(Boolean);
}
