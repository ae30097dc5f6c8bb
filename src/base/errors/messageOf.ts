// The text inside whatever was thrown or reported: a text, an error, or a record that carries one as `message` or `error`.

import { record, text } from '../loose.ts';

export function messageOf(raw: unknown): string {
  if (typeof raw === 'string') return raw;
  const { message, error } = raw instanceof Error ? { message: raw.message, error: undefined } : record(raw);
  return text(message) || text(error) || text(record(error).message);
}
