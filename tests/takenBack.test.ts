/*
 * Takes a message out of a conversation and checks both sides of it: the lines that the user sees
 * and the text that the model is sent. The same question before and after the deletion gives two
 * model calls to compare. The first must contain both codes, the second just the one that was
 * kept.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { list } from '../src/base/loose.ts';
import type { Utterance } from '../src/features/conversations/transcripts/utterance.ts';
import { startApplication } from './application.ts';

const { page, cloud, pid, stop } = await startApplication();
after(stop);

test('what the user takes back is gone from the conversation and from the agent’s memory', async () => {
  // Signing in changes the main process, so the test waits for another process id before it
  // creates the conversation.
  const before = pid();
  await page.run(`quorvane.authLogin({ identifier: 'ann@example.com', password: 'secret' })`);
  while (pid() === before) await page.run('1').catch(() => {});
  await page.until('quorvane.authStatus().then(({ user }) => user)');
  const id = await page.run<string>('quorvane.conversation.create({ members: [] }).then(({ id }) => id)');

  /** The conversation with the answer in it. */
  async function say(content: string): Promise<Utterance[]> {
    // The content is also put between single quotes in the wait below, so a text with an
    // apostrophe would break that expression.
    await page.run(`quorvane.conversation.sendMessage(${JSON.stringify({ id, content })})`);
    return page.until(`quorvane.conversation.open('${id}').then(({ busy, utterances }) =>
      !busy && utterances.at(-1)?.kind === 'node' && utterances.at(-2)?.content === '${content}' && utterances)`);
  }
  // Requests without "Which" are passed over. Both questions contain the word, so this finds the
  // call for the latest question, or an empty string if there was none.
  async function lastModelCall(): Promise<string> {
    const requests = list(await (await fetch(`${cloud.url}/_cloud/requests`)).json());
    return requests.map((request) => JSON.stringify(request)).findLast((request) => request.includes('Which')) ?? '';
  }

  await say('The first code is 4711');
  // The lines are now question, answer, question, answer. Skipping two gives the message with the
  // second code.
  const [, , secret] = await say('The second code is 0815');
  assert.match((await say('Which codes?')) && (await lastModelCall()), /4711[\s\S]*0815/);
  const deleted = await page.run(`quorvane.conversation.deleteMessage('${id}', '${secret?.id}')`);
  assert.deepEqual(deleted, { ok: true });
  const rest = await say('Which codes now?');
  const call = await lastModelCall();
  // 4711 must still be there. A call that had lost the whole history would otherwise pass as well.
  assert.ok(call.includes('4711') && !call.includes('0815'), call);
  assert.ok(rest.every((line) => line.id !== secret?.id));
});
