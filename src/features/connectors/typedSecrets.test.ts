import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withSecretsApart } from './typedSecrets.ts';

test('keys typed into a command are stored apart, and what is stored already stays', () => {
  const typed = ['-y', '@pay/mcp', '--api-key=hunter-one', '--token', 'hunter-two', '--max-tokens=4000', '--verbose'];
  const env = {
    DATABASE_URL: 'postgresql://ann:hunter-three@db.example/crm',
    GIT_AUTHOR_EMAIL: 'a@b.example',
    APP_KEY: 'plain',
  };
  const transport = { kind: 'stdio', command: 'npx', args: typed, env };
  const { connector, secrets } = withSecretsApart({ id: 'pay', transport });
  assert.deepEqual(connector.transport, {
    ...transport,
    args: [
      ...['-y', '@pay/mcp', '--api-key=${secret:connector:pay.api-key}', '--token', '${secret:connector:pay.token}'],
      ...['--max-tokens=4000', '--verbose'],
    ],
    env: {
      DATABASE_URL: 'postgresql://ann:${secret:connector:pay.DATABASE_URL}@db.example/crm',
      GIT_AUTHOR_EMAIL: 'a@b.example',
      APP_KEY: '${secret:connector:pay.APP_KEY}',
    },
  });
  assert.deepEqual(Object.values(secrets), ['hunter-one', 'hunter-two', 'hunter-three', 'plain']);
  assert.deepEqual(withSecretsApart(connector), { connector, secrets: {} });

  const args = ['--api-key=${secret:connector:pay.api-key}', '--api-key=hunter-four'];
  const more = withSecretsApart({ id: 'pay', transport: { ...transport, args, env: {} } });
  assert.deepEqual(more.secrets, { 'connector:pay.api-key_2': 'hunter-four' });
});
