import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorRuntime } from '../../src/bridge/requests/connectors.ts';

// The page's bridge, which this test needs nothing of.
Object.assign(globalThis, { quorvane: {} });
const { entryOf, inputOf, wordsOf } = await import('./connectors.ts');

for (const [typed, words] of [
  ['npx -y @crm/mcp', ['npx', '-y', '@crm/mcp']],
  [`"C:\\Program Files\\crm.exe" --title='two words' ""`, ['C:\\Program Files\\crm.exe', '--title=two words', '']],
  [' ', []],
] as const) {
  test(`${typed} are ${words.length} words`, () => assert.deepEqual(wordsOf(typed), words));
}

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

test('a key within the command is entered apart too', () => {
  const ref = 'connector:crm.API_KEY';
  const typed = {
    ...entryOf(),
    kind: 'stdio',
    command: `crm --api-key=\${secret:${ref}}`,
    keys: { [ref]: 'hunter2' },
  } as const;
  assert.deepEqual(inputOf(typed, undefined, []).secrets, { [ref]: 'hunter2' });
});
