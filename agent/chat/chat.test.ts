/*
 * Starts the real agent as a child process for each test, talks to it in JSON frames and lets a
 * scripted model server answer it. The script's replies go out in order, one for each request, so
 * `model.requests[1]` is what the agent sent to get the second reply. `next` waits for a frame of
 * a type, `say` sends a turn and waits for its end, and `frames` keeps what came, for a look
 * afterwards. Besides the frames, the tests check what the model was told and which files and
 * processes are left. `await using` clears up in reverse order, so the agent goes before the model
 * that it talks to.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { startCloud } from '../../cloud/server.ts';
import type { Loose } from '../../src/base/loose.ts';
import { until } from '../../tests/until.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { type Answer, startModelServer } from '../testing/modelServer.ts';

/**
 * The content stays `unknown` because it need not be a string. If there was no such request the
 * result is undefined despite the cast, and the test fails where it uses it.
 */
const lastMessages = (request: Loose | undefined) => request?.messages as { role: string; content: unknown }[];
const typesOf = (agent: AgentProcess) => agent.frames.map(({ type }) => type);

for (const provider of ['custom', 'anthropic']) {
  test(`a "${provider}" model speaks, uses a tool and speaks again`, async () => {
    // The server gives text and a call in one reply, so the agent has to show the words and still
    // carry out the call.
    const call = { say: 'One moment.', call: 'list_directory', input: { path: '.' } };
    await using model = await startModelServer([call, 'Two files: a and b.']);
    await using agent = new AgentProcess({ address: model.address, args: ['--brain-provider', provider] });
    writeFileSync(join(agent.folder, '说明.md'), '');
    const end = await agent.say('What is in here?', { turn_id: 't1' });
    // The text of the turn runs through both replies, while `final_message` holds just what came
    // after the last tool.
    assert.equal(agent.textOf('t1'), 'One moment.Two files: a and b.');
    assert.equal(end.final_message, 'Two files: a and b.');
    const result = agent.frames.find(({ type }) => type === 'toolResult');
    // The number in brackets is the size: the file was written empty. Its name checks that
    // characters beyond ASCII come through the tool, the frame and the request whole.
    assert.equal(result?.output, '说明.md (0)');
    // The two providers put a tool's result in different places of a message, so the search goes
    // through the whole text.
    assert.match(JSON.stringify(lastMessages(model.requests[1])), /说明\.md \(0\)/);
  });
}

test('speaks the protocol to the letter', async () => {
  const write = { call: 'write_file', input: { path: 'a.txt', content: 'hi' } };
  await using model = await startModelServer([write, 'Done.']);
  await using agent = new AgentProcess({ address: model.address });
  // Writes raw text, because these lines have to hold what a well-formed frame can't: stray
  // carriage returns, and words that aren't JSON.
  const line = (text: string) => agent.child.stdin.write(`${text}\n`);

  const ready = await agent.next('ready');
  const caps = ready.caps as Loose;
  assert.deepEqual(caps, { steer: true });
  assert.match(String(ready.agent_version), /^v?\d{1,6}\.\d{1,6}\.\d{1,6}/);
  assert.ok((ready.capabilities as string[]).includes('turn_ids'));

  // None of the next three lines may end the session or hold up the turn after them: a blank one,
  // one that can't be parsed, and one of a type without a handler.
  line('\r');
  line('no frame at all');
  line('{"type":"a_later_invention","field":1}');
  // The trailing carriage return counts as white space in JSON, and the unknown field is passed
  // over, so the turn starts as usual.
  line(
    '{"type":"turn","message":"Write it","turn_id":"t9","approval_policy":{"mode":"rule_based"},"future_field":[]}\r',
  );
  assert.deepEqual(await agent.next('turnStarted'), { type: 'turnStarted', turn_id: 't9', turn_kind: 'user' });
  const use = await agent.next('toolUse');
  const input = { path: 'a.txt', content: 'hi' };
  const named = { turn_id: 't9', tool_name: 'write_file', tool_input: input, consequence: 'local_write' };
  // The id is free, so it is copied from the frame itself. All else is compared strictly, and a
  // field too many fails as well.
  assert.deepEqual(use, { type: 'toolUse', tool_use_id: use.tool_use_id, toolset: 'file', ...named });

  const request = await agent.next('permissionRequest');
  const { request_id, cwd, reason, file_changes, available_decisions } = request;
  // These values are checked elsewhere or may vary. Copied like this they still must be present,
  // since strict equality tells a missing key from one that is undefined.
  const open = { request_id, cwd, reason, file_changes, available_decisions };
  assert.deepEqual(request, { type: 'permissionRequest', ...open, ...named });
  // In the diff `-0,0` stands for a file that doesn't exist yet and `+1,1` for its single line.
  // The marker at the end is there because "hi" has no line break after it.
  assert.deepEqual(file_changes, [
    { path: join(agent.folder, 'a.txt'), diff: '@@ -0,0 +1,1 @@\n+hi\n\\ No newline at end of file' },
  ]);
  // The question is still open here, so nothing may have been written.
  assert.equal(existsSync(join(agent.folder, 'a.txt')), false);

  line(`{"type":"control_response","request_id":"${request_id}","behavior":"allow"}`);
  const { output, ...result } = await agent.next('toolResult');
  // Taking `output` out first leaves its wording free, while the id ties the result to the call
  // announced above.
  assert.deepEqual(result, { type: 'toolResult', turn_id: 't9', tool_use_id: use.tool_use_id, is_error: false });
  assert.equal(readFileSync(join(agent.folder, 'a.txt'), 'utf8'), 'hi');

  const { stats, usage, ...end } = await agent.next('complete');
  assert.deepEqual(end, { type: 'complete', turn_id: 't9', completed: true, final_message: 'Done.' });
  assert.equal(typeof (stats as Loose).duration_ms, 'number');
  assert.deepEqual([(usage as Loose).input_tokens, (usage as Loose).output_tokens], [20, 10]);

  // With no turn left to stop, a cancel is answered with the state, so the desktop isn't left
  // waiting.
  line('{"type":"cancel","reason":"user cancelled"}');
  assert.deepEqual(await agent.next('stateChange'), { type: 'stateChange', state: 'idle' });
  // The text comes back in the warning, so that the desktop can still do something with what the
  // person typed.
  line('{"type":"steer","session_id":"s1","text":"Too late"}');
  const warning = await agent.next('warning');
  assert.deepEqual([warning.code, warning.text], ['steer_no_active_turn', 'Too late']);
  line('{"type":"close"}');
  // The exit code has to be 0: closing is an orderly end, not a failure.
  await until(() => agent.child.exitCode === 0);
});

test('the time that a person takes for an answer is not the time of the turn', async () => {
  const home = emptyFolder();
  // A budget of 8 seconds for a turn, just below the wait further down.
  writeFileSync(join(home, 'config.yaml'), 'agent: { run_budget_seconds: 8 }');
  await using model = await startModelServer([{ call: 'terminal', input: { command: 'echo on' } }, 'Done.']);
  await using agent = new AgentProcess({ address: model.address, home });
  agent.send({ type: 'turn', message: 'Build it' });
  const { request_id } = await agent.next('permissionRequest');
  // At 8.1 seconds the wait alone uses up the 8 of the budget. The turn can reach "Done." only if
  // the time of the question is taken off.
  await wait(8100);
  agent.send({ type: 'control_response', request_id, behavior: 'allow' });
  assert.equal((await agent.next('complete')).final_message, 'Done.');
});

test('a refused call changes nothing, and the model learns why', async () => {
  const write = { call: 'write_file', input: { path: 'a.txt', content: 'hi' } };
  await using model = await startModelServer([write, 'I see.']);
  await using agent = new AgentProcess({ address: model.address });
  agent.send({ type: 'turn', message: 'Write it' });
  const { request_id } = await agent.next('permissionRequest');
  agent.send({ type: 'control_response', request_id, behavior: 'deny', reason: 'Use b.txt' });
  assert.equal((await agent.next('toolResult')).is_error, true);
  await agent.next('complete');
  // The last message of the second request is the result of the refused call. It has to carry the
  // person's own reason, or the model couldn't act on it.
  assert.match(String(lastMessages(model.requests[1]).at(-1)?.content), /denied.*Use b\.txt/);
  assert.equal(existsSync(join(agent.folder, 'a.txt')), false);
});

test('a refusal that stops the turn asks the model nothing more, and is remembered', async () => {
  const write = { call: 'write_file', input: { path: 'a.txt', content: 'hi' } };
  await using model = await startModelServer([write, 'As you say.']);
  await using agent = new AgentProcess({ address: model.address });
  agent.send({ type: 'turn', message: 'Write it' });
  const { request_id } = await agent.next('permissionRequest');
  // Two effects in one frame: `behavior` settles the question as refused, then `decision` cancels
  // the turn.
  agent.send({ type: 'control_response', request_id, behavior: 'deny', decision: 'deny_abort', reason: 'Not there' });
  assert.equal((await agent.next('complete')).exit_reason, 'interrupted');
  // The second reply of the script is still unused, and the next turn gets it.
  assert.equal(model.requests.length, 1);
  await agent.say('Think first');
  // The refusal must be in the history although the turn was stopped right after it. Otherwise the
  // model might simply try the same again.
  assert.match(JSON.stringify(lastMessages(model.requests[1])), /denied.*Not there/);
});

test('who may do what: a reader writes nothing, and in every mode the desktop has a word with the rest', async () => {
  const elsewhere = emptyFolder();
  writeFileSync(join(elsewhere, 'notes.txt'), 'private');
  const write = { call: 'write_file', input: { path: 'a.txt', content: 'hi' } };
  const read = { call: 'read_file', input: { path: join(elsewhere, 'notes.txt') } };
  const run = { call: 'terminal', input: { command: 'rm *', cwd: elsewhere } };
  // The first turn takes "write" and "No.", the second takes "read" and "run".
  await using model = await startModelServer([write, 'No.', read, run]);
  await using agent = new AgentProcess({ address: model.address });
  const readOnly = { approval_policy: { mode: 'read_only' }, blocked_capabilities: ['write', 'exec'] };
  await agent.say('Write it', readOnly);
  // The tools aren't even offered. The scripted model calls `write_file` all the same, so the next
  // check shows that leaving them out isn't the only barrier.
  assert.doesNotMatch(JSON.stringify(model.requests[0]?.tools), /write_file|terminal/);
  assert.equal(existsSync(join(agent.folder, 'a.txt')), false);
  agent.send({ type: 'turn', message: 'Read it, then clean up', approval_policy: { mode: 'full_auto' } });
  const { tool_name, request_id, cwd } = await agent.next('permissionRequest');
  // Even in `full_auto` a file outside the agent's folder needs a yes. The call names no folder of
  // its own, so `cwd` is that of the agent.
  assert.deepEqual([tool_name, cwd], ['read_file', agent.folder]);
  // A plain refusal, without `deny_abort`, keeps the turn going, so the model is asked again and
  // comes with the command.
  agent.send({ type: 'control_response', request_id, behavior: 'deny' });
  // Whoever decides must know where the command would run.
  assert.equal((await agent.next('permissionRequest')).cwd, elsewhere);
});

test('what changed while somebody was asked is not overwritten', async () => {
  const write = { call: 'write_file', input: { path: 'a.txt', content: 'mine' } };
  await using model = await startModelServer([write, 'I see.']);
  await using agent = new AgentProcess({ address: model.address });
  agent.send({ type: 'turn', message: 'Write it' });
  const { request_id } = await agent.next('permissionRequest');
  // The person agreed to a new file, and now there is one. The tool has to look again after the
  // answer and not rely on what it saw before the question.
  writeFileSync(join(agent.folder, 'a.txt'), "the user's");
  agent.send({ type: 'control_response', request_id, behavior: 'allow' });
  assert.match(String((await agent.next('toolResult')).output), /exists, and you haven't read it.*Nothing was done/);
  assert.equal(readFileSync(join(agent.folder, 'a.txt'), 'utf8'), "the user's");
});

test('two employees change one file at the same time, and all that they did is there', async () => {
  const folder = emptyFolder();
  // The numbers run from 10 to 29, so all lines are equally long and none is part of another. Each
  // `old_text` therefore fits one place.
  const names = Array.from({ length: 20 }, (_, n) => `line ${n + 10};`);
  writeFileSync(join(folder, 'plan.md'), names.join('\n'));
  const work = async (own: readonly string[]) => {
    const edits = own.map((old_text) => ({
      call: 'edit_file',
      input: { path: 'plan.md', old_text, new_text: `done ${old_text}` },
    }));
    // Each agent needs a model of its own, since replies go out in order and two agents would take
    // each other's.
    await using model = await startModelServer([...edits, 'Done.']);
    // Two processes share this folder, so a lock inside one of them wouldn't be enough to keep the
    // edits apart.
    await using agent = new AgentProcess({ address: model.address, folder, allowsAll: true });
    await agent.say('Work');
  };
  // One takes the odd places and the other the even ones, ten edits each. If one wrote back a text
  // that it had read before the other's edit, a "done" would be missing at the end.
  await Promise.all([work(names.filter((_, n) => n % 2)), work(names.filter((_, n) => n % 2 === 0))]);
  assert.equal(readFileSync(join(folder, 'plan.md'), 'utf8'), names.map((name) => `done ${name}`).join('\n'));
});

test('a file that a link replaces while somebody is asked is not read', async () => {
  const [harmless, secret] = [emptyFolder(), emptyFolder()];
  // Each file holds the path of its own folder, so the two have different contents.
  for (const folder of [harmless, secret]) writeFileSync(join(folder, 'a.txt'), folder);
  await using model = await startModelServer([{ call: 'read_file', input: { path: 'linked/a.txt' } }, 'I see.']);
  await using agent = new AgentProcess({ address: model.address });
  const link = join(agent.folder, 'linked');
  symlinkSync(harmless, link);
  agent.send({ type: 'turn', message: 'Read it' });
  const { request_id } = await agent.next('permissionRequest');
  // The path in the call stays the same, but now it leads to another file than the one the person
  // was asked about.
  rmSync(link);
  symlinkSync(secret, link);
  agent.send({ type: 'control_response', request_id, behavior: 'allow' });
  // The yes was for the file behind the old link, so the agent has to compare where the path leads
  // before and after the question.
  assert.match(String((await agent.next('toolResult')).output), /changed.*Nothing was done/);
});

for (const [what, call] of [
  [
    'a change of a file, since the rules may have changed',
    { call: 'write_file', input: { path: 'a.txt', content: 'hi' } },
  ],
  ['a command, since its scripts may have changed', { call: 'terminal', input: { command: 'sh build.sh' } }],
] as const) {
  test(`whatever it answered before, the desktop is asked about ${what}`, async () => {
    // The model makes the very same call twice, so a remembered answer would fit the second one
    // exactly.
    await using model = await startModelServer([call, call]);
    await using agent = new AgentProcess({ address: model.address });
    agent.send({ type: 'turn', message: 'Do it twice' });
    const { request_id } = await agent.next('permissionRequest');
    // The desktop asks for its yes to be remembered. For these calls that has no effect, and the
    // second request must come all the same.
    agent.send({ type: 'control_response', request_id, behavior: 'allow', remember_for_session: true });
    assert.deepEqual((await agent.next('permissionRequest')).tool_input, call.input);
  });
}

test('what the person adds while a tool runs reaches the model in the same turn', async () => {
  // The command runs until the file "go" appears. So the test decides how long the tool takes, and
  // the frames below surely arrive in the middle of it.
  const run = { call: 'terminal', input: { command: 'until [ -e go ]; do sleep 0.02; done' } };
  await using model = await startModelServer([run, 'Understood.']);
  await using agent = new AgentProcess({ address: model.address, allowsAll: true });
  agent.send({ type: 'turn', message: 'Wait' });
  await agent.next('toolUse');
  // This character ends a line for some readers, but not in a frame.
  agent.send({ type: 'steer', session_id: 's1', text: 'In French,\u2028please' });
  agent.send({ type: 'steer', session_id: 's1', text: 'Oops' });
  // Taken back before the model could read it, so the warning names it as not applied, and the
  // first text is left as the only one.
  agent.send({ type: 'unsteer', session_id: 's1', text: 'Oops' });
  const { code, text } = await agent.next('warning');
  assert.deepEqual([code, text], ['steer_not_applied', 'Oops']);
  // Lets the command end. The agent hands over what was added once the tool has its result.
  writeFileSync(join(agent.folder, 'go'), '');
  assert.equal((await agent.next('steerApplied')).text, 'In French,\u2028please');
  assert.equal((await agent.next('complete')).final_message, 'Understood.');
  // The added text is a message of its own and the last one, after the tool's result. "Oops" must
  // not stand behind it.
  assert.equal(lastMessages(model.requests[1]).at(-1)?.content, 'In French,\u2028please');
});

test('an answer to which the person adds something stays part of the reply', async () => {
  // The first reply breaks off after "The ", the second continues it, and the third answers what
  // the person added.
  await using model = await startModelServer([{ breakAfter: 'The ' }, 'answer.', 'And more.']);
  await using agent = new AgentProcess({ address: model.address });
  agent.send({ type: 'turn', message: 'Tell me', turn_id: 't1' });
  // After the first token the turn is surely running, so the addition can't be turned away as
  // coming too late.
  await agent.next('token');
  agent.send({ type: 'steer', session_id: 's1', text: 'And this?' });
  // A continuation is joined without a gap, "The " and "answer.", whereas the reply to the
  // addition starts after a blank line. The streamed text has to agree with the final one.
  assert.equal((await agent.next('complete')).final_message, 'The answer.\n\nAnd more.');
  assert.equal(agent.textOf('t1'), 'The answer.\n\nAnd more.');
});

test('a stop in the middle of a command ends all that it started, and the session goes on', async () => {
  // The `sleep` is a child of a subshell, not of the command itself. It would live on if the agent
  // stopped just the process that it started. `$!` is the pid of that `sleep`, and `wait` keeps
  // the command running.
  const run = { call: 'terminal', input: { command: 'echo begun; (sleep 300 & echo $! > pid; wait)' } };
  await using model = await startModelServer([run, 'Where were we?']);
  await using agent = new AgentProcess({ address: model.address, allowsAll: true });
  agent.send({ type: 'turn', message: 'Run it' });
  const { stream, text } = await agent.next('toolOutputDelta');
  assert.deepEqual([stream, text], ['stdout', 'begun\n']);
  // The shell creates the file before it writes the pid, so its existence alone could mean an
  // empty file, which `Number` would read as 0.
  await until(() => existsSync(join(agent.folder, 'pid')) && readFileSync(join(agent.folder, 'pid')).length > 0);
  agent.send({ type: 'cancel', reason: 'user cancelled' });
  const { completed, exit_reason, failure } = await agent.next('complete');
  // A stop by the person is no failure, so `failure` stays undefined although the turn isn't
  // completed.
  assert.deepEqual([completed, exit_reason, failure], [false, 'interrupted', undefined]);
  const pid = Number(readFileSync(join(agent.folder, 'pid'), 'utf8'));
  await until(() => !isAlive(pid));
  assert.equal((await agent.say('Hello?')).completed, true);
  // The model learns from the history that its call was cut short.
  assert.match(JSON.stringify(lastMessages(model.requests[1])), /\[interrupted\]/);
});

function isAlive(pid: number): boolean {
  // A killed process that nobody has waited for yet still has its pid.
  const state = existsSync(`/proc/${pid}/stat`) ? readFileSync(`/proc/${pid}/stat`, 'utf8') : '';
  // In this file the state follows the name in brackets, and Z marks a process that has ended but
  // wasn't collected. Where there is no `/proc` the text is empty, and the signal below decides
  // alone.
  if (/\) Z /.test(state)) return false;
  try {
    // Signal 0 delivers nothing. It returns true if the process exists and throws if there is
    // none.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

test('after a kill the session continues from its file', async () => {
  await using model = await startModelServer(['I am Bo.', { hangAfter: 'Well, ' }, 'Bo.']);
  const home = emptyFolder();
  // The block makes `await using` clear up the first agent before a second one opens the same
  // home.
  {
    await using agent = new AgentProcess({ address: model.address, home });
    assert.equal((await agent.next('ready')).type, 'ready');
    agent.send({ type: 'turn', message: 'Who are you?' });
    // A session without a stored history says so. The second agent must not, and that shows that
    // it found the file.
    assert.equal((await agent.next('warning')).code, 'history_restore_empty');
    await agent.next('complete');
    agent.send({ type: 'turn', message: 'Tell me more' });
    await agent.next('token');
    // This signal can't be handled, so the agent has no chance to save anything. What the next one
    // knows was written before the kill.
    agent.child.kill('SIGKILL');
    await until(() => agent.child.signalCode !== null);
  }
  await using agent = new AgentProcess({ address: model.address, home });
  await agent.say('Your name again?');
  assert.ok(!typesOf(agent).includes('warning'));
  // Leaves out the first message, the instructions.
  const said = lastMessages(model.requests[2]).slice(1);
  // The fourth message belongs to the reply that was killed after "Well, ". It has to be there, or
  // two messages of the user would follow each other.
  assert.deepEqual(
    said.map(({ role }) => role),
    ['user', 'assistant', 'user', 'assistant', 'user'],
  );
  assert.equal(said[1]?.content, 'I am Bo.');
});

test('a damaged history asks the desktop for its own, once', async () => {
  await using model = await startModelServer(['Hello.', 'Hello again.']);
  const home = emptyFolder();
  {
    await using agent = new AgentProcess({ address: model.address, home });
    await agent.say('Hi');
  }
  const folder = join(home, 'conversations');
  // Four zero bytes are no JSON, so the files exist but can't be read as a history.
  for (const name of await readdir(folder)) writeFileSync(join(folder, name), '\0\0\0\0');
  await using agent = new AgentProcess({ address: model.address, home });
  agent.send({ type: 'turn', message: 'Hi' });
  // An error of its own, different from the warning about an empty history: here something was
  // lost, and the desktop is to send it.
  assert.equal((await agent.next('error')).code, 'history_restore_required');
  // The same process takes the next turn, so the damage is reported once and doesn't block the
  // session.
  assert.equal((await agent.say('With history: hi')).completed, true);
});

/**
 * The zero keeps the test from waiting. The message mentions billing, but a busy provider must not
 * be taken for a used-up quota: that would end the turn, while this one is tried again.
 */
const busy: Answer = {
  status: 429,
  headers: { 'retry-after': '0' },
  body: { error: { message: 'Slow down, see /billing' } },
};
for (const [what, trouble, shown] of [
  ['a busy provider', [busy, 'All good.'], 'All good.'],
  ['a broken connection', [{ breakAfter: 'All ' }, 'good.'], 'All good.'],
  ['an output limit', [{ cutAfter: 'All ' }, 'good.'], 'All good.'],
] as const) {
  test(`${what} costs time but no word`, async () => {
    await using model = await startModelServer(trouble);
    await using agent = new AgentProcess({ address: model.address });
    const end = await agent.say('Hi', { turn_id: 't1' });
    // The streamed text is checked too, since a new attempt that started from the beginning would
    // show "All " twice.
    assert.deepEqual([end.completed, end.final_message, agent.textOf('t1')], [true, shown, shown]);
    const retry = agent.frames.find(({ type }) => type === 'retryStatus');
    // A reply that reached the output limit is simply continued, and no `retryStatus` is sent. The
    // other two count as a first new attempt.
    assert.equal(retry?.attempt, what === 'an output limit' ? undefined : 1);
  });
}

test('a reply is no longer than the desktop allows, but goes on when it broke off for another reason', async () => {
  // "Half " is the whole first turn. The other two replies make up the second one, which breaks
  // off and continues.
  await using model = await startModelServer([{ cutAfter: 'Half ' }, { breakAfter: 'All ' }, 'good.']);
  await using agent = new AgentProcess({ address: model.address });
  const cut = await agent.say('Hi', { max_output_tokens: 32_000 });
  // Here the desktop set the limit, so the reply ends where it was cut. Without
  // `max_output_tokens` the agent would go on, as in the test of the output limit above.
  assert.deepEqual([cut.completed, cut.exit_reason, cut.final_message], [false, 'partial', 'Half ']);
  assert.equal((await agent.say('Again', { max_output_tokens: 32_000 })).final_message, 'All good.');
  assert.deepEqual(
    model.requests.map(({ max_tokens }) => max_tokens),
    [32_000, 32_000, 32_000],
  );
});

test('a refusal of the provider ends the turn with its kind and its words, without the key', async () => {
  // The status alone doesn't decide the kind: the three cases of 400 and 404 differ by their words
  // or number, and a 429 about the balance is a quota, not a busy provider.
  const refusals = [
    [401, 'Incorrect API key provided: key-1234567890', 'unauthorized'],
    [402, 'Payment required', 'quota_exhausted'],
    [429, 'You have insufficient balance', 'quota_exhausted'],
    [404, 'The model `x` does not exist', 'model_not_found'],
    [400, 'Blocked by the content policy', 'policy_blocked'],
    [400, 'Something else', 'other'],
  ] as const;
  const script = refusals.map(([status, message]) => ({ status, body: { error: { message } } }));
  await using model = await startModelServer(script);
  await using agent = new AgentProcess({ address: model.address });
  // All six go through one session and one script. A second request for one of them would shift
  // the replies, and the next kind would no longer fit.
  for (const [status, message, kind] of refusals) {
    const { completed, failure } = await agent.say('Hi');
    const { message: told, ...rest } = failure as Loose;
    // Whatever is left beside the message has to be exactly the kind and the status.
    assert.deepEqual([completed, rest], [false, { kind, status }]);
    // Of refused content people read what becomes of it.
    const words = kind === 'policy_blocked' ? /之后的对话不会再带上它/ : message.replace('key-1234567890', '***');
    // Blocked content gets a text of the agent's own, of which a part is checked. The other
    // messages arrive word for word, with the key masked.
    assert.ok(typeof words === 'string' ? told === words : words.test(String(told)));
  }
});

test('neither a missing model nor an empty reply ends in silence', async () => {
  const look = { call: 'list_directory', input: {} };
  // The first turn uses three replies: the call, an empty one and the answer. The second gets two
  // empty ones and gives up, and the third gets "Hello."
  await using model = await startModelServer([look, '', 'An empty folder.', '', '', 'Hello.']);
  await using agent = new AgentProcess({ address: model.address });
  assert.equal((await agent.say('What is here?')).final_message, 'An empty folder.');
  // One empty reply leads to another request, a second in a row ends the turn as a failure.
  assert.equal(((await agent.say('Hi')).failure as Loose).kind, 'incomplete');
  await agent.say('Hi again');
  // Providers refuse a history with an empty reply.
  const replies = lastMessages(model.requests.at(-1)).filter((message) => !('tool_calls' in message));
  // Messages with calls were filtered out above, because those may come without text.
  assert.ok(replies.every(({ content }) => content !== ''));
  // Started without an address, so it has no model to ask.
  await using lost = new AgentProcess();
  assert.equal(((await lost.say('Hi')).failure as Loose).kind, 'model_not_found');
});

test('without a network the agent says that it waits, and can be stopped', async () => {
  // No connection leads there.
  await using agent = new AgentProcess({ address: 'http://255.255.255.255/v1' });
  agent.send({ type: 'turn', message: 'Hi' });
  await agent.next('warning');
  // The detail tells the desktop that the turn is waiting and hasn't stalled.
  assert.equal((await agent.next('stateChange')).detail, 'waiting_network');
  agent.send({ type: 'cancel' });
  // The cancel has to reach the agent while it waits for the network, not just while a reply
  // streams.
  assert.equal((await agent.next('complete')).exit_reason, 'interrupted');
});

test('a malformed or unknown call is answered, not carried out', async () => {
  // As a string the input is sent as it stands, here JSON that ends in the middle.
  const broken = { call: 'write_file', input: '{"path":"a.txt","content":"half of' };
  const incomplete = { call: 'write_file', input: { path: 'a.txt' } };
  await using model = await startModelServer([broken, incomplete, { call: 'fly.away', input: {} }, 'Sorry.']);
  // Everything is allowed, so what stops the calls is their form and not a missing permission.
  await using agent = new AgentProcess({ address: model.address, allowsAll: true });
  await agent.say('Write it');
  const results = agent.frames.filter(({ type }) => type === 'toolResult');
  assert.deepEqual(
    results.map(({ is_error }) => is_error),
    [true, true, true],
  );
  const [first, second, third] = results.map(({ output }) => String(output));
  assert.match(first ?? '', /not valid JSON.*Nothing was done/);
  assert.match(second ?? '', /needs "content" as a string/);
  // The dot in the name has become an underscore, and the answer lists tools that do exist, so the
  // model can choose again.
  assert.match(third ?? '', /no tool "fly_away".*write_file/);
  assert.equal(existsSync(join(agent.folder, 'a.txt')), false);
});

test('no provider has a reason to refuse the history, whatever stands in it', async () => {
  const calls = [
    { call: 'read_file', input: '{"path":"half of' },
    { call: 'fly.away', input: { to: 'Rome' } },
  ];
  await using model = await startModelServer([...calls, 'Sorry.']);
  await using agent = new AgentProcess({ address: model.address });
  // Half of a surrogate pair can't be written in UTF-8. The agent replaces it with U+FFFD before
  // it sends the message.
  await agent.say('Half a character: \ud83d');
  // The third request carries both calls of the model back to it as history.
  const messages = lastMessages(model.requests[2]) as Loose[];
  assert.equal(messages[1]?.content, 'Half a character: \ufffd');
  const sent = messages.flatMap(({ tool_calls }) => (tool_calls ?? []) as { id: string; function: Loose }[]);
  // Arguments that were no JSON go back as an empty object, and the name loses its dot. Both calls
  // stay in the history, so that their results still have something to belong to.
  assert.deepEqual(
    sent.map((call) => call.function),
    [
      { name: 'read_file', arguments: '{}' },
      { name: 'fly_away', arguments: '{"to":"Rome"}' },
    ],
  );
  // Some providers accept only ids of exactly nine letters and digits.
  for (const { id } of sent) assert.match(id, /^[a-z\d]{9}$/);
});

test('keys that the model may not see are not lost when it writes the file anew', async () => {
  // The model read the key as `***` and writes that back. Carried out, this would replace the real
  // key with three stars.
  const write = { call: 'write_file', input: { path: '.env', content: 'PORT=2\nKEY=***\n' } };
  const edit = { call: 'edit_file', input: { path: '.env', old_text: 'PORT=1', new_text: 'PORT=2' } };
  const read = { call: 'read_file', input: { path: '.env' } };
  await using model = await startModelServer([read, write, edit, 'Done.']);
  await using agent = new AgentProcess({ address: model.address, allowsAll: true });
  writeFileSync(join(agent.folder, '.env'), 'PORT=1\nKEY=key-1234567890\n');
  await agent.say('Use port 2');
  // The third request holds the result of the refused `write_file`. The edit that comes next
  // touches another line, so it can go through.
  assert.match(JSON.stringify(model.requests[2]), /would be lost/);
  assert.equal(readFileSync(join(agent.folder, '.env'), 'utf8'), 'PORT=2\nKEY=key-1234567890\n');
});

test('a history that the provider finds too long is summarised, and the turn goes on', async () => {
  const tooLong: Answer = { status: 400, body: { error: { message: 'maximum context length is 8192 tokens' } } };
  // The second turn takes the last three replies: the refusal, the summary that the agent asks
  // for, and the answer to the turn sent again.
  await using model = await startModelServer(['Paris.', tooLong, 'The user asked for capitals.', 'Rome.']);
  await using agent = new AgentProcess({ address: model.address });
  // The repeated words make about 6,000 characters, far more than the check at the end allows.
  await agent.say(`Capital of France? ${'Think well. '.repeat(500)}`);
  assert.equal((await agent.say('And of Italy?')).final_message, 'Rome.');
  const compactions = agent.frames.filter(({ type }) => String(type).startsWith('contextCompact'));
  assert.deepEqual(
    compactions.map(({ type }) => type),
    ['contextCompacting', 'contextCompacted'],
  );
  // The first message, skipped here, is the instructions. The summary stands in for the old talk,
  // and the question that is still open stays last in its own words.
  const [, summary, ...rest] = lastMessages(model.requests[3]);
  assert.match(String(summary?.content), /The user asked for capitals\./);
  assert.equal(rest.at(-1)?.content, 'And of Italy?');
  // If the long first question had been kept beside the summary, this would exceed 1,000
  // characters.
  assert.ok(JSON.stringify(rest).length < 1000);
});

test('a model that has no room for its thoughts gets it', async () => {
  const message = '`max_tokens` must be greater than `thinking.budget_tokens`';
  await using model = await startModelServer([{ status: 400, body: { error: { message } } }, 'Well thought.']);
  await using agent = new AgentProcess({ address: model.address });
  assert.equal((await agent.say('Hi')).final_message, 'Well thought.');
  // The agent reads the cause from the words of the refusal and tries again with a limit set high
  // enough, so the turn doesn't fail.
  assert.equal(model.requests[1]?.max_tokens, 32_000);
});

test('a model without tools answers without them, and the person is told', async () => {
  const refusal: Answer = { status: 400, body: { error: { message: 'test-model does not support tools' } } };
  await using model = await startModelServer([refusal, 'Just words.']);
  await using agent = new AgentProcess({ address: model.address });
  assert.equal((await agent.say('Hi')).final_message, 'Just words.');
  assert.ok(agent.frames.some(({ code }) => code === 'MODEL_TOOLS_UNSUPPORTED'));
  // The second request leaves the field out altogether, since it was the field that the model
  // refused.
  assert.equal(model.requests[1]?.tools, undefined);
});

test('keys appear in no frame, no file and no command', async () => {
  const home = emptyFolder();
  writeFileSync(join(home, '.env'), 'OTHER_API_KEY="other-key-0987654321"\n');
  writeFileSync(join(home, 'config.yaml'), 'providers: { mine: { api_key: config-key-1 } }\n');
  // Prints each place where a key could be found: the environment of the command and both files of
  // the home.
  const look = { call: 'terminal', input: { command: `env; cat ${home}/.env ${home}/config.yaml` } };
  await using model = await startModelServer([look, 'Nothing to see.']);
  // The keys come in different ways: as variables of the agent itself, as variables that another
  // one lists by name, and from the files above. One listed variable stands in no file.
  await using agent = new AgentProcess({
    address: model.address,
    home,
    environment: {
      QUORVANE_BRIDGE_TOKEN: 'bridge-token-1',
      QUORVANE_UPSTREAM_KEY: 'upstream-key-1',
      OTHER_API_KEY: 'other-key-0987654321',
      LOST_API_KEY: 'lost-key-1234554321',
      QUORVANE_KEY_VARIABLES: 'OTHER_API_KEY,LOST_API_KEY',
    },
    allowsAll: true,
  });
  await agent.say('Show me the keys');
  const folder = join(home, 'conversations');
  const files = await Promise.all((await readdir(folder)).map((name) => readFile(join(folder, name), 'utf8')));
  // Joins what could carry a key out: the stored history, the frames, the requests to the model
  // and the error output.
  const everything = [...files, JSON.stringify(agent.frames), JSON.stringify(model.requests), agent.errors].join('');
  // Shows that the command really printed the variables. Without this the check below would also
  // pass if nothing had run. The two optional characters are a quotation mark and its escape.
  assert.match(everything, /OTHER_API_KEY=.{0,2}\*\*\*/);
  assert.doesNotMatch(
    everything,
    /key-1234567890|other-key-0987654321|lost-key|bridge-token-1|upstream-key-1|config-key-1/,
  );
});

test('extra headers come from variables, and a plain completion has neither tools nor our instructions', async () => {
  await using model = await startModelServer(['Fine.']);
  const entry = { base_url: model.address, models: { 'test-model': { reasoning_efforts: ['low', 'high'] } } };
  // The backslash keeps the placeholder as text, so it is the agent that fills in the variable,
  // not this test.
  const custom = { custom_providers: [{ ...entry, extra_headers: { 'x-channel': `\${CHANNEL}` } }] };
  const plain = ['--toolsets', '__plain_completion_no_tools__', '--role-system-prompt', 'Judge.'];
  await using agent = new AgentProcess({
    address: model.address,
    args: ['--config-json', JSON.stringify(custom), ...plain],
    environment: { CHANNEL: 'blue' },
  });
  await agent.say('Well?', { reasoning_effort: 'high' });
  const [request] = model.requests;
  assert.equal(request?.reasoning_effort, 'high');
  assert.equal(model.headers[0]?.['x-channel'], 'blue');
  // Compared as a whole, so a single sentence added to "Judge." or a further message would fail.
  assert.deepEqual(request?.messages, [
    { role: 'system', content: 'Judge.' },
    { role: 'user', content: 'Well?' },
  ]);
});

test('where there is no sandbox, whoever wants one is told, once', async () => {
  await using model = await startModelServer(['One.', 'Two.', 'Three.']);
  // With this `PATH` no sandbox program can be found by name. On macOS the agent has one all the
  // same, hence the two numbers below.
  await using agent = new AgentProcess({ address: model.address, environment: { PATH: '/nowhere' } });
  await agent.say('Hi', { sandbox_mode: 'off' });
  // Two turns ask for the sandbox and one notice is expected. The turn before, with the sandbox
  // off, must not cause one.
  for (const message of ['Hi', 'Hi again']) await agent.say(message, { sandbox_mode: 'workspace_write' });
  const told = agent.frames.filter(({ code }) => code === 'sandbox_unavailable');
  assert.equal(told.length, process.platform === 'darwin' ? 0 : 1);
});

test('the end of its input ends the agent and its command', async () => {
  // `$$` is the pid of the shell that runs the command.
  const run = { call: 'terminal', input: { command: 'echo $$ > pid; sleep 300' } };
  await using model = await startModelServer([run]);
  await using agent = new AgentProcess({ address: model.address, allowsAll: true });
  agent.send({ type: 'turn', message: 'Run it' });
  await until(() => existsSync(join(agent.folder, 'pid')) && readFileSync(join(agent.folder, 'pid')).length > 0);
  // Nothing else tells the agent to stop: no cancel, no close and no signal.
  agent.child.stdin.end();
  await until(() => agent.child.exitCode === 0);
  const pid = Number(readFileSync(join(agent.folder, 'pid'), 'utf8'));
  // The exit of the agent isn't enough, as the command could outlive it.
  await until(() => !isAlive(pid));
});

test("works against the cloud's relay", async () => {
  // Port 0 lets the system pick a free one, so tests can run side by side.
  const cloud = await startCloud({ folder: emptyFolder(), port: 0 });
  try {
    const environment = { TEST_KEY: cloud.apiKey };
    const agentOptions = { address: `${cloud.url}/relay/v1`, environment };
    await using agent = new AgentProcess(agentOptions);
    // The folder has to be there before the turn, which writes into it.
    mkdirSync(join(agent.folder, 'notes'));
    agent.send({ type: 'turn', message: 'Write a file notes/a.txt with the text "hello"' });
    const { request_id } = await agent.next('permissionRequest');
    agent.send({ type: 'control_response', request_id, behavior: 'allow' });
    assert.equal((await agent.next('complete')).completed, true);
    assert.match(readFileSync(join(agent.folder, 'notes', 'a.txt'), 'utf8'), /hello/);
  } finally {
    // The agent belongs to the `try` block and is gone by now, so the cloud doesn't close under a
    // running request.
    await cloud.close();
  }
});
