// The options that an employee offers at the end of a reply, under a heading of their own.

const MAX_OPTIONS = 8;
const MAX_CHARS = 160;

/** A heading that ends in a word for options, then the lines of the list. */
const optionsBlock =
  /(?:^|\n)[ \t]*(?:#{1,6}[ \t]+|\*\*|【)?[^\n]{0,40}?(?:选项|方案|方向|options|choices|ideas)(?:\*\*|】)?[ \t]*[:：]?(?:\*\*)?[ \t]*\n((?:[ \t]*(?:\n|(?:[-*•]|\(?\d{1,2}[.)、]|[A-Za-z][.)、])[ \t]*[^\n]*(?:\n|$)))+)/i;

export function extractBrainstormOptions(reply: unknown): string[] | undefined {
  const [, block = ''] = (typeof reply === 'string' && reply.match(optionsBlock)) || [];
  const options = new Map<string, string>();
  for (const line of block.split('\n')) {
    const bare = line
      .trim()
      .replace(/^[-*•]\s+/, '')
      .replace(/^\(?\d{1,2}[.)、]\s*/, '')
      .replace(/^[A-Za-z][.)、]\s*/, '')
      .trim();
    const option = bare.length > MAX_CHARS ? `${bare.slice(0, MAX_CHARS - 3)}…` : bare;
    if (option !== '' && !options.has(option.toLowerCase())) options.set(option.toLowerCase(), option);
    if (options.size === MAX_OPTIONS) break;
  }
  return options.size > 0 ? [...options.values()] : undefined;
}
