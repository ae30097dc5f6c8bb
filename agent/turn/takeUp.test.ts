/*
 * Runs agent processes against a scripted model server and checks how a second process takes up a
 * turn that a first one began. Both work in the same home folder; the second gets the same message
 * and turn id, with a so_far that says what the desktop has seen already. Its frames must then
 * hold what so_far lacks and nothing twice. The server's request count shows whether the model was
 * asked again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { record } from '../../src/base/loose.ts';
import { UNKNOWN_TOOL_RESULT_TEXT } from '../contract.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { startModelServer } from '../testing/modelServer.ts';

const look = { say: 'I look. ', call: 'list_directory', input: { path: '.' } };
const everything = ['turnStarted', 'token: I look. ', 'toolUse', 'toolResult', 'token: Empty.', 'complete: Empty.'];

/** Text that comes in pieces counts as one. */
function toldBy({ frames }: AgentProcess): string[] {
  // Frames of other types, such as stateChange, are left out, so one between two tokens doesn't
  // split the text.
  const told: string[] = [];
  for (const { type, text, final_message } of frames) {
    const last = told.at(-1);
    if (type === 'token' && last?.startsWith('token')) told.splice(-1, 1, `${last}${text}`);
    else if (type === 'token') told.push(`token: ${text}`);
    else if (type === 'complete') told.push(`complete: ${final_message}`);
    else if (['turnStarted', 'toolUse', 'toolResult'].includes(String(type))) told.push(String(type));
  }
  return told;
}

// Each row holds what was seen and which frames must still come. With "Emp" seen, the first three
// characters of "Empty." are cut off and "ty." is sent; with all of "Empty." seen, no token is
// left to send.
for (const [what, seen, missing] of [
  ['nothing', { text: '' }, everything.slice(1)],
  ['half of the first words', { text: 'I lo' }, ['token: ok. ', ...everything.slice(2)]],
  ['the call', { text: '', calls: 1 }, everything.slice(3)],
  ['half of the answer', { text: 'Emp', calls: 1, results: 1 }, ['token: ty.', 'complete: Empty.']],
  ['all but the end', { text: 'Empty.', calls: 1, results: 1 }, ['complete: Empty.']],
] as const) {
  test(`whoever saw ${what} of a turn gets the rest, and the model isn't asked again`, async () => {
    await using model = await startModelServer([look, 'Empty.']);
    const home = emptyFolder();
    await using first = new AgentProcess({ address: model.address, home });
    await first.say('Look', { turn_id: 't1' });
    assert.deepEqual(toldBy(first), everything);
    const call = first.frames.find(({ type }) => type === 'toolUse')?.tool_use_id;
    // The desktop names calls and results by the same id, so a count of 0 or 1 is enough for both
    // lists.
    const known = (count = 0) => Array(count).fill(call);
    const { text, calls, results } = { calls: 0, results: 0, ...seen };

    await using next = new AgentProcess({ address: model.address, home });
    const soFar = { text, calls: known(calls), results: known(results) };
    const { usage } = await next.say('Look', { turn_id: 't1', so_far: soFar });
    assert.deepEqual(toldBy(next), ['turnStarted', ...missing]);
    // Both requests are the first process's: the history ends in an answer, so the second asks for
    // nothing.
    assert.equal(model.requests.length, 2);
    // Both requests were paid for, and only this end of the turn tells of them.
    const { model_calls, input_tokens } = record(usage);
    assert.ok(model_calls === 2 && Number(input_tokens) > 0);
  });
}

test('what the person added is confirmed to whoever missed that, and not to others', async () => {
  const wait = { call: 'terminal', input: { command: 'echo' } };
  await using model = await startModelServer([wait, 'Blue it is.']);
  const home = emptyFolder();
  await using first = new AgentProcess({ address: model.address, home });
  first.send({ type: 'turn', message: 'Paint', turn_id: 't1' });
  // The turn waits for permission here, so the added words arrive before the model is asked for
  // its second reply.
  const { request_id } = await first.next('permissionRequest');
  first.send({ type: 'steer', text: 'In blue' });
  first.send({ type: 'control_response', request_id, behavior: 'allow' });
  await first.next('complete');

  for (const steers of [[], ['In blue']]) {
    await using next = new AgentProcess({ address: model.address, home });
    await next.say('Paint', { turn_id: 't1', so_far: { text: '', calls: [], results: [], steers } });
    const confirmed = next.frames.filter(({ type }) => type === 'steerApplied').map(({ text }) => text);
    // Seen and newly confirmed words together must give one "In blue": the first pass gets it as a
    // frame, the second gets no frame.
    assert.deepEqual([...steers, ...confirmed], ['In blue']);
  }
});

test('a message that never arrived begins its turn, and one cut off goes on behind its last call', async () => {
  const run = { call: 'terminal', input: { command: 'sleep 60' } };
  await using model = await startModelServer([run, 'I check.']);
  const home = emptyFolder();
  const soFar = { text: '', calls: [], results: [] };
  {
    await using first = new AgentProcess({ address: model.address, home });
    first.send({ type: 'turn', message: 'Work', turn_id: 't1', so_far: soFar });
    // By now the reply with its call is in the history, but no result is.
    await first.next('permissionRequest');
    // SIGKILL leaves the process no chance to write a result for the call.
    first.child.kill('SIGKILL');
  }
  await using next = new AgentProcess({ address: model.address, home });
  next.send({ type: 'turn', message: 'Work', turn_id: 't1', so_far: soFar });
  // The command isn't run again: the model gets this text as the result and goes on from there.
  assert.equal((await next.next('toolResult')).output, UNKNOWN_TOOL_RESULT_TEXT);
  assert.equal((await next.next('complete')).final_message, 'I check.');
});
