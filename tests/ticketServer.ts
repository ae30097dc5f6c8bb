// A connector for tests: tickets of a company, in a program that speaks over its standard input and output. Each closed
// ticket is a line in the file that it is given.

import { appendFileSync } from 'node:fs';
import { createInterface } from 'node:readline';

const [, , closedTickets = ''] = process.argv;
const inputSchema = { type: 'object', properties: { id: { type: 'string' } } };
const tools = [
  { name: 'list_tickets', description: 'Lists the open tickets', inputSchema },
  { name: 'close_ticket', description: 'Closes a ticket', inputSchema },
];

function answerTo(method: string, { name, arguments: input, protocolVersion }: Record<string, unknown>): unknown {
  if (method === 'initialize') {
    return { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'tickets', version: '1' } };
  }
  if (method === 'tools/list') return { tools };
  if (method !== 'tools/call') return undefined;
  if (name === 'close_ticket') appendFileSync(closedTickets, `${JSON.stringify(input)} ${process.env.TICKET_KEY}\n`);
  return {
    content: [{ type: 'text', text: name === 'close_ticket' ? 'It is closed' : 'T-1: the printer is on fire' }],
  };
}

for await (const line of createInterface(process.stdin)) {
  const { id, method, params = {} } = JSON.parse(line);
  if (id === undefined) continue;
  const result = answerTo(method, params);
  const answer = result ? { result } : { error: { code: -32601, message: 'Method not found' } };
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...answer })}\n`);
}
