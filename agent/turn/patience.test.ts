import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentFrame } from '../contract.ts';
import { ModelError } from '../model/failure.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { patientReply } from './patience.ts';

test('a service that never says a word is asked once more, then given up', async (context) => {
  await using model = await startModelServer([{ hangAfter: '' }, { hangAfter: '' }]);
  const endpoint = { provider: 'custom', model: 'm', baseUrl: model.address, apiKey: '', headers: {}, efforts: [] };
  const frames: AgentFrame[] = [];
  const desk = { emit: (frame: AgentFrame) => void frames.push(frame), signal: new AbortController().signal };
  context.mock.timers.enable({ apis: ['setTimeout'] });
  let failure: unknown;
  patientReply(
    { ...endpoint, format: 'chat_completions', contextTokens: 1000 },
    { system: '', messages: [{ role: 'user', content: 'Hi' }] },
    desk,
    't1',
    { onText() {} },
  ).catch((error) => {
    failure = error;
  });
  while (!failure) {
    await new Promise(setImmediate);
    context.mock.timers.tick(1000);
  }
  assert.ok(failure instanceof ModelError && failure.failure.kind === 'server_overloaded');
  assert.deepEqual(
    frames.map(({ type }) => type),
    ['retryStatus'],
  );
});

const endless = 'again and '.repeat(500_000);
for (const [what, answer] of [
  ['writing', endless],
  ['writing a call', { call: 'write_file', input: endless }],
] as const) {
  test(`a model that never stops ${what} is cut off`, async () => {
    await using model = await startModelServer([answer]);
    const endpoint = { provider: 'custom', model: 'm', baseUrl: model.address, apiKey: '', headers: {}, efforts: [] };
    const desk = { emit() {}, signal: new AbortController().signal };
    const reply = patientReply(
      { ...endpoint, format: 'chat_completions', contextTokens: 1000 },
      { system: '', messages: [] },
      desk,
      't1',
      { onText() {} },
    );
    await assert.rejects(reply, /写个不停/);
  });
}
