import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { installUvxShim } from './uvxShim.ts';

test('whoever has only `uv` gets `uvx`, once', { skip: process.platform === 'win32' }, () => {
  const [programs, folder] = [mkdtempSync(join(tmpdir(), 'uv-')), mkdtempSync(join(tmpdir(), 'shim-'))];
  const env: NodeJS.ProcessEnv = { PATH: programs };
  assert.equal(installUvxShim(folder, env), undefined);
  writeFileSync(join(programs, 'uv'), '#!/bin/sh\necho "$@"', { mode: 0o755 });
  const shim = installUvxShim(folder, env) ?? '';
  assert.equal(
    execFileSync(shim, ['mcp-server-time', '--utc'], { encoding: 'utf8' }),
    'tool run mcp-server-time --utc\n',
  );
  assert.equal(env.PATH, `${programs}:${folder}`);
  assert.equal(installUvxShim(folder, env), undefined);
});
