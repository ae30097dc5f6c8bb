/*
 * Checks both halves of masking: gathering secrets from real files in a temporary folder, and
 * replacing them in a text. The first test spreads different values over the sources, so a missing
 * one shows which source was skipped. The second needs no files, as the masker is handed its
 * secrets directly.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { encryptLocalConfigString } from '../../base/localSeal.ts';
import { configuredSecretValues, maskerOf } from './configuredSecrets.ts';

test('finds every configured secret once, whatever else can’t be read', () => {
  const agentHome = mkdtempSync(join(tmpdir(), 'secrets-'));
  writeFileSync(join(agentHome, '.env'), 'OPENAI_API_KEY="from env file"\nLANGUAGE=zh\n');
  const settings = {
    model: { default: 'm', api_key: 'from-config' },
    gateway: { telegram: { bot_token: 'from-chat' } },
  };
  // JSON is valid YAML too, so the settings can be written without a YAML library.
  writeFileSync(join(agentHome, 'config.yaml'), JSON.stringify(settings));
  const databases = [{ name: 'shop', password: encryptLocalConfigString('Blue Horse', agentHome) }];
  writeFileSync(join(agentHome, 'databases.json'), JSON.stringify(databases));
  // 'worker' stands in two sources but is expected once. Quotes go only as a matching pair, so
  // '"odd' keeps its single one.
  const found = configuredSecretValues({
    ...{ agentHome, env: { GITHUB_TOKEN: "'quoted'", MY_PASSWORD: '"odd', HOME: '/home/me', OTHER_API_KEY: 'worker' } },
    appConfig: { workerApiKeys: { openai: 'worker', kimi: 'other' } },
    // Throws when it is asked, which must not cost the values of the other sources.
    stored: () => assert.fail('locked'),
  });
  assert.deepEqual(found.toSorted(), [
    '"odd',
    'Blue Horse',
    'from env file',
    'from-chat',
    'from-config',
    'other',
    'quoted',
    'worker',
  ]);
});

test('masks a secret in every way in which JSON writes it, and no short words', () => {
  const secret = 'a"b\\c d';
  // 'on' is below the shortest length and stays. The longest secret has to be tried first:
  // otherwise the shorter one would match inside it and leave "***e".
  const mask = maskerOf(['on', secret, `${secret}e`]);
  const nested = JSON.stringify({ text: JSON.stringify({ secret }) });
  assert.equal(mask(`on ${secret}e ${nested}`), `on *** ${nested.replace(/(?<=secret\\":\\").*(?=\\")/, '***')}`);
});
