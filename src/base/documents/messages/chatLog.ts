// Recognises chats that were exported as text: "[time] speaker: message", with further lines below.

export interface ChatLine {
  /**
   * Trimmed but never parsed, so it may be empty, as for "[ ]".
   */
  readonly at: string;
  readonly speaker: string;
  readonly message: string;
}

/**
 * Empty lines and those before the first beginning are dropped; without a beginning the result is
 * empty.
 */
export function parseChatExport(text: string): ChatLine[] {
  const found: { readonly at: string; readonly speaker: string; readonly messages: string[] }[] = [];
  for (const line of text.split('\n').map((one) => one.trim())) {
    const begun = beginningOf(line);
    if (begun) found.push(begun);
    else if (line) found.at(-1)?.messages.push(line);
  }
  return found.map(({ messages, ...line }) => ({ ...line, message: messages.join('\n').trim() }));
}

function beginningOf(line: string) {
  const bracket = line.startsWith('[') ? line.indexOf(']') : -1;
  // Searched from the bracket on, so colons in the time don't count: "[10:30] Ann: hi" gives 6 and
  // 11. "[]" begins nothing.
  const colon = bracket > 1 ? line.indexOf(':', bracket) : -1;
  const speaker = colon > 0 ? line.slice(bracket + 1, colon).trim() : '';
  if (!speaker) return undefined;
  return { at: line.slice(1, bracket).trim(), speaker, messages: [line.slice(colon + 1).trim()] };
}
