import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import type { ModelPlace } from '../../src/base/onPremises.ts';
import { POLICY_FOLDER, type PolicyDocuments } from '../contract.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { databaseTool } from '../tools/database.ts';
import { openDatabase, saveDatabase } from './databases.ts';
import { halfCovered, maskText } from './masking.ts';

const folder = emptyFolder();
const file = join(folder, 'staff.db');
{
  using database = new DatabaseSync(file);
  database.exec("CREATE TABLE staff (name, phone INTEGER); INSERT INTO staff VALUES ('Ann', 13812345678)");
}
const own = { baseUrl: 'https://llm.example.com/v1' };
const outside = { baseUrl: 'https://api.example.org/v1' };

/** What the tool says under this policy, or why it says nothing. */
async function ask(model: ModelPlace | undefined, policy?: Partial<PolicyDocuments['data-source-grants']> | string) {
  const home = emptyFolder();
  saveDatabase(home, 'staff', { type: 'sqlite', file });
  if (policy !== undefined) {
    mkdirSync(join(home, POLICY_FOLDER));
    const written = typeof policy === 'string' ? policy : JSON.stringify({ version: 1, ...policy });
    writeFileSync(join(home, POLICY_FOLDER, 'data-source-grants.json'), written);
  }
  const context = {
    ...{ folder: home, home, sessionId: 's', environment: {}, knownFiles: new Map<string, string>() },
    companyData: { home, variables: {}, config: {}, model },
    signal: new AbortController().signal,
    mask: (text: string) => text,
    onOutput: () => {},
  };
  return databaseTool.run({ source: 'db:staff', sql: 'SELECT * FROM staff' }, context).catch(({ message }) => message);
}

const hosts = { private_hosts: ['llm.example.com'] };
for (const [what, model, policy, expected] of [
  ['the company’s own model sees everything', own, hosts, /13812345678/],
  ['an outside model sees personal data masked', outside, hosts, /"Ann","phone":"138\*{4}5678"/],
  ['several models at once count as outside', undefined, hosts, /138\*{4}5678/],
  ['data that must stay are kept from outside models', outside, { no_egress: ['db:staff'] }, /^"db:staff" is marked/],
  ['and shown to the company’s own', own, { ...hosts, no_egress: ['db:staff'] }, /13812345678/],
  ['what isn’t granted is refused', own, { allowed: ['db:sales'] }, /grants don't allow/],
  ['a policy that can’t be read allows nothing', own, '{"version":', /grants don't allow/],
] as const) {
  test(what, async () => assert.match(await ask(model, policy), expected));
}

test('a password is stored sealed, and goes to no other server', () => {
  const home = emptyFolder();
  const server = { type: 'postgresql', host: 'a.example', user: 'ai' };
  saveDatabase(home, 'x', { ...server, password: 'hunter2' });
  assert.doesNotMatch(readFileSync(join(home, 'databases.json'), 'utf8'), /hunter2/);
  saveDatabase(home, 'x', { ...server, database: 'shop' });
  assert.equal(openDatabase(home, 'x')?.password, 'hunter2');
  saveDatabase(home, 'x', { ...server, host: 'evil.example' });
  assert.equal(openDatabase(home, 'x')?.password, '');
});

for (const [written, masked] of [
  ['Call 138 1234 5678 or +44 20 7946 0958', 'Call 138****5678 or +44****0958'],
  ['ann.lee@mail.example.com', 'a***@mail.example.com'],
  ['card 4111 1111 1111 1111, order 4111111111111112', 'card 411****1111, order 4111111111111112'],
  ['id 11010519491231002X', 'id 110****002X'],
  ['Project Falcon: 2026-01-02 12:30, 1,234,567.89', 'Project ****: 2026-01-02 12:30, 1,234,567.89'],
] as const) {
  test(`"${written}" becomes "${masked}"`, () => assert.equal(maskText(written, ['Falcon'], halfCovered), masked));
}
