/*
 * Writes a `.env` by hand, adds a variable through upsertEnv, and checks both ways of reading it
 * as well as the untouched lines.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readAgentEnv, readAgentEnvApiKey, upsertEnv } from './envFile.ts';

test('reads what it wrote, and finds a provider’s key the way the agent does', () => {
  const home = mkdtempSync(join(tmpdir(), 'agent-home-'));
  assert.deepEqual(readAgentEnv(home), {});
  const lines = ['DASHSCOPE_API_KEY="sk-1"', 'DASHSCOPE_API_KEY=sk-2', 'export OPENAI_API_KEY=sk-3', 'GEMINI_API_KEY='];
  writeFileSync(join(home, '.env'), lines.join('\n'));
  upsertEnv(home, { PATH_WITH: 'a=b' });
  // The first of two equal names wins, and the export prefix is dropped from the name.
  assert.deepEqual(readAgentEnv(home), {
    DASHSCOPE_API_KEY: 'sk-1',
    OPENAI_API_KEY: 'sk-3',
    GEMINI_API_KEY: '',
    PATH_WITH: 'a=b',
  });
  const found = ['Qwen', 'openai', 'google', 'nobody'].map((provider) => readAgentEnvApiKey(home, provider));
  // The key lookup keeps "export" as part of the name, so openai finds none.
  assert.deepEqual(found, ['sk-1', undefined, undefined, undefined]);
  assert.equal(readFileSync(join(home, '.env'), 'utf8'), `${lines.join('\n')}\nPATH_WITH=a=b\n`);
});
