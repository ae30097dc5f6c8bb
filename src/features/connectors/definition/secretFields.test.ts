/*
 * Checks that the places of secrets in a connector are listed, that a copy can be pointed at other
 * secrets, and that arguments are masked for display.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorDef } from './connectorDef.ts';
import { connectorSecretFields, maskSecretArgs, rewriteSecretRefs } from './secretFields.ts';

type Secrets = Pick<ConnectorDef, 'transport' | 'auth'>;
/**
 * The backslash keeps the first `${` literal: "a" gives `${secret:a}`.
 */
const secret = (ref: string) => `\${secret:${ref}}`;
const bearer = { kind: 'bearer', secretRef: 'a' } as const;
const program: Secrets = {
  transport: {
    kind: 'stdio',
    command: secret('a'),
    args: ['-x', secret('b')],
    env: { KEY: `k ${secret('a')}`, NAME: 'x' },
  },
  auth: bearer,
};
const service: Secrets = {
  transport: { kind: 'http', url: 'https://a.example', headers: { Authorization: secret('a'), Accept: 'x' } },
  auth: bearer,
};

test('the places of secrets are named, each once', () => {
  // Arguments are named by position, variables by name; the bearer token adds its own variable.
  assert.deepEqual(connectorSecretFields(program), ['command', 'args[1]', 'KEY', 'QUORVANE_CONNECTOR_TOKEN']);
  // The header and the bearer token both lead to `Authorization`, which is listed once.
  assert.deepEqual(connectorSecretFields(service), ['Authorization']);
});

test('a copy refers to other secrets', () => {
  // One character beyond the 64 allowed, so it is no reference and stays, although the map has an
  // entry for it.
  const tooLong = secret('a'.repeat(65));
  const others = new Map([
    ['a', 'new'],
    ['a'.repeat(65), 'new'],
  ]);
  assert.deepEqual(rewriteSecretRefs({ ...program, name: tooLong }, others), {
    transport: {
      kind: 'stdio',
      command: secret('new'),
      args: ['-x', secret('b')],
      env: { KEY: `k ${secret('new')}`, NAME: 'x' },
    },
    auth: { kind: 'bearer', secretRef: 'new' },
    name: tooLong,
  });
  const bare: Secrets = { transport: { kind: 'stdio', command: tooLong, args: [] }, auth: { kind: 'none' } };
  assert.deepEqual(rewriteSecretRefs(bare, others), bare);
});

test('arguments are shown without secrets', () => {
  // The second `--token` is followed by another option, which must not be masked as its value.
  const args = ['--api-key=x', '--token', 'x', '--verbose', 'x', '--token', '--port', '80'];
  const shown = ['--api-key=******', '--token', '******', '--verbose', 'x', '--token', '--port', '80'];
  assert.deepEqual(maskSecretArgs(args), shown);
});
