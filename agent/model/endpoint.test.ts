/*
 * Checks how endpointFor picks model, address, key, form and window from a real settings folder.
 * The folder is written and read once while the module loads, and all cases share the resulting
 * home, so a changed setting can affect every row. Each row compares five values of one endpoint;
 * the last test covers the case where there is none.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readAgentHome } from '../home/agentHome.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { endpointFor, type WantedModel } from './endpoint.ts';

const folder = emptyFolder();
writeFileSync(
  join(folder, 'config.yaml'),
  `model:
  default: big
  provider: custom
  base_url: https://main.example/v1/
  api_key: main-key
  context_length: 200000
  extra_headers:
    x-team: blue
providers:
  anthropic:
    base_url: https://claude.example
    key_env: ANTHROPIC_API_KEY
    api_mode: anthropic_messages
`,
);
// The name stands here twice: "saved-key" is expected below, so the first line counts and its
// quotes are dropped.
writeFileSync(join(folder, '.env'), '# keys\nANTHROPIC_API_KEY="saved-key"\nANTHROPIC_API_KEY=later\n');
/**
 * The empty variable of the environment must not hide the key saved in the file.
 */
const home = readAgentHome(folder, {}, { MY_KEY: 'my-key', ANTHROPIC_API_KEY: '' });

// For the address elsewhere.example no entry matches, so neither main-key nor the window of 200000
// carries over: the key is empty and the window is the default 128000.
for (const [what, wanted, expected] of [
  [
    'the main model when nothing is named',
    {},
    ['big', 'https://main.example/v1', 'main-key', 'chat_completions', 200_000],
  ],
  [
    'another provider with its own key and form',
    { provider: 'anthropic', model: 'm' },
    ['m', 'https://claude.example', 'saved-key', 'anthropic_messages', 128_000],
  ],
  [
    'no saved key for an address that it was not saved for',
    { provider: 'custom', model: 'm', baseUrl: 'https://elsewhere.example/v1' },
    ['m', 'https://elsewhere.example/v1', '', 'chat_completions', 128_000],
  ],
  [
    'the window of the model, not that of another one at the same address',
    {
      model: 'small',
      customProviders: [{ base_url: 'https://main.example/v1', models: { small: { context_length: 32_000 } } }],
    },
    ['small', 'https://main.example/v1', 'main-key', 'chat_completions', 32_000],
  ],
  [
    "OpenAI's newer form at its own address",
    { provider: 'openai', model: 'gpt-6.2-sol', baseUrl: 'https://api.openai.com/v1', keyVariable: 'MY_KEY' },
    ['gpt-6.2-sol', 'https://api.openai.com/v1', 'my-key', 'responses', 128_000],
  ],
  [
    'the key that the desktop names',
    { provider: 'x', model: 'm', baseUrl: 'https://x.example/anthropic', keyVariable: 'MY_KEY' },
    ['m', 'https://x.example/anthropic', 'my-key', 'anthropic_messages', 128_000],
  ],
] as const satisfies [string, WantedModel, unknown][]) {
  test(`takes ${what}`, () => {
    const endpoint = endpointFor(wanted, home);
    // A missing endpoint yields five undefined values, so the case fails with a readable
    // difference instead of a TypeError.
    assert.deepEqual(
      [endpoint?.model, endpoint?.baseUrl, endpoint?.apiKey, endpoint?.format, endpoint?.contextTokens],
      expected,
    );
  });
}

test('an unknown provider without an address has no endpoint', () => {
  assert.equal(endpointFor({ provider: 'unknown', model: 'm' }, home), undefined);
});
