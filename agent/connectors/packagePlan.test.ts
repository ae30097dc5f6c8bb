/*
 * Runs planPackage against two shell scripts that answer in place of npm and uv, so no real
 * registry decides the outcome. playInstallers puts their folder first on PATH, which must happen
 * before the first plan; each plan then gives the rendered command and the verdict as JSON, or
 * rejects with a code.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { emptyFolder } from '../testing/agentProcess.ts';
import { planPackage } from './packagePlan.ts';

/** Installers that know these packages, in place of the real ones. */
function playInstallers(context: TestContext): void {
  const [folder, path] = [emptyFolder(), process.env.PATH];
  const play = (name: string, script: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  // Both shapes that the npm reader takes: a list, whose last entry 1.4.0 must win, and a single
  // object.
  const npm = { 'crm@^1': [{ version: '1.0.0' }, { version: '1.4.0' }], evil: { version: '0.0.1-security' } };
  const answers = Object.entries(npm).map(([spec, found]) => {
    const named = [found].flat().map((one) => ({ ...one, name: spec.split('@')[0] }));
    return `'${spec}') echo '${JSON.stringify(Array.isArray(found) ? named : named[0])}';;`;
  });
  const unknown = `echo '{"error":{"code":"E404"}}'; exit 1`;
  play(
    'npm',
    `case "$2" in ${answers.join(' ')} offline) echo '{"error":{"code":"ECONNREFUSED"}}';; *) ${unknown};; esac`,
  );
  play('uv', 'read -r wanted; case "$wanted" in mail) echo mail==2.1;; =*) exit 2;; *) exit 1;; esac');
  process.env.PATH = [folder, path].join(delimiter);
  context.after(() => {
    process.env.PATH = path;
  });
}

test('a package is planned with the version that would come', {
  skip: process.platform === 'win32',
}, async (context) => {
  playInstallers(context);
  const plan = async (spec: string, runtime?: string) => {
    const { rendered, security } = await planPackage({ spec, env: { KEY: 'x' }, runtime });
    return JSON.stringify([rendered, security]);
  };
  assert.match(await plan('crm@^1'), /"npx","args":\["-y","crm@1\.4\.0"\],"env":\{"KEY":"x"\}.*"unknown"/);
  assert.match(await plan('mail'), /"uvx","args":\["mail@2\.1"\]/);
  assert.match(await plan('mail@latest', 'python'), /"uvx","args":\["mail@2\.1"\]/);
  assert.match(await plan('evil'), /"block"/);
  await assert.rejects(plan('mail', 'node'), { code: 'package_not_found' });
  await assert.rejects(plan('nobody'), { code: 'package_not_found' });
  // Only npm may be asked: uv would exit with 2, and the outcome would be registry_silent.
  await assert.rejects(plan('@acme/nobody'), { code: 'package_not_found' });
  // npm counts as silent and uv as unknown; one silent answer outweighs the other.
  await assert.rejects(plan('offline'), { code: 'registry_silent' });
  for (const spec of ['', '--help', '../x', 'https://x.example/a.tgz', 'a b']) {
    await assert.rejects(plan(spec), { code: 'package_name_invalid' }, spec);
  }
});
