/*
 * Calls the functions that change settings directly, without a running service, and reads back
 * what they leave in `config.yaml` and `.env`. Each test has a home of its own, so their order
 * doesn't matter. The raw texts show where a value lies and what stayed untouched; the parsed
 * settings show what a reader gets.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { list, record } from '../../src/base/loose.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { editSettings, partOf } from '../home/editHome.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { changeAuxiliary, listAuxiliary, resetAuxiliary } from './auxiliary.ts';
import { deleteCredentials, setActiveModel, setCredentials } from './modelSettings.ts';
import { configurePlatform } from './platforms.ts';

/**
 * The comment on top shows whether an edit keeps what a person wrote. `model` comes last, so that
 * a test can append indented lines to it.
 */
const SETTINGS = `# mine
model:
  default: m1
  provider: one
  base_url: https://one.example/v1
  api_key: sk-one
`;

function homeWith(settings: string): string {
  const home = emptyFolder();
  writeFileSync(join(home, 'config.yaml'), settings);
  return home;
}
const settingsIn = (home: string) => readFileSync(join(home, 'config.yaml'), 'utf8');
const variablesIn = (home: string) => readFileSync(join(home, '.env'), 'utf8');

test('a provider’s key lies among the variables, and no key goes to another provider', () => {
  const home = homeWith(SETTINGS);
  const state = setCredentials(home, 'two', { api_key: 'sk-two', base_url: 'https://two.example/v1' });
  assert.deepEqual(state, { id: 'two', api_key_set: true, base_url: 'https://two.example/v1' });
  assert.equal(variablesIn(home), 'TWO_API_KEY=sk-two\n');
  assert.ok(settingsIn(home).startsWith('# mine\n') && !settingsIn(home).includes('sk-two'));

  const active = setActiveModel(home, { name: 'm2', provider: 'two' });
  assert.deepEqual(active, { name: 'm2', provider: 'two', base_url: 'https://two.example/v1' });
  // The old key belongs to provider 'one' and would otherwise be sent to the address of 'two'.
  assert.equal(record(readAgentHome(home).config.model).api_key, undefined);
  assert.equal(deleteCredentials(home, 'two').api_key_set, false);
});

test('what is said of an address stays with it', () => {
  const home = homeWith(`${SETTINGS}  api_mode: responses\n  extra_headers: { x-key: one }\n  context_length: 9\n`);
  const model = () => record(readAgentHome(home).config.model);
  setActiveModel(home, { name: 'm1' });
  assert.deepEqual([model().api_mode, model().context_length], ['responses', 9]);
  // With the new address the mode, the headers, the context length and the key are gone, while the
  // provider stays because none was named.
  setActiveModel(home, { name: 'm2', base_url: 'https://two.example/v1' });
  assert.deepEqual(model(), { default: 'm2', provider: 'one', base_url: 'https://two.example/v1' });
});

test('summaries have a model of their own until they follow the chat again', () => {
  const home = homeWith(SETTINGS);
  setCredentials(home, 'two', { api_key: 'sk-two', base_url: 'https://two.example/v1' });
  changeAuxiliary(home, 'compression', { provider: 'two', model: 'small' });
  // Reads the home anew at each call, and looks at the first slot only.
  const effective = () => record(record(list(listAuxiliary(home).slots)[0]).effective);
  assert.deepEqual([effective().provider, effective().model, effective().follows_main], ['two', 'small', false]);
  assert.throws(() => changeAuxiliary(home, 'compression', { provider: 'three', model: 'x' }), { status: 404 });
  // The provider vanishes behind the back of the slot, which still names it; the chat's model then
  // steps in instead of an error.
  editSettings(home, (settings) => {
    delete partOf(settings, 'providers').two;
  });
  assert.deepEqual([effective().model, effective().follows_main], ['m1', true]);
  resetAuxiliary(home, 'compression');
  assert.deepEqual([effective().provider, effective().model, effective().follows_main], ['one', 'm1', true]);
});

test('accounts of chat programs lie where the gateway reads them; a trial writes nothing', () => {
  const home = homeWith(SETTINGS);
  configurePlatform(home, 'wecom', { bot_id: 'b', secret: 's' });
  configurePlatform(home, 'telegram', { bot_token: 't', dry_run: true });
  // Holds for both calls above: the first account went to the variables alone, and the trial left
  // no trace.
  assert.equal(settingsIn(home), SETTINGS);
  configurePlatform(home, 'telegram', { bot_token: 't' });
  assert.equal(variablesIn(home), 'WECOM_BOT_ID=b\nWECOM_SECRET=s\n');
  const { gateway } = readAgentHome(home).config;
  assert.deepEqual(gateway, { platforms: { telegram: { bot_token: 't', enabled: true } } });
  // A missing secret is refused even though an earlier call gave one, and so are an empty account
  // and an id that looks like a path.
  for (const [id, body] of [
    ['wecom', { bot_id: 'b' }],
    ['telegram', {}],
    ['../x', { a: 'b' }],
  ] as const) {
    assert.throws(() => configurePlatform(home, id, body));
  }
});

test('damaged settings are never written over', () => {
  // The brace is never closed, so this can't be parsed, and an edit based on it would lose what
  // the person had written.
  const home = homeWith('model: {');
  assert.throws(() => setActiveModel(home, { name: 'm' }), { code: 'settings_damaged' });
  assert.equal(settingsIn(home), 'model: {');
});
