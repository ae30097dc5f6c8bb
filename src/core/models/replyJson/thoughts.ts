// Some models think aloud in their reply, between tags. What they tried out there is no answer.

/** A section begins with its line: a tag that stands within a JSON string is part of that text. */
const SECTION = /^[ \t]*<(think|thinking|thought|reasoning)>[\s\S]*?(?:<\/\1>|(?![\s\S]))/gim;
/** Some servers keep the opening tag to themselves. */
const LONE_END = /<\/(?:think|thinking|thought|reasoning)>[ \t]*(?=[\r\n{[]|```|(?![\s\S]))/i;

/** The reply without its thoughts, also without those that are still going on. */
export function withoutThoughts(reply: string): string {
  const said = reply.replace(SECTION, '');
  const end = LONE_END.exec(said);
  return end ? said.slice(end.index + end[0].length) : said;
}
