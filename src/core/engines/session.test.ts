/*
 * Tests what the session base class and its emitter promise to every engine: delivery to
 * listeners, errors without a listener, and the finality of "closed". A minimal subclass drives
 * the protected `setState`, so no agent process is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Log, silentLog } from '../../base/log/log.ts';
import { EngineSession } from './session.ts';

class QuietSession extends EngineSession {
  readonly engineId = 'quiet';
  async sendMessage(): Promise<void> {
    this.setState('thinking');
  }
  cancel(): void {}
  close(): void {
    this.setState('closed');
  }
}

test('a listener that fails or leaves keeps nobody else from hearing the rest', () => {
  const session = new QuietSession('s', silentLog);
  const heard: string[] = [];
  session.on('token', () => {
    throw new Error('broken listener');
  });
  const leave = session.on('token', ({ text }) => {
    heard.push(`first ${text}`);
    leave();
    // `leaveToo` is declared further down, which works because this listener first runs at `emit`,
    // after that line.
    leaveToo();
    session.on('token', ({ text }) => heard.push(`late ${text}`));
  });
  const leaveToo = session.on('token', ({ text }) => heard.push(`second ${text}`));
  session.emit('token', { text: 'a' });
  session.emit('token', { text: 'b' });
  // During "a" the second listener is removed before its turn and the late one is added too late
  // to hear it; "b" reaches only the late one.
  assert.deepEqual(heard, ['first a', 'late b']);
});

test('an error that nobody hears is logged and the session goes on', async () => {
  const logged: unknown[] = [];
  const log: Log = { ...silentLog, warn: (_source, _message, context) => logged.push(context) };
  const session = new QuietSession('s', log);
  session.emit('error', { code: 'PROCESS_EXIT', message: 'm'.repeat(300), engineId: 'quiet', recoverable: true });
  // Only the code and the message are logged, the message cut from 300 to 200 characters.
  assert.deepEqual(logged, [{ code: 'PROCESS_EXIT', message: 'm'.repeat(200) }]);
  await session.sendMessage();
  assert.equal(session.getState(), 'thinking');
});

test('a closed session stays closed', async () => {
  const session = new QuietSession('s', silentLog);
  const states: string[] = [];
  session.on('stateChange', ({ state }) => states.push(state));
  await session.closeAndWait();
  // `setState` returns early once closed, so "thinking" neither changes the state nor emits an
  // event.
  await session.sendMessage();
  assert.deepEqual([states, session.getState()], [['closed'], 'closed']);
});
