/*
 * Follows one installation through the choice of an interpreter: first only the system's exists,
 * then the agent's own is written to disk and must win. The probe is replaced by one that records
 * each question and gives a fixed answer.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { resolveAgentPython } from './python.ts';

const resourcesDir = mkdtempSync(join(tmpdir(), 'python-'));
const installation = { isPackagedApp: true, resourcesDir, userDataDir: resourcesDir, shellVersion: '1' };
const linux = { platform: 'linux', arch: 'x64' } as const;

test("the agent's own interpreter comes first; the system's only where it works and may be used", async () => {
  const system = { ...linux, exists: (path: string) => path === '/usr/bin/python3' };
  const asked: string[] = [];
  const probe = (works: boolean) => async (exe: string) => {
    asked.push(exe);
    return works;
  };
  assert.equal(
    await resolveAgentPython(installation, { ...system, probeSystemPython: probe(true) }),
    '/usr/bin/python3',
  );
  assert.equal(await resolveAgentPython(installation, { ...system, probeSystemPython: probe(false) }), undefined);
  assert.equal(await resolveAgentPython(installation, { ...system, probeSystemPython: false }), undefined);
  // From here on no `exists` is passed, so the real file system is searched and an empty file is
  // enough.
  const own = join(resourcesDir, 'vendor/quorvane-agent/dist/linux-x64/python/bin');
  mkdirSync(own, { recursive: true });
  writeFileSync(join(own, 'python3'), '');
  assert.equal(
    await resolveAgentPython(installation, { ...linux, probeSystemPython: probe(true) }),
    join(own, 'python3'),
  );
  // Only the first two calls asked: `false` rules the system's interpreter out, and the agent's
  // own needs no probe.
  assert.equal(asked.length, 2);
});
