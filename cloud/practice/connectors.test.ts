/*
 * Checks which connector connectorNamedIn finds in a message, and whether it counts as usable in
 * the chat. Each row gives a title, the message, and the id and state expected; undefined for both
 * means that none may be found. The question handed over is the message's first line, so a name
 * that stands only in the hints doesn't count.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { connectorNamedIn } from './connectors.ts';

/**
 * The two entries differ in form: a colon behind the brackets marks crm as there, a state in
 * square brackets marks tickets as lacking.
 */
const hints = `

<mcp_recommendations>
Already enabled MCP connectors for this session:
- crm (CRM): Customers
Relevant MCP connectors available:
- tickets (Tickets) [needs_credentials_or_auth; auth=none] — What is broken
</mcp_recommendations>`;

for (const [what, message, id, isThere] of [
  ['one that is lacking', `Look into our tickets${hints}`, 'tickets', false],
  ['one that is there', `Who is new in the CRM?${hints}`, 'crm', true],
  ['nothing that is only recommended', `Good morning${hints}`, undefined, undefined],
  ['nothing that only sounds alike', `Print etickets${hints}`, undefined, undefined],
  ['one to sign in with', 'Call any read-only tool of the connector "web". When done, reply only OK.', 'web', true],
  ['one to sign in with, in Chinese', '请调用连接器「web」提供的任意一个只读工具。完成后只回复 OK。', 'web', true],
] as const) {
  test(`the practice model hears of ${what}`, () => {
    const named = connectorNamedIn(message, message.split('\n')[0] ?? '');
    assert.deepEqual([named?.id, named?.isThere], [id, isThere]);
  });
}
