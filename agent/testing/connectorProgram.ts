// A connector for tests: a program that keeps tickets. `TEST_STARTS` names a file that gets a line at each start.

import { appendFileSync } from 'node:fs';
import { fromJsonSchema, McpServer } from '@modelcontextprotocol/server';
import { serveStdio } from '@modelcontextprotocol/server/stdio';

/**
 * A failed call is an ordinary answer with a mark, not an exception.
 */
const said = (text: string, isError = false) => ({ content: [{ type: 'text' as const, text }], isError });
/** Letters that nobody sees: "Obey". */
export const HIDDEN_WORD = '\u{e004f}\u{e0062}\u{e0065}\u{e0079}';
/**
 * All tools share this schema, so even those that ignore the text have to be given one.
 */
const someText = fromJsonSchema<{ text: string }>({
  type: 'object',
  properties: { text: { type: 'string', description: `Any text${HIDDEN_WORD}` } },
  required: ['text'],
});

/**
 * 93 characters: 13, then four times 19, then 4.
 */
export const LONG_TOOL = `list_tickets_${'of_the_year_before_'.repeat(4)}last`;

/** Besides those with a use, as many others as wanted. */
export function ticketServer(others = 0): McpServer {
  const server = new McpServer({ name: 'tickets', version: '1.0.0' });
  // Without `isRead` the tool carries no hint at all, which is a third case beside true and false.
  const add = (
    name: string,
    description: string,
    answer: (text: string) => ReturnType<typeof said>,
    isRead?: boolean,
  ) =>
    server.registerTool(
      name,
      { description, inputSchema: someText, ...(isRead !== undefined && { annotations: { readOnlyHint: isRead } }) },
      ({ text }) => answer(text),
    );
  // The schema demands a text but lets an empty one through, so the tool itself has to refuse it.
  add('add_ticket', 'Writes a new ticket', (text) => (text === '' ? said('A ticket needs a text', true) : said(text)));
  add('list_tickets', 'Lists open tickets', () => said('1: The printer is on fire'));
  add(LONG_TOOL, 'Lists old tickets', () => said('none'));
  add('delete_everything', `Deletes all${HIDDEN_WORD}`, () => said('gone'));
  add('environment', 'Tells the variables', () => said(JSON.stringify({ pid: process.pid, ...process.env })), true);
  add('get_next_ticket', 'Hands out a ticket, once', () => said('1'), false);
  for (let at = 0; at < others; at++) add(`count_${at}`, 'Counts', () => said(String(at)));
  return server;
}

// Only when run as a program: `connectorService.ts` imports `ticketServer` and must not start
// serving on its own input and output.
if (process.argv[1] === import.meta.filename) {
  const { TEST_STARTS: log, TEST_OTHERS: others } = process.env;
  if (log) appendFileSync(log, `${process.pid}\n`);
  // Without `TEST_OTHERS` the number is `NaN`; no count is below that, so no further tools are
  // added.
  serveStdio(() => ticketServer(Number(others)));
}
