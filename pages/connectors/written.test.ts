/*
 * Feeds connectorsWritten the forms in which settings and packages get copied, and text that it
 * must refuse.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { connectorsWritten } from './written.ts';

const server = { command: 'npx', args: ['-y', 'crm-mcp'] };
const crm = { connectors: [{ name: 'crm', server }] };
const whole = { mcpServers: { crm: server } };

// The single entry is no JSON by itself: it parses once its last comma is dropped and braces are
// put around it.
for (const [what, written, expected] of [
  ['the settings of an assistant', JSON.stringify(whole), crm],
  ['of another one', JSON.stringify({ servers: { crm: server } }), crm],
  ['a single entry', `"crm": ${JSON.stringify(server)},`, crm],
  ['a package', '@acme/crm-mcp@1.2', { connectors: [], package: { spec: '@acme/crm-mcp@1.2' } }],
  ['its command', ' npx -y crm-mcp ', { connectors: [], package: { spec: 'crm-mcp' } }],
  ['one in Python', 'uvx crm-mcp', { connectors: [], package: { spec: 'crm-mcp', runtime: 'python' } }],
] as const) {
  test(`understands ${what}`, () => assert.deepEqual(connectorsWritten(written), expected));
}

// In turn: blanks that no package has, a list without servers, broken JSON, and a dash where a
// package name would start.
for (const written of ['Install it first', '{"mcpServers":{}}', '{"crm":', '--help']) {
  test(`doesn't guess at ${written}`, () => assert.throws(() => connectorsWritten(written)));
}
