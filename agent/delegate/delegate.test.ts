/*
 * Runs the agent's real command line in a process of its own for each case, and checks its exit
 * code, the JSON it prints, the files it leaves and what it asked the model. A scripted model
 * server takes the place of a provider, and a loopback server can take the place of the desktop.
 * The two meet in the home folder: the helpers write the settings and the desktop's port and token
 * there, and the started program reads them. A test that needs the desktop must therefore open it
 * first and hand its home on to the run.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readJson, sendJson, startLoopbackServer } from '../../src/base/loopbackServer.ts';
import { jsonIn, type Loose, list, record } from '../../src/base/loose.ts';
import { joinCode } from '../../tools/joinedCode.ts';
import { DESKTOP_DOOR } from '../contract.ts';
import { type Answer, startModelServer } from '../testing/modelServer.ts';

/**
 * Joined once, before the tests are declared, and started anew by each run.
 */
const program = await joinCode('agent');

/** Runs the agent's command line with a model that answers from a script. */
async function run(answers: Parameters<typeof startModelServer>[0], args: readonly string[], home = newFolder()) {
  // The server stops when this function is left, which is after the program has ended, because its
  // result is awaited in the return.
  await using model = await startModelServer(answers);
  const settings = { provider: 'custom', default: 'm', base_url: model.address, api_key: 'key-1234567890' };
  // JSON is also valid YAML, so the agent can read these settings from its `config.yaml`.
  writeFileSync(join(home, 'config.yaml'), JSON.stringify({ model: settings }));
  const folder = newFolder();
  const { promise, resolve } = Promise.withResolvers<{ readonly code: number; readonly result: Loose }>();
  const env = { ...process.env, QUORVANE_HOME: home };
  // A failing exit code arrives as an error here and is resolved as a result, so that tests can
  // check it. The working folder is new, and a relative path such as `a.txt` lands in it.
  execFile(process.execPath, [program, ...args], { cwd: folder, env }, (error, stdout) =>
    resolve({ code: Number(error?.code ?? 0), result: record(jsonIn(stdout)) }),
  );
  return { ...(await promise), requests: model.requests, folder, home };
}

const newFolder = () => mkdtempSync(join(tmpdir(), 'delegate-'));

function documentOf(text: string): string {
  const file = join(newFolder(), 'team.yaml');
  writeFileSync(file, text);
  return file;
}

const write: Answer = { call: 'write_file', input: { path: 'a.txt', content: 'hi' } };

/** A desktop that says yes to everything. */
async function openDesktop() {
  // The same array is handed out below and grows while the program runs, so tests look at it after
  // the run.
  const asked: Loose[] = [];
  const home = newFolder();
  const door = await startLoopbackServer({
    answer: async (request, response) => {
      asked.push(await readJson(request));
      sendJson(response, 200, { approved: true });
    },
  });
  const [doorFolder, doorFile] = DESKTOP_DOOR;
  mkdirSync(join(home, doorFolder));
  // Without this file the agent finds no port and refuses each call that needs approval.
  writeFileSync(join(home, doorFolder, doorFile), JSON.stringify({ port: door.port, token: door.token }));
  return { asked, home, [Symbol.asyncDispose]: () => door.stop() };
}

test('a goal is pursued with tools that the desktop allows, and leaves no conversation behind', async () => {
  await using desktop = await openDesktop();
  const { asked, home } = desktop;
  const args = ['delegate', '--goal', 'Write it', '--json', '--context', 'In English'];
  const { code, result, folder, requests } = await run([write, 'Done'], args, home);
  assert.deepEqual([code, result.status, result.final_output, result.error_count], [0, 'ok', 'Done', 0]);
  assert.equal(readFileSync(join(folder, 'a.txt'), 'utf8'), 'hi');
  assert.deepEqual([asked.length, asked[0]?.toolName], [1, 'write_file']);
  assert.equal(asked[0]?.kind, 'permission-request');
  // Turned into JSON, line breaks become `\n` in the text, so `.*` can reach from the goal to the
  // context that follows it.
  assert.match(JSON.stringify(requests[0]?.messages), /Write it.*In English/);
  assert.deepEqual(readdirSync(join(home, 'conversations')), []);
});

// Each case names the sessions expected to ask: one question under the given name, or none,
// because "read_only" refuses without asking.
for (const [mode, askers] of [
  ['rule_based', ['step-1']],
  ['read_only', []],
] as const) {
  test(`a team asks for the step that it works for, in the mode "${mode}"`, async () => {
    await using desktop = await openDesktop();
    // The name replaces the random session id as the one under which the desktop is asked.
    const worksFor = documentOf(JSON.stringify({ asks_as: 'step-1', turn: { approval_policy: { mode } } }));
    const args = ['collab', 'run', documentOf('steps: [{goal: Write it}]'), '--json', '--for', worksFor];
    const { folder } = await run([write, 'Done'], args, desktop.home);
    assert.deepEqual(
      desktop.asked.map(({ sessionId }) => sessionId),
      askers,
    );
    assert.equal(existsSync(join(folder, 'a.txt')), mode !== 'read_only');
  });
}

test('without a desktop nothing is written, and a failure is told', async () => {
  // The new home has no desktop file, so the write is refused. The model still replies after that,
  // which makes the task a success with exit code 0.
  const alone = await run([write, 'I could not'], ['delegate', '--goal', 'Write it', '--json']);
  assert.deepEqual([alone.code, existsSync(join(alone.folder, 'a.txt'))], [0, false]);
  const failed = await run([{ status: 401, body: { error: { message: 'no such key' } } }], ['delegate', '--goal', 'x']);
  assert.deepEqual([failed.code, failed.result.status, failed.result.error_count], [1, 'error', 1]);
  assert.match(String(failed.result.error), /no such key/);
});

test('whoever comes later in a team knows what the others found out', async () => {
  // No mode means one after the other, and the second request therefore belongs to the second
  // step.
  const file = documentOf('steps:\n  - {name: Prices, goal: Look}\n  - {goal: Sum up}\n');
  const { code, result, requests } = await run(['Ten euros', 'Cheap'], ['collab', 'run', file, '--json']);
  assert.deepEqual([code, result.final_output, result.success_count], [0, 'Cheap', 2]);
  assert.match(JSON.stringify(requests[1]?.messages), /Sum up.*Ten euros/);
});

test('a team side by side hands over all that succeeded', async () => {
  const refusal: Answer = { status: 401, body: { error: { message: 'no' } } };
  // The answer depends on the request, not on its turn, because steps side by side may ask in any
  // order.
  const answer = (request: Loose) => (JSON.stringify(request.messages).includes('Two') ? refusal : 'Fine');
  const file = documentOf('mode: parallel\nsteps: [{goal: One}, {goal: Two}, {goal: Three}]');
  // Keeps the failure of the second step from marking a step that hasn't begun as skipped.
  const args = ['collab', 'run', file, '--json', '--stop-on-error', 'false'];
  const { code, result } = await run([answer, answer, answer], args);
  const states = list(result.steps).map((step) => record(step).status);
  // Steps without a name are called by their position, counted from 1, so the joined text has the
  // headings 1 and 3. One error is enough for exit code 1.
  assert.deepEqual([code, states, result.final_output], [1, ['ok', 'error', 'ok'], '## 1\n\nFine\n\n## 3\n\nFine']);
});

// Document, exit code and number of errors. The third has two, a wrong mode and no steps; the last
// is valid YAML but a plain text, not a record.
for (const [document, code, errors] of [
  ['steps: [{goal: One}]', 0, 0],
  ['steps: [{name: One}]', 2, 1],
  ['mode: any\nsteps: []', 2, 2],
  ['{', 2, 1],
  ['just words', 2, 1],
] as const) {
  test(`checking "${document}" finds ${errors} errors`, async () => {
    // The script of answers is empty since checking a document asks no model.
    const checked = await run([], ['collab', 'validate', documentOf(document), '--json']);
    assert.deepEqual([checked.code, checked.result.ok, list(checked.result.errors).length], [code, code === 0, errors]);
  });
}
