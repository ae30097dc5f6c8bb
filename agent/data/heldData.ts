// What a conversation holds of data that must stay with the company: as long as a source is marked 「不出网」, only the
// company's own models get to read a conversation in which it was asked.

import { i18nKey } from '../../src/base/texts/translate.ts';
import type { Session } from '../memory/session.ts';
import { inputOf } from '../model/message.ts';
import { type DataReader, databaseIn, mustStayFrom } from './access.ts';

export const HOLDS_COMPANY_DATA = i18nKey(
  '这个对话里有「不出网」数据源的数据，只有公司自己的模型能继续。请换回公司自己的模型，或新开一个对话',
);

export function mayReadConversation(
  session: Session,
  reader: DataReader,
  model: Parameters<typeof mustStayFrom>[2],
): boolean {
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
