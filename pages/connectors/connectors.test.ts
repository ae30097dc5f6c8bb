/*
 * Checks how a command line becomes words and how a form's entry becomes a connector plus its
 * secrets. Most tests make the full round: inputOf builds a connector, entryOf turns it back into
 * a form, and inputOf runs again on the result. What is stored must survive that unless a new
 * value was typed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorRuntime } from '../../src/bridge/requests/connectors.ts';

// The page's bridge, which this test needs nothing of.
Object.assign(globalThis, { quorvane: {} });
/**
 * Imported dynamically because static imports are evaluated before the assignment above, so the
 * module would load without the global.
 */
const { entryOf, inputOf, isKey, wordsOf } = await import('./connectors.ts');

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
  // The last word is a lone double quote. It has to come back from entryOf as an escaped one, or
  // the second inputOf would split the command differently.
  const typed = { ...entryOf(), name: 'CRM', kind: 'stdio', command: 'crm "a b" \'"\'', values } as const;
  const first = inputOf({ ...typed, values: [...values] }, undefined, []);
  assert.doesNotMatch(JSON.stringify(first.connector), /hunter2/);
  assert.deepEqual(first.secrets, { 'connector:crm.API_KEY': 'hunter2' });

  const saved = { def: first.connector } as ConnectorRuntime;
  const entry = entryOf(saved);
  assert.deepEqual(entry.values[0], { name: 'API_KEY', value: '' });
  // An empty value whose old one is a reference keeps that reference, so no secret is sent that
  // could overwrite the stored key.
  assert.deepEqual(inputOf(entry, saved, ['crm']), { connector: first.connector, secrets: {} });
});

test('keys with long names that begin alike stay apart', () => {
  // References are cut to 64 characters. With an id of 19 characters or more both names are cut to
  // the same text, and the second then ends in "_2".
  const long = 'GOOGLE_SERVICE_ACCOUNT_PRIVATE_KEY';
  const values = [
    { name: long, value: 'one' },
    { name: `${long}_ID`, value: 'two' },
  ];
  const name = 'The connector of our accounts team';
  const { connector, secrets } = inputOf({ ...entryOf(), name, kind: 'stdio', values }, undefined, []);
  assert.deepEqual(Object.values(secrets ?? {}), ['one', 'two']);

  const saved = { def: connector } as ConnectorRuntime;
  const entry = entryOf(saved);
  Object.assign(entry.values[1] ?? {}, { value: 'new' });
  // The reference is taken from the saved connector, not made anew, so only the second secret is
  // sent and the definition stays equal.
  const changed = inputOf(entry, saved, []);
  assert.deepEqual(changed, { connector, secrets: { [Object.keys(secrets ?? {})[1] ?? '']: 'new' } });
});

test('what is stored as a key stays hidden, whatever its name', () => {
  const transport = {
    kind: 'stdio',
    command: 'crm',
    args: [],
    env: { DB: '${secret:connector:crm.DB}', REGION: 'eu' },
  };
  const saved = { def: { id: 'crm', transport } } as unknown as ConnectorRuntime;
  assert.deepEqual([isKey('DB', saved), isKey('REGION', saved)], [true, false]);
});

test('a key within the command is entered apart too', () => {
  const ref = 'connector:crm.API_KEY';
  const typed = {
    ...entryOf(),
    kind: 'stdio',
    command: `crm --api-key=\${secret:${ref}}`,
    keys: { [ref]: 'hunter2' },
  } as const;
  // The typed value goes under the reference that already stands in the command; no new name is
  // made from the id.
  assert.deepEqual(inputOf(typed, undefined, []).secrets, { [ref]: 'hunter2' });
});
