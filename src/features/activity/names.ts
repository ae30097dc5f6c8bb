// What running work is called: the names that people gave, never the ids that stand in for a missing one.

import { text } from '../../base/loose.ts';

const MAX_CHARACTERS = 40;

const ID_FORMS: readonly RegExp[] = [
  /^dsh:/i,
  /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i,
  /^[\da-f_-]{14,}$/i,
  /^(?:session|sess|thread|conv|turn|task|t)[_-]?[\da-f]{4,}(?:[_-]+[\da-f]+)*$/i,
  // A word, then many digits or nothing but hexadecimal ones.
  /^[a-z][a-z-]{0,20}[_:-](?=[a-z\d])(?:(?=(?:\D*\d){4})[a-z\d_:-]{8,}|[\da-f_-]{8,})$/i,
];

export const isOpaqueSessionId = (name: string): boolean => name === '' || ID_FORMS.some((form) => form.test(name));

/** On one line and cut to size; empty when it tells people nothing. */
export function sanitizeSessionName(given: unknown): string {
  const name = text(given)
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  if (isOpaqueSessionId(name)) return '';
  const characters = [...name];
  return characters.length > MAX_CHARACTERS ? `${characters.slice(0, MAX_CHARACTERS - 1).join('')}…` : name;
}
