/*
 * Checks what `writeInboundConfigYaml` leaves in the agent's settings for different model choices,
 * by writing to real temporary folders and reading the result back. `anchored` does one such
 * round: it lays out a home with an `.env` file, runs the write, and gives the model entry
 * together with the number of saves. A damaged settings file and the move of an old DeepSeek
 * address have tests of their own. The home variables are pointed at an empty folder before any
 * test runs, so the results don't depend on the settings of whoever runs them.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import type { AppConfig, BrainProfile } from '../../core/accounts/appConfig.ts';
import { readQuorvaneModelConfig } from '../../core/models/agentHome/modelBlock.ts';
import { writeInboundConfigYaml } from './modelAnchor.ts';

/**
 * A new folder at each call, so no test sees what another one wrote.
 */
const emptyFolder = () => mkdtempSync(join(tmpdir(), 'anchor-'));
// Claude Code's settings lie in the user's home.
process.env.HOME = process.env.USERPROFILE = emptyFolder();

/** What the agent's settings say after the write, and whether the application's own were saved. */
async function anchored(profile: BrainProfile | undefined, env = '') {
  const home = emptyFolder();
  writeFileSync(join(home, '.env'), env);
  const appConfig: AppConfig = profile ? { brain: { profiles: { default: profile } } } : {};
  let saves = 0;
  const saveUserConfigOverrides = () => void saves++;
  await writeInboundConfigYaml({ appConfig, agentHome: () => home, saveUserConfigOverrides, log: silentLog });
  const { provider, baseUrl, apiKey, apiMode } = readQuorvaneModelConfig(home) ?? {};
  // `written` is `undefined` when no model was written, which is what the rows for incomplete
  // choices expect.
  return { written: provider && [provider, baseUrl, apiKey, apiMode], saves };
}

const local = 'http://localhost:11434/v1';
// Each row has a name, the chosen profile, the expected provider, address, key and API mode, and,
// where needed, the content of `.env`. The written provider is "custom" whatever was chosen, and a
// missing key is made up for the local address but not for the remote one: there it comes from
// `.env`, or nothing is written.
for (const [what, profile, written, env] of [
  ['a whole choice', { provider: 'ollama', baseUrl: local, apiKey: 'k' }, ['custom', local, 'k', 'chat_completions']],
  [
    'a model on this machine without a key',
    { provider: 'ollama', baseUrl: local },
    ['custom', local, 'local-no-key', 'chat_completions'],
  ],
  [
    'an endpoint of the user without a key',
    { provider: 'custom', baseUrl: local },
    ['custom', local, 'local-no-key', 'chat_completions'],
  ],
  [
    'a choice whose key the agent has',
    { provider: 'openai', baseUrl: 'https://a.example' },
    ['custom', 'https://a.example', 'sk', 'chat_completions'],
    'OPENAI_API_KEY=sk',
  ],
  [
    'Anthropic',
    { provider: 'anthropic', baseUrl: 'https://a.example', apiKey: 'k' },
    ['custom', 'https://a.example', 'k', 'anthropic_messages'],
  ],
  ['a choice without a key', { provider: 'openai', baseUrl: 'https://a.example' }, undefined],
  ['no choice', undefined, undefined],
] as const) {
  test(`the agent's settings after ${what}`, async () => {
    // `model: 'm'` completes each profile, so the rows vary only in provider, address and key.
    // Without a profile, `undefined` goes on as it is.
    assert.deepEqual((await anchored(profile && { model: 'm', ...profile }, env)).written, written);
  });
}

test('whoever chose a model hears what is saved while the agent’s settings are damaged', async () => {
  const home = emptyFolder();
  // An opened list that is never closed isn't valid YAML, so the file counts as damaged.
  writeFileSync(join(home, 'config.yaml'), 'x: [');
  const appConfig = { brain: { profiles: { default: { provider: 'ollama', model: 'm', baseUrl: local } } } };
  const needs = { appConfig, agentHome: () => home, saveUserConfigOverrides: () => {}, log: silentLog };
  await assert.rejects(writeInboundConfigYaml(needs), { code: 'AGENT_SETTINGS_DAMAGED', message: /^已保存/ });
});

for (const [before, after, savedTimes] of [
  ['https://api.deepseek.com/', 'https://api.deepseek.com/v1', 1],
  ['https://api.deepseek.com/v1', 'https://api.deepseek.com/v1', 0],
  ['https://proxy.example', 'https://proxy.example', 0],
] as const) {
  test(`the DeepSeek address ${before} becomes ${after}`, async () => {
    // The migration itself only lowers the case of the provider, so the space after "DeepSeek "
    // has to be gone from the profile that `readModelSettings` gives.
    const { written, saves } = await anchored({ provider: 'DeepSeek ', model: 'm', apiKey: 'k', baseUrl: before });
    assert.deepEqual([written?.[1], saves], [after, savedTimes]);
  });
}
