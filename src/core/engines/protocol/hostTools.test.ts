/*
 * Drives a `HostToolCallBroker` from outside: frames go in through `handleFrame`, a dispatcher set
 * for the whole module plays the application, and the written answers gather in an array. Because
 * the broker answers after a promise settles, the tests wait one turn of the event loop before
 * they compare. Tests with waiting calls hold the `resolve` of each promise, so they choose when a
 * tool ends relative to a withdrawal, a repeat or the end of the agent. The last tests call the
 * frame parsers, the result builder and `hostToolsToWire` directly.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { setImmediate as turnOfTheLoop } from 'node:timers/promises';
import { silentLog } from '../../../base/log/log.ts';
import type { Frame } from './frames.ts';
import { buildHostToolResultFrame, parseHostToolCallFrame, parseHostToolCancelledFrame } from './hostToolFrames.ts';
import {
  HostToolCallBroker,
  type HostToolContext,
  type HostToolDispatcher,
  type HostToolResult,
  hostToolsToWire,
  setHostToolDispatcher,
} from './hostTools.ts';

// The dispatcher is module state; without this reset it would carry over into the next test.
afterEach(() => setHostToolDispatcher(undefined));

/**
 * Called without a dispatcher, this clears the one that is set, which is the case in which nobody
 * offers tools.
 */
function brokerWith(dispatcher?: HostToolDispatcher) {
  setHostToolDispatcher(dispatcher);
  const answers: Frame[] = [];
  const broker = new HostToolCallBroker({
    // `push` returns the new length, at least 1, so the broker takes each write as successful.
    writeLine: (frame) => answers.push(frame) > 0,
    sessionId: () => 's1',
    log: silentLog,
  });
  // Sends no `tool`, so the parser derives it from the name: "host__show" becomes "show".
  const call = (call_id: string) => broker.handleFrame({ type: 'hostToolCall', call_id, name: 'host__show' });
  return { broker, answers, call };
}

const result = (ok: boolean, content: unknown, call_id = 'c1') => ({ type: 'host_tool_result', call_id, ok, content });

// The rows reach their answers by different ways. A throw is caught in the call itself, a
// rejection and a malformed result are turned into failures once the promise settles, and a
// missing outcome is answered at once, before any call is registered as running.
for (const [what, dispatcher, answer] of [
  [
    'its result',
    ({ tool }, { sessionId }) => ({ ok: true, content: { tool, sessionId } }),
    { tool: 'show', sessionId: 's1' },
  ],
  [
    'a failure when it throws',
    () => {
      throw new Error('No window');
    },
    'No window',
  ],
  ['a failure when it rejects without a word', () => Promise.reject(new Error('')), 'host tool failed'],
  ['a failure of bounded length', () => Promise.reject(new Error('x'.repeat(5000))), 'x'.repeat(2000)],
  ['a failure for a malformed result', () => ({ ok: 'yes' }) as never, 'host tool returned an invalid result'],
  ['a failure when nobody knows the tool', () => undefined, 'The desktop has no handler for the tool "show"'],
  ['a failure when nobody offers tools', undefined, 'The desktop has no handler for the tool "show"'],
] satisfies [string, HostToolDispatcher | undefined, unknown][]) {
  test(`a call gets ${what}`, async () => {
    const { answers, call } = brokerWith(dispatcher);
    call('c1');
    // All promise callbacks that are already due run before `setImmediate` fires, so the answer
    // has been written by then.
    await turnOfTheLoop();
    assert.deepEqual(answers, [result(what === 'its result', answer)]);
  });
}

/** Calls that wait until the test settles them. */
function waitingCalls() {
  // In the order in which the calls arrived, so `calls[0]` belongs to the first frame, even when
  // two frames share an id.
  const calls: { readonly context: HostToolContext; readonly settle: (result: HostToolResult) => void }[] = [];
  const dispatcher: HostToolDispatcher = (_, context) => {
    const { promise, resolve } = Promise.withResolvers<HostToolResult>();
    calls.push({ context, settle: resolve });
    return promise;
  };
  return { calls, ...brokerWith(dispatcher) };
}

test('a withdrawn call learns the reason and is not answered', async () => {
  const { broker, answers, call, calls } = waitingCalls();
  call('c1');
  call('c2');
  broker.handleFrame({ type: 'hostToolCancelled', call_id: 'c1', reason: 'timeout' });
  // No call runs under this id, so the frame changes nothing and gets no answer.
  broker.handleFrame({ type: 'hostToolCancelled', call_id: 'unknown' });
  // Settles the withdrawn c1 too. Its controller has already left the broker's map, so its late
  // result is discarded and c2 alone is answered.
  for (const { settle } of calls) settle({ ok: true, content: 'done' });
  await turnOfTheLoop();
  assert.equal(calls[0]?.context.signal.reason, 'timeout');
  assert.deepEqual(answers, [result(true, 'done', 'c2')]);
});

test('a call that comes again replaces the first', async () => {
  const { answers, call, calls } = waitingCalls();
  call('c1');
  call('c1');
  // Both calls use the id c1, but the map holds the second one's controller. The first finds a
  // controller that isn't its own and stops, without removing the second's entry.
  calls[0]?.settle({ ok: true, content: 'first' });
  calls[1]?.settle({ ok: true, content: 'second' });
  await turnOfTheLoop();
  assert.deepEqual(answers, [result(true, 'second')]);
});

test('the end of the agent ends every call, and later ones run as before', async () => {
  const { broker, answers, call, calls } = waitingCalls();
  for (const id of ['c1', 'c2', 'c3']) call(id);
  broker.abortAll('process_exit');
  // Starts after the map was emptied and gets a fresh controller, so its signal has no reason and
  // its result is still written.
  call('c4');
  for (const { settle } of calls) settle({ ok: true, content: 'done' });
  await turnOfTheLoop();
  assert.deepEqual(
    calls.map(({ context }) => context.signal.reason),
    ['process_exit', 'process_exit', 'process_exit', undefined],
  );
  assert.deepEqual(answers, [result(true, 'done', 'c4')]);
});

// A space isn't allowed in an id, and 129 characters are one more than the limit of 128. The blank
// name is trimmed to nothing and no `tool` stands in for it. The last two rows show that either
// name is enough to derive the other.
for (const [frame, read] of [
  [{ call_id: 'a b', name: 'x' }, undefined],
  [{ call_id: 'x'.repeat(129), name: 'x' }, undefined],
  [{ call_id: 'c', name: ' ' }, undefined],
  [{ call_id: 'c', name: 'host__show' }, ['host__show', 'show']],
  [{ call_id: 'c', tool: 'show' }, ['host__show', 'show']],
] as const) {
  test(`the call ${JSON.stringify(frame).slice(0, 60)} ${read ? 'names a tool' : 'is not valid'}`, () => {
    const call = parseHostToolCallFrame({ type: 'hostToolCall', ...frame });
    assert.deepEqual(call && [call.name, call.tool], read);
  });
}

test('a withdrawal has a reason, a short one', () => {
  const reasonOf = (reason?: string) =>
    parseHostToolCancelledFrame({ type: 'hostToolCancelled', call_id: 'c', reason })?.reason;
  assert.deepEqual([reasonOf(), reasonOf('x'.repeat(100))], ['cancelled', 'x'.repeat(64)]);
});

test('a result that JSON cannot hold is a failure', () => {
  const circle: Record<string, unknown> = {};
  circle.self = circle;
  // `JSON.stringify` fails in two ways here: it throws on the circle and on the bigint, and
  // returns undefined for the function. Both have to end as a failure, although `ok` was given as
  // true.
  for (const content of [circle, 5n, () => 'x']) assert.equal(buildHostToolResultFrame('c', true, content).ok, false);
  assert.deepEqual(buildHostToolResultFrame('c1', true, undefined), result(true, ''));
});

test('offers at most 64 tools, and only those with a name', () => {
  const wrapped = { type: 'function', function: { name: 'show' } };
  // The name inside `function` decides, so the outer "show" doesn't save the first entry, whose
  // inner name is blank.
  const unnamed = [{ name: 'show', function: { name: ' ' } }, [], 'show', {}];
  assert.deepEqual(hostToolsToWire([...unnamed, wrapped]), [wrapped]);
  assert.equal(hostToolsToWire(Array(70).fill(wrapped))?.length, 64);
  // What isn't a list gives undefined, not an empty list.
  assert.equal(hostToolsToWire({}), undefined);
});
