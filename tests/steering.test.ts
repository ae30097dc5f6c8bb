/*
 * Steers and cancels a conversation while its agent is at work. A prepared reply asks for a
 * command that needs permission, which holds the turn open for as long as the test likes. In that
 * gap text is added, and then the turn is either allowed to go on or cancelled. The application
 * and its conversation serve both halves, so the second half expects the lines of the first to be
 * still there.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { list, record } from '../src/base/loose.ts';
import type { Utterance } from '../src/features/conversations/transcripts/utterance.ts';
import { startApplication } from './application.ts';

const { page, cloud, folder, pid, stop } = await startApplication();
after(stop);

/** The employee's next turn runs a command that a person has to allow, then says this. */
const prepareTurn = (text: string) =>
  fetch(`${cloud.url}/_cloud/replies`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({
      replies: [{ calls: [{ tool: 'terminal', input: { command: `rm -rf ${folder}/old` } }] }, { text }],
    }),
  });

/**
 * Picks the latest recorded request whose address looks like a model call, as other requests are
 * recorded too. The body becomes one string, so a pattern can find text at any depth.
 */
async function lastModelCall(): Promise<string> {
  const requests = list(await (await fetch(`${cloud.url}/_cloud/requests`)).json()).map(record);
  return JSON.stringify(requests.findLast(({ url }) => /completions|messages/.test(String(url)))?.body);
}

test('what is added to a running turn reaches the agent in it, and a stop drops what still waits', async () => {
  // Signing in replaces the main process. The loop waits for a new process id and ignores errors
  // from the page, which can't answer during the change. Anything set on window must therefore
  // come after it.
  const before = pid();
  await page.run(`quorvane.authLogin({ identifier: 'ann@example.com', password: 'secret' })`);
  while (pid() === before) await page.run('1').catch(() => {});
  await page.until('quorvane.authStatus().then(({ user }) => user)');
  const id = await page.run<string>('quorvane.conversation.create({ members: [] }).then(({ id }) => id)');
  await page.run('quorvane.conversation.onPermissionRequest(({ requestId }) => { window.asked = requestId; })');
  const send = (content: string) => page.run(`quorvane.conversation.sendMessage(${JSON.stringify({ id, content })})`);
  const steer = (text: string) =>
    page.run(`quorvane.conversationRuntime.steer(${JSON.stringify({ conversationId: id, text })})`);
  // Waits until the conversation is idle and its last line contains the given text, then gives all
  // lines as "speaker: content". Checking both avoids reading a turn that is half done.
  const lines = async (last: string) => {
    const utterances = await page.until<Utterance[]>(`quorvane.conversation.open('${id}').then(({ busy, utterances }) =>
      !busy && utterances.at(-1)?.content.includes('${last}') && utterances)`);
    return utterances.map(({ speakerId, content }) => `${speakerId}: ${content}`);
  };

  await prepareTurn('Tidy, and counted.');
  await send('Tidy up');
  // From here the turn is stuck at the permission, so the text that is steered in is sure to meet
  // a running turn.
  const requestId = await page.until<string>('window.asked');
  assert.deepEqual(await steer('and count the files'), { accepted: true });
  const verdict = { id, requestId, decision: 'allow_once' };
  await page.run(`quorvane.conversation.permissionRespond(${JSON.stringify(verdict)})`);
  const first = ['user: Tidy up', 'user: and count the files', 'general_assistant: Tidy, and counted.'];
  assert.deepEqual(await lines('counted'), first);
  // The added text must be in what the model was sent, not just in the list of lines.
  assert.match(await lastModelCall(), /and count the files/);

  await prepareTurn('never said');
  // Otherwise the id from the first turn would still be there and the next wait would end at once.
  await page.run('window.asked = undefined');
  await send('Again');
  await page.until('window.asked');
  await steer('faster');
  await page.run(`quorvane.control.cancel({ kind: 'conversation', conversationId: '${id}' })`);
  // "never said" is missing on purpose: the turn was cancelled at the permission, before the
  // second prepared reply. The added "faster" stays visible as a line of the user.
  const second = [...first, 'user: Again', 'user: faster', 'system: Stopped before there was a reply'];
  assert.deepEqual(await lines('Stopped'), second);
  // The cancelled turn must not leave its question behind for somebody to answer.
  assert.deepEqual(await page.run('quorvane.approvals.listPending()'), []);
});
