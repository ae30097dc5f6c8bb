/*
 * Damages an installed agent in several ways and checks that a repair brings it back. The
 * application runs from a scratch installation with a cloud address of its own, and all tests
 * share it, so each one starts from what the repair before it left. Damage is done directly to
 * files and processes on disk; the result is read from the repair state in the page, and then a
 * message is sent to prove that the agent answers again.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { parse } from 'yaml';
import type { EngineRepairState } from '../src/bridge/requests/engineRepair.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';
import { installWithoutRuntime } from './withoutRuntime.ts';

const scratch = mkdtempSync(join(tmpdir(), 'repair-'));
const { close, cloudUrl, program } = await installWithoutRuntime(scratch);
const application = await startApplication({ program, cloudUrl });
const { page, processes, stop } = application;
// The application stops before its cloud is closed and its folder removed. The retries help where
// files stay locked for a moment after a process has ended.
after(async () => {
  await stop();
  await close();
  rmSync(scratch, { recursive: true, force: true, maxRetries: 10 });
});
const person = new Person(application);
const runtimes = join(application.folder, 'data', 'runtimes', 'cdn');
/**
 * Reads active.json at each call, so that the path follows it when a repair makes another
 * directory the active one.
 */
const runtimeFolder = () => join(runtimes, JSON.parse(readFileSync(join(runtimes, 'active.json'), 'utf8')).directory);
const repaired = () =>
  page.until<EngineRepairState>(`quorvane.engineRepair.state().then((state) =>
    ['repaired', 'failed'].includes(state.phase) && state)`);
/** As somebody does who opens the settings. */
const repair = async () => {
  await page.run(`location.hash = '#/settings?section=operations'`);
  // The cancel button may show only briefly, so watching starts before the click. Waiting for it
  // also matters afterwards: an earlier test may have left the phase at 'repaired', and asking at
  // once could give that old result.
  const begun = await page.glimpse(`document.querySelector('[name=cancel-repair]')`);
  await page.click('[name=repair]');
  await begun();
  return repaired();
};

/** Of the service, by process. */
const servicePorts = () =>
  processes().flatMap(({ description, pid }) => {
    // Processes without a port in their description give an empty list, which flatMap drops.
    const [, port] = /--port (\d+)/.exec(description) ?? [];
    return port ? [{ pid, port: Number(port) }] : [];
  });
/**
 * Gives the port of the first service it ended, or undefined if none was running.
 */
const endService = () => {
  const services = servicePorts();
  for (const { pid } of services) process.kill(pid, 'SIGKILL');
  return services[0]?.port;
};

test('an agent with deleted and damaged programs is repaired by itself, and the chat goes on as before', async () => {
  const id = await person.newChat();
  await person.send(id, 'Hello');
  const before = await person.linesOf(id);
  const agent = join(runtimeFolder(), 'vendor', 'quorvane-agent');
  for (const path of ['quorvane', `dist/${process.platform}-${process.arch}`]) {
    rmSync(join(agent, path), { recursive: true });
  }
  const program = join(agent, 'dist', 'agent', 'main.cjs');
  // Filled with as many spaces as the program had bytes, so its size alone doesn't show the
  // damage.
  writeFileSync(program, ' '.repeat(statSync(program).size));
  // Nobody clicks anything in this test: with the service gone, the repair has to begin by itself.
  endService();
  const { diagnostics, outcome } = await repaired();
  assert.deepEqual(outcome, { kind: 'repaired' }, diagnostics);
  await person.send(id, 'And now?');
  const lines = await person.linesOf(id);
  assert.deepEqual(lines.slice(0, 2), before);
  assert.match(lines.at(-1) ?? '', /And now/);
});

test('one click brings back an agent whose settings are damaged and whose port somebody else has taken', async () => {
  await person.beSignedIn();
  // Without a running service there would be no port to take over, and listen would pick any free
  // one.
  await until(() => servicePorts().length > 0);
  const home = join(application.folder, 'data', 'accounts', person.accountHome(), 'quorvane-agent');
  const settings = join(home, 'config.yaml');
  const before = readFileSync(settings, 'utf8');
  // The brackets opened in front are not closed, so the file can't be parsed as YAML.
  writeFileSync(settings, `{[${before}`);
  const port = endService();
  // Its process may take a moment to end.
  const other = await until(async () => {
    // Each attempt needs a new server; once rejects if this one reports an error, as when the port
    // is still in use.
    const server = createServer().listen(port, '127.0.0.1');
    await once(server, 'listening');
    return server;
  });
  const state = await repair();
  other.close();
  assert.deepEqual(state.outcome, { kind: 'repaired', restartRequired: true }, state.diagnostics);
  // Compared after parsing, so layout and comments may differ as long as the model settings are
  // the same.
  assert.deepEqual(parse(readFileSync(settings, 'utf8')).model, parse(before).model);
  const id = await person.newChat();
  await person.send(id, 'And now?');
  assert.match((await person.linesOf(id)).at(-1) ?? '', /And now/);
});

test('a tool that lacks its files says so, and one click brings it back', async () => {
  const id = await person.newChat();
  // Only the search worker goes and the service keeps running, so the failure shows when the tool
  // is used.
  rmSync(join(runtimeFolder(), 'vendor', 'quorvane-agent', 'dist', 'agent', 'searchWorker.cjs'));
  await person.send(id, 'Find “Hello” in the files');
  assert.match((await person.linesOf(id)).at(-1) ?? '', /missing or damaged/);
  const { diagnostics, outcome } = await repair();
  assert.equal(outcome?.kind, 'repaired', diagnostics);
  await person.send(id, 'Find “Hello” in the files');
  assert.match((await person.linesOf(id)).at(-1) ?? '', /Nothing there/);
});
