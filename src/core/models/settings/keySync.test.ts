import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readAgentHome } from '../../../../agent/home/agentHome.ts';
import { endpointFor } from '../../../../agent/model/endpoint.ts';
import { silentLog } from '../../../base/log/log.ts';
import { agentHomeFiles, readAgentEnv } from '../agentHome/envFile.ts';
import { upsertQuorvaneConfigModelDict } from '../agentHome/modelBlock.ts';
import { withdrawClaudeCodeKeys, writeClaudeCodeSettings } from './claudeCode.ts';
import { type KeySyncOptions, type KeyToSync, syncApiKey, upsertYamlProvider } from './keySync.ts';
import { shutUntilKeysArrive, waitForStartupKey } from './startupKey.ts';

function targets(registry?: KeySyncOptions['registry']) {
  // One new folder serves as both homes, so settings.json, .env and config.yaml lie side by side,
  // and no test sees the files of another.
  const folder = mkdtempSync(join(tmpdir(), 'key-sync-'));
  const logged: unknown[] = [];
  const note = (...line: unknown[]) => void logged.push(line);
  const logger = { ...silentLog, info: note, warn: note };
  const options = { registry, claudeHome: folder, quorvaneHome: folder, agentFiles: agentHomeFiles, logger };
  return {
    folder,
    logged,
    sync: (key: KeyToSync) => syncApiKey(key, options),
    read: (name: string) => readFileSync(join(folder, name), 'utf8'),
  };
}

test('a key reaches every agent, whatever fails on the way, and never the log', async () => {
  const taken: unknown[] = [];
  // The failing engine comes first, so that "own" shows that the loop went on. "plain" has no
  // updateApiKeys and turns up neither among the updated nor among the errors.
  const engines: Readonly<Record<string, { updateApiKeys?: (keys: unknown) => void }>> = {
    broken: {
      updateApiKeys: () => {
        throw new Error('busy');
      },
    },
    plain: {},
    own: { updateApiKeys: (keys) => void taken.push(keys) },
  };
  const { sync, read, logged } = targets({
    list: () => Object.keys(engines).map((engineId) => ({ engineId })),
    get: (engineId) => engines[engineId],
  });
  const key = { provider: 'anthropic', apiKey: 'sk-secret', baseUrl: 'https://api.example' };
  assert.deepEqual(await sync(key), {
    engineUpdated: ['own'],
    claudeSettingsWritten: true,
    quorvaneConfigWritten: true,
    errors: [{ step: 'engine:broken', message: 'busy' }],
  });
  assert.deepEqual(taken, [{ anthropic: 'sk-secret' }]);
  const env = { ANTHROPIC_API_KEY: 'sk-secret', ANTHROPIC_BASE_URL: 'https://api.example' };
  assert.deepEqual(JSON.parse(read('settings.json')), { env });
  assert.equal(read('.env'), 'ANTHROPIC_API_KEY=sk-secret\n');
  assert.match(read('config.yaml'), /key_env: ANTHROPIC_API_KEY\n {4}api_mode: anthropic_messages\n$/);
  // .env is left out here, as it is the one file of the own agent that has to hold the key.
  assert.doesNotMatch(JSON.stringify(logged) + read('config.yaml'), /sk-secret/);

  // The same key once more changes no file, and both flags say so.
  const again = await sync(key);
  assert.deepEqual([again.claudeSettingsWritten, again.quorvaneConfigWritten], [false, false]);
  // An empty key leaves its variable empty in .env but takes key and address out of Claude Code's
  // settings. That needs syncApiKey's order: the old key is read from .env for the comparison
  // before the later step empties it.
  await sync({ provider: 'anthropic', apiKey: '' });
  assert.equal(read('.env'), 'ANTHROPIC_API_KEY=\n');
  assert.deepEqual(JSON.parse(read('settings.json')), { env: {} });
});

test('Claude Code gets keys only where it is installed, and keeps none that went away here', async () => {
  const { folder, sync, read } = targets();
  const claudeHome = join(folder, 'nobody');
  const key = { provider: 'qwen', apiKey: 'sk-ours' };
  // A missing Claude Code folder means that it isn't installed: nothing is written, and the folder
  // isn't created either.
  assert.equal(writeClaudeCodeSettings(claudeHome, key, silentLog), false);
  assert.equal(existsSync(claudeHome), false);

  // Puts sk-ours into .env, from where readAgentEnv takes it below.
  await sync(key);
  const own = { env: { DASHSCOPE_API_KEY: 'sk-ours', OPENAI_API_KEY: 'sk-own', ANTHROPIC_BASE_URL: 'https://own' } };
  writeFileSync(join(folder, 'settings.json'), JSON.stringify(own));
  // A variable goes only if its value is the one given here. DASHSCOPE_API_KEY matches and is
  // removed; OPENAI_API_KEY holds sk-own, not "other", and stays, as does the address, for which
  // no Anthropic key was given.
  assert.equal(withdrawClaudeCodeKeys(folder, { ...readAgentEnv(folder), OPENAI_API_KEY: 'other' }, silentLog), true);
  const { DASHSCOPE_API_KEY: _, ...left } = own.env;
  assert.deepEqual(JSON.parse(read('settings.json')), { env: left });
});

test('the agent itself finds the key, the address and its main model', async () => {
  const { folder, sync } = targets();
  await sync({ provider: 'qwen', apiKey: 'sk-qwen' });
  const baseUrl = 'http://127.0.0.1:1/v1';
  // The main model brings its own key, so the two lookups below can show that neither gets the
  // other's.
  upsertQuorvaneConfigModelDict(folder, { defaultName: 'main', provider: 'custom', baseUrl, apiKey: 'sk-main' });
  const home = readAgentHome(folder, {}, {});
  const { apiKey, model } = endpointFor({}, home) ?? {};
  assert.deepEqual([apiKey, model], ['sk-main', 'main']);
  const other = endpointFor({ provider: 'qwen', model: 'qwen-max' }, home);
  assert.deepEqual([other?.apiKey, other?.format], ['sk-qwen', 'chat_completions']);
  // The sync was given no address, so the provider's default one is expected.
  assert.match(other?.baseUrl ?? '', /^https:.*\/compatible-mode\/v1$/);
});

test('Claude Code’s other settings stay; a damaged file is set aside, not lost', async () => {
  const { folder, sync, read } = targets();
  // JSON.parse refuses a leading byte order mark, so the file can be read only if the mark is
  // taken off first.
  writeFileSync(join(folder, 'settings.json'), '\uFEFF{"permissions": {"deny": ["rm"]}, "env": {"A": "1"}}');
  await sync({ provider: 'qwen', apiKey: 'k' });
  const expected = { permissions: { deny: ['rm'] }, env: { A: '1', DASHSCOPE_API_KEY: 'k' } };
  assert.deepEqual(JSON.parse(read('settings.json')), expected);

  // The trailing comma makes this invalid JSON. It counts as no error: a new file is written, and
  // the damaged text is kept unchanged under another name.
  writeFileSync(join(folder, 'settings.json'), '{"permissions": {},}');
  const { claudeSettingsWritten, errors } = await sync({ provider: 'qwen', apiKey: 'k' });
  assert.deepEqual([claudeSettingsWritten, errors], [true, []]);
  const [aside = ''] = readdirSync(folder).filter((name) => name.startsWith('settings.json.corrupt-'));
  assert.equal(read(aside), '{"permissions": {},}');
});

test('a provider id that could be more than a name is refused', async () => {
  const { sync, folder } = targets();
  // Written into YAML as it is, this id would add a "hooks" section of its own. The check throws
  // before config.yaml is touched, and the sync reports that as an error of this step.
  const { errors } = await sync({ provider: 'x:\nhooks:\n  a', apiKey: 'k' });
  assert.equal(errors[0]?.step, 'quorvane-config');
  assert.equal(readdirSync(folder).includes('config.yaml'), false);
});

// An empty text, an empty inline map with a comment, and an existing entry with wider indentation.
// In the last one key_env changes from Y to X in its place, while the comment, the note and the
// neighbour y stay.
for (const [text, expected] of [
  ['', 'providers:\n  x:\n    key_env: X\n    api_mode: chat_completions\n'],
  ['providers: {} # none\n', 'providers: # none\n  x:\n    key_env: X\n    api_mode: chat_completions\n'],
  [
    'providers:\n    x: # mine\n        key_env: Y\n        note: 1\n    y: {}\n',
    'providers:\n    x: # mine\n        key_env: X\n        note: 1\n        api_mode: chat_completions\n    y: {}\n',
  ],
] as const) {
  test(`adds a provider to ${JSON.stringify(text)}`, () => {
    const entry = { provider: 'x', keyEnv: 'X', apiMode: 'chat_completions' } as const;
    assert.equal(upsertYamlProvider(text, entry), expected);
    // Patching the result again must change nothing, or each sync would rewrite the file.
    assert.equal(upsertYamlProvider(expected, entry), expected);
  });
}

test('conversations wait for the first keys, but not for ever', async () => {
  // Before anything has been shut, the wait ends at once.
  await waitForStartupKey();
  const order: string[] = [];
  const keys = Promise.withResolvers<void>();
  shutUntilKeysArrive(keys.promise);
  const opened = waitForStartupKey().then(() => order.push('open'));
  order.push('keys');
  // Keys that fail to arrive open the gate too; otherwise a start without a network would block
  // every conversation.
  keys.reject(new Error('offline'));
  await opened;
  assert.deepEqual(order, ['keys', 'open']);
  // A pending promise alone doesn't keep Node running, so this timer does until the limit of 5 has
  // passed. The promise below never settles, which leaves that limit as the only way out.
  const timer = setTimeout(() => {}, 1000);
  shutUntilKeysArrive(new Promise(() => {}), 5);
  await waitForStartupKey();
  clearTimeout(timer);
});
