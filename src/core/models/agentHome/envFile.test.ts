import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type EnvPatch, patchEnvText, readAgentEnv, readAgentEnvApiKey, upsertEnv } from './envFile.ts';

const cases: readonly [what: string, text: string, patch: EnvPatch, expected: string | undefined][] = [
  ['a first variable', '', { set: { A: '1' } }, 'A=1\n'],
  ['every line of a name', '# keys\nexport A=1\nB=2\n A = 3', { set: { A: 'x' } }, '# keys\nA=x\nB=2\nA=x\n'],
  ['a line break in a value', 'A=1\n', { set: { A: 'a\r\nb' } }, 'A=ab\n'],
  ['a cleared value', 'A=1\n\n\n', { set: { A: undefined, B: '2' } }, 'A=\nB=2\n'],
  ['Windows line ends', 'A=1\r\n# b\r\n', { set: { C: '3' } }, 'A=1\r\n# b\r\nC=3\r\n'],
  ['a name removed and set anew', 'A=1\nB=2\n', { set: { A: '3' }, remove: ['A'] }, 'B=2\nA=3\n'],
  ['the last variable removed', 'A=1\n', { remove: ['A'] }, ''],
  ['nothing to do', 'A=1\n#A=2\n\n', { set: { A: '1' }, remove: ['B'] }, undefined],
];

for (const [what, text, patch, expected] of cases) {
  test(`changes variables: ${what}`, () => {
    assert.equal(patchEnvText(text, patch), expected);
  });
}

test('reads what it wrote, and finds a provider’s key the way the agent does', () => {
  const home = mkdtempSync(join(tmpdir(), 'agent-home-'));
  assert.deepEqual(readAgentEnv(home), {});
  const lines = ['DASHSCOPE_API_KEY="sk-1"', 'DASHSCOPE_API_KEY=sk-2', 'export OPENAI_API_KEY=sk-3', 'GEMINI_API_KEY='];
  writeFileSync(join(home, '.env'), lines.join('\n'));
  upsertEnv(home, { PATH_WITH: 'a=b' });
  assert.deepEqual(readAgentEnv(home), {
    DASHSCOPE_API_KEY: 'sk-1',
    OPENAI_API_KEY: 'sk-3',
    GEMINI_API_KEY: '',
    PATH_WITH: 'a=b',
  });
  const found = ['Qwen', 'openai', 'google', 'nobody'].map((provider) => readAgentEnvApiKey(home, provider));
  assert.deepEqual(found, ['sk-1', undefined, undefined, undefined]);
  assert.equal(readFileSync(join(home, '.env'), 'utf8'), `${lines.join('\n')}\nPATH_WITH=a=b\n`);
});
