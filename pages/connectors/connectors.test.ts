import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorRuntime } from '../../src/bridge/requests/connectors.ts';

// The page's bridge, which this test needs nothing of.
Object.assign(globalThis, { quorvane: {} });
const { entryOf, inputOf, newId, wordsOf } = await import('./connectors.ts');

for (const [typed, words] of [
  ['npx -y @crm/mcp', ['npx', '-y', '@crm/mcp']],
  [`"C:\\Program Files\\crm.exe" --title='two words' ""`, ['C:\\Program Files\\crm.exe', '--title=two words', '']],
  [' ', []],
] as const) {
  test(`${typed} are ${words.length} words`, () => assert.deepEqual(wordsOf(typed), words));
}

test('an id is new, whatever the name', () => {
  assert.equal(newId('Our CRM!', ['our-crm']), 'our-crm-2');
  assert.equal(newId('客户管理', ['connector']), 'connector-2');
});

test('keys are sent apart, and stay stored when nobody types new ones', () => {
  const values = [
    { name: 'API_KEY', value: 'hunter2' },
    { name: 'REGION', value: 'eu' },
  ];
  const typed = { ...entryOf(), name: 'CRM', kind: 'stdio', command: 'crm "a b" \'"\'', values } as const;
  const first = inputOf({ ...typed, values: [...values] }, undefined, []);
  assert.doesNotMatch(JSON.stringify(first.connector), /hunter2/);
  assert.deepEqual(first.secrets, { 'connector:crm.API_KEY': 'hunter2' });

  const saved = { def: first.connector } as ConnectorRuntime;
  const entry = entryOf(saved);
  assert.deepEqual(entry.values[0], { name: 'API_KEY', value: '' });
  assert.deepEqual(inputOf(entry, saved, ['crm']), { connector: first.connector, secrets: {} });
});
