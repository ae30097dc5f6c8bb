/*
 * Runs `delegate`, `runCollab` and `validateCollab` against real Node processes, in which a short
 * script plays the agent. The script prints what an agent might answer and sets the exit code. The
 * tests then check the arguments it got, the files it could read, and how its output and exit code
 * turn into results or coded errors.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';
import { delegate, runCollab, validateCollab } from './collaboration.ts';
import type { OneShotProgram } from './oneShot.ts';

/** An agent that does nothing but this. */
const agentThat = (script: string, exe = process.execPath): OneShotProgram => ({
  // Node keeps `-e` and the script out of `process.argv`, so the agent's first argument, such as
  // "delegate", stands at index 1.
  launch: () => ({ form: 'launcher', exe, argsPrefix: ['-e', script] }),
  environment: () => process.env,
  log: silentLog,
});

const tellsArguments = 'console.log("warming up"); console.log(JSON.stringify({ args: process.argv.slice(1) }));';

test('a goal is handed over with what was given, and the result found behind the lines that come before it', async () => {
  // An empty list of toolsets means "no tools" and is passed as a name of its own; leaving
  // `toolsets` out would drop the flag.
  const result = await delegate(agentThat(tellsArguments), { goal: 'tidy up', toolsets: [], maxIterations: 3 });
  const args = ['delegate', '--goal', 'tidy up', '--json'];
  const more = ['--toolsets', '__plain_completion_no_tools__', '--max-iterations', '3'];
  assert.deepEqual(result, { args: [...args, ...more] });
});

test('the workflow text lies in a file as long as the run lasts', async () => {
  // The first three entries are Node, "collab" and "run"; the file comes fourth. Exit code 1 is
  // set to show that a run accepts it and still gives its result.
  const reads = `const [,, , file] = process.argv;
    console.log(JSON.stringify({ file, text: require('node:fs').readFileSync(file, 'utf8') })); process.exitCode = 1;`;
  const result = record(await runCollab(agentThat(reads), { yaml: 'steps: []' }));
  assert.equal(result.text, 'steps: []');
  assert.equal(existsSync(text(result.file)), false);
});

// An empty list of expected errors stands for a valid workflow. The script that prints nothing
// makes the run itself fail, which checking must report as an error of the text instead of
// throwing.
for (const [what, script, expected] of [
  ['a broken workflow', 'console.log(`{"ok":false,"errors":["no steps"]}`); process.exitCode = 2', ['no steps']],
  ['a check without an answer', '', ['Quorvane 运行时返回结果异常，请稍后重试']],
  ['a sound workflow', 'console.log(`{"valid":true}`)', []],
] as const) {
  test(`checking tells of ${what}`, async () => {
    const { valid, errors } = await validateCollab(agentThat(script), 'steps: []');
    assert.deepEqual([valid, errors], [expected.length === 0, expected]);
  });
}

// Exit code 2 is a failure for `delegate`, even with a readable result, while a collaboration
// accepts it.
for (const [what, program, code] of [
  ['more than a result', agentThat('console.log("{} and more")'), 'AGENT_RESULT_INVALID'],
  ['wrong arguments', agentThat('console.log("{}"); process.exitCode = 2'), 'AGENT_TASK_FAILED'],
  ['no agent at all', agentThat('', '/nowhere/quorvane'), 'AGENT_START_FAILED'],
] as const) {
  test(`a task fails with ${what}`, async () => {
    await assert.rejects(delegate(program, { goal: 'x' }), { code });
  });
}

test('a team with a mistake in its document does not start, and the mistake is told', async () => {
  // Exit code 2 must not hide the answer, since the mistake to tell stands in the output.
  const refuses = agentThat('console.log(`{"ok":false,"errors":["no steps"]}`); process.exitCode = 2');
  await assert.rejects(runCollab(refuses, { yaml: '' }), { code: 'BAD_COLLABORATION', message: 'no steps' });
});

test('giving up ends the agent', async () => {
  const controller = new AbortController();
  // The interval keeps this agent alive for good, so the promise can settle only through the
  // signal.
  const endless = delegate(agentThat('setInterval(() => {}, 1000)'), { goal: 'x', signal: controller.signal });
  setTimeout(() => controller.abort(), 100);
  await assert.rejects(endless, { code: 'AGENT_TASK_FAILED' });
});
