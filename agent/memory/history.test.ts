/*
 * Fills sessions with messages and checks what a model still gets to read once older ones have
 * given way to a summary. Most tests call makeRoom with a function that answers in place of the
 * summarising model, then look at what historyFor returns. An assertion that fails inside that
 * function rejects makeRoom, and so fails the test. The last test does without makeRoom and sets
 * the session's density instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { emptyFolder } from '../testing/agentProcess.ts';
import { historyFor, makeRoom, totalOf } from './history.ts';
import { Session } from './session.ts';

/**
 * While density counts as 1, room is made above 16,000 * 0.8 = 12,800 tokens, of which the
 * overhead takes 1000.
 */
const window = { tokens: 16_000, overhead: 1000, threshold: 0.8 };
/**
 * JSON puts the history on one line, with line breaks escaped, so `.*` in a pattern can span
 * messages and check their order.
 */
const textOf = (session: Session) => JSON.stringify(historyFor(session, window));

test('a chat of 2,000 messages still knows its first, whatever becomes of its summaries', async () => {
  const session = new Session(emptyFolder(), 's1');
  let summaries = 0;
  session.add({ role: 'user', content: 'My name is Lin, my budget is 5000.' });
  for (let count = 1; count < 2000; count++) {
    // A message counts about 60 tokens, so the first summary comes after some 200 messages and the
    // next ones about every 130.
    session.add({ role: count % 2 ? 'assistant' : 'user', content: `Message ${count} ${'of some words '.repeat(12)}` });
    await makeRoom(session, window, false, async (conversation) => {
      assert.match(conversation, /budget is 5000/);
      // The answers never mention the budget, so after the first round it can only come from the
      // request kept word for word. The `\b` keeps Summary 1 from matching Summary 12.
      if (summaries > 0) assert.match(conversation, new RegExp(`Summary ${summaries}\\b`));
      summaries += 1;
      return `Summary ${summaries}`;
    });
  }
  assert.ok(summaries > 5);
  assert.match(textOf(session), /budget is 5000.*Message 1999/);
});

test('in a long turn the task stays, and old messages are summarised in as many steps as they need', async () => {
  const session = new Session(emptyFolder(), 's1');
  session.add({ role: 'user', content: 'Hello' });
  session.add({ role: 'assistant', content: 'Hello' });
  session.add({ role: 'user', content: `Compare these: ${'contract '.repeat(300)}` });
  for (let count = 0; count < 40; count++) {
    // Each step counts about 880 tokens, nearly all of them in the call's input. Of the 4800
    // tokens that may stay, five steps take about 4400; the other 35 are summarised.
    const calls = [{ id: `c${count}`, name: 'write_file', input: 'x'.repeat(3000) }];
    session.add({ role: 'assistant', content: `Step ${count}`, calls });
    session.add({ role: 'tool', callId: `c${count}`, content: `Written ${count}.` });
  }
  const read: string[] = [];
  await makeRoom(session, window, false, async (conversation) => {
    read.push(conversation);
    return 'Some steps were taken';
  });
  assert.ok(read.length > 1);
  // The request itself stands only in the first portion; the later ones get it from
  // requestsBefore.
  for (const conversation of read) assert.match(conversation, /Compare these/);
  assert.match(read.join(), /Step 0\b.*Step 9\b/s);
  assert.match(textOf(session), /Compare these.*Step 39/);
  // No result is lost between what is summarised and what is kept.
  const known = read.join() + textOf(session);
  // The full stop matters: without it, `Written 1` would also be found in `Written 10.`
  for (let count = 0; count < 40; count++) assert.ok(known.includes(`Written ${count}.`), `result ${count}`);
});

test('without a summary an excerpt takes its place', async () => {
  const session = new Session(emptyFolder(), 's1');
  session.add({ role: 'user', content: 'Hello' });
  session.add({ role: 'assistant', content: 'We agreed on blue.' });
  // These 72,000 characters count over 20,000 tokens, more than the whole window, so this message
  // and the two before it are dropped.
  session.add({ role: 'user', content: 'words '.repeat(12_000) });
  session.add({ role: 'assistant', content: 'Read.' });
  session.add({ role: 'user', content: 'And now?' });
  assert.ok(await makeRoom(session, window, false, async () => ''));
  assert.match(textOf(session), /We agreed on blue/);
});

test('a summary that is longer than what was said takes its place nowhere', async () => {
  const session = new Session(emptyFolder(), 's1');
  session.add({ role: 'user', content: 'Apples' });
  session.add({ role: 'assistant', content: 'Noted.' });
  session.add({ role: 'user', content: 'Pears' });
  const before = textOf(session);
  assert.equal(await makeRoom(session, window, true, async () => 'The user spoke of fruit. '.repeat(20)), undefined);
  assert.equal(textOf(session), before);
});

test('the newest message is shortened when the provider counts more than fits', () => {
  const session = new Session(emptyFolder(), 's1');
  session.add({ role: 'user', content: `First line ${'1234567890 '.repeat(5000)} last line` });
  // Room is left for 16,000 / 3 - 1000, about 4333 tokens. The limit is halved from 55,021
  // characters to 27,510 and then 13,755, which is about 3940 tokens and fits.
  session.density = 3;
  const history = historyFor(session, window);
  assert.ok(totalOf(history) * 3 < window.tokens);
  assert.match(history[0]?.content ?? '', /^First line .*characters left out.*last line$/s);
});
