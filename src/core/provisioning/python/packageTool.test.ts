import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { PACKAGE_INDEXES } from '../mirrors.ts';
import { pyIndexCandidates, runPackageTool, SAFE_PIP_SPEC, uvEnvForIndex } from './packageTool.ts';

for (const [spec, isSafe] of [
  ['sherpa-onnx>=1.12,<2', true],
  ['uvicorn[standard]==0.30.*', true],
  ['-r/etc/passwd', false],
  ['six --index-url=http://evil', false],
  ['six;rm', false],
  ['six$(id)', false],
  ['./six', false],
  ['six @ https://evil/six.whl', false],
  ['git+https://evil/six', false],
] as const) {
  test(`"${spec}" is ${isSafe ? 'a package' : 'refused'}`, () => assert.equal(SAFE_PIP_SPEC.test(spec), isSafe));
}

const { mirrors, official } = PACKAGE_INDEXES;
for (const [what, channel, env, indexes] of [
  ['from the mirrors', 'cn', {}, [...mirrors, '']],
  ['from the official index', 'global', {}, ['', ...mirrors]],
  [
    "only from the user's own index",
    'auto',
    { UV_DEFAULT_INDEX: official, PIP_INDEX_URL: 'https://own/' },
    ['https://own/'],
  ],
] as const) {
  test(`packages come first ${what}`, async () => assert.deepEqual(await pyIndexCandidates(channel, env), indexes));
}

test('an index that is tried is the only one that counts', () => {
  const env = uvEnvForIndex('https://a/', { UV_INDEX: 'https://b/', PIP_EXTRA_INDEX_URL: 'https://c/', HOME: '/home' });
  assert.deepEqual(env, { HOME: '/home', UV_DEFAULT_INDEX: 'https://a/', PIP_INDEX_URL: 'https://a/' });
});

test('the command line tells nobody the index, and the folder of the start has no say', async () => {
  const vendorDir = mkdtempSync(join(tmpdir(), 'package-tool-'));
  writeFileSync(join(vendorDir, 'uv'), '#!/bin/sh\necho "$PWD $@" > "$0.told"\necho "$UV_DEFAULT_INDEX"\n', {
    mode: 0o755,
  });
  const index = 'https://me:secret@own/';
  process.chdir(mkdtempSync(join(tmpdir(), 'anybodys-')));
  const needs = { vendorDir, python: undefined, abi: 'cp311', folder: vendorDir, spec: 'six', index };
  assert.equal((await runPackageTool(needs)).said.trim(), index);
  const told = readFileSync(join(vendorDir, 'uv.told'), 'utf8');
  assert.doesNotMatch(told, /secret/);
  assert.doesNotMatch(told, /anybodys-/);
});
