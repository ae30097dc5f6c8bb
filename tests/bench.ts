// What people feel of the whole application: how soon it can be used, how soon an answer begins and how fast it is
// written, and whether a day's work makes it heavier. What the model itself takes is measured at the same relay.

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Cloud, startCloud } from '../cloud/server.ts';
import { silentLog } from '../src/base/log/log.ts';
import { number, record } from '../src/base/loose.ts';
import { median } from '../src/base/median.ts';
import { AccountScope } from '../src/core/accounts/accountScope.ts';
import { ConversationStore } from '../src/features/conversations/conversationStore.ts';
import { TranscriptStore } from '../src/features/conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../src/features/conversations/unreadBadge.ts';
import { build } from '../tools/build.ts';
import { type Application, startApplication } from './application.ts';
import type { Page } from './page.ts';
import { Person } from './person.ts';

/** 500 words a second. */
const PACE_MS = 2;
/**
 * At 2 ms a word, one stream of this length takes about 4 seconds.
 */
const WORDS = 2000;
const MESSAGES = 15;
const STREAMS = 3;
const STARTS = 5;
const CONVERSATIONS = 1000;
const FEW_TURNS = 10;
const MANY_TURNS = 1000;

/**
 * The application gets the address of a cloud that runs already, so that the same relay can also
 * be asked directly for comparison. The order of the measurements matters: `firstTokens` has to
 * send the very first message, since that one includes the start of the agent.
 */
export async function benchChat() {
  await build();
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-bench-'));
  const cloud = await startCloud({ folder: join(folder, 'cloud'), port: 0, pace: PACE_MS, control: true });
  const application = await startApplication({ folder, cloudUrl: cloud.url });
  try {
    const person = new Person(application, { remembers: true });
    await person.signIn('ann@example.com');
    await person.openNewChat();
    return [...(await firstTokens(application, cloud)), await tokenRate(application, cloud), await growth(application)];
  } finally {
    // The application goes first, while its cloud still answers. It leaves the folder alone
    // because it was given one, so the folder is removed here.
    await application.stop();
    await cloud.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function firstTokens({ page, cloud: control }: Application, cloud: Cloud) {
  const [own, shown]: [number[], number[]] = [[], []];
  // Runs from 0 up to and including MESSAGES, which makes 16 rounds: one for the start of the
  // agent and 15 for the median.
  for (let message = 0; message <= MESSAGES; message++) {
    // Two equal answers, one for the direct request and one for the window.
    await control.prepare({ text: 'Fine.' }, { text: 'Fine.' });
    own.push((await streamOf(cloud)).first);
    shown.push((await streamInWindow(page, 'Fine.')).first);
  }
  // The first message is kept apart, as it would distort the others. With 1500 ms for it, 50 ms
  // for the median of the later ones and 30 ms at the relay, the results are 1470 and 20.
  const [first = 0, ...later] = shown;
  return [
    { name: 'from Enter to the first token, with the start of the agent', value: first - median(own), unit: 'ms' },
    {
      name: "from Enter to the first token, beyond the model's own",
      value: median(later) - median(own),
      unit: 'ms',
      atMost: 30,
    },
  ];
}

async function tokenRate({ page, cloud: control }: Application, cloud: Cloud) {
  // 1999 times 'word ' and a closing 'end.' make 2000 words. The last one differs from the rest,
  // so that the window can tell when the text is complete.
  const text = `${'word '.repeat(WORDS - 1)}end.`;
  const [own, shown]: [number[], number[]] = [[], []];
  for (let stream = 0; stream < STREAMS; stream++) {
    await control.prepare({ text }, { text });
    // Both streams are awaited while the list is built, one after the other, so they don't compete
    // with each other.
    for (const [times, { first, last }] of [
      [own, await streamOf(cloud)],
      [shown, await streamInWindow(page, 'end.')],
    ] as const) {
      // Counts from the first word to the last, without the wait before the first. 2000 words in
      // 4000 ms make 500 a second.
      times.push((WORDS * 1000) / (last - first));
    }
  }
  const [value, baseline] = [median(shown), median(own)];
  return { name: 'tokens in the window', value, baseline, unit: 'tokens/s', atLeast: 0.95 };
}

/** Milliseconds from the request to the first and to the last word. */
interface Stream {
  readonly first: number;
  readonly last: number;
}

async function streamOf({ url, apiKey }: Cloud): Promise<Stream> {
  const start = performance.now();
  const reply = await fetch(`${url}/relay/v1/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${apiKey}`, 'content-type': 'application/json' },
    body: JSON.stringify({ stream: true, messages: [{ role: 'user', content: 'How are you?' }] }),
  });
  const times: number[] = [];
  for await (const chunk of reply.body ?? []) {
    // Chunks with an empty content, or with none, carry no word and would make the first one seem
    // too early.
    if (/"content":"[^"]/.test(Buffer.from(chunk).toString())) times.push(performance.now() - start);
  }
  return { first: times[0] ?? 0, last: times.at(-1) ?? 0 };
}

/** The same from the press of Enter to what stands in the window. */
async function streamInWindow(page: Page, lastWord: string): Promise<Stream> {
  // An earlier reply that is still being written would be taken for the new one.
  await page.until(`!document.querySelector('.live')`);
  await page.type('[name=message]', 'How are you?');
  // Both times are taken inside the page, so the way between test and page doesn't count. Replies
  // that stood there before are skipped by their number. The observer is in place before the clock
  // starts and Enter is pressed, so no change can slip by. The first text sets `first` once;
  // `last` waits until the reply ends with the expected word.
  return page.run(`new Promise((resolve) => {
    const times = {};
    const replies = () => document.querySelectorAll('.lines .markdown');
    const before = replies().length;
    const observer = new MutationObserver(() => {
      const text = [...replies()].slice(before).at(-1)?.textContent;
      if (!text) return;
      times.first ??= performance.now() - start;
      if (!text.trimEnd().endsWith('${lastWord}')) return;
      times.last = performance.now() - start;
      observer.disconnect();
      resolve(times);
    });
    observer.observe(document.querySelector('.lines'), { childList: true, characterData: true, subtree: true });
    const start = performance.now();
    document.activeElement.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  })`);
}

async function growth({ page, cloud, memory }: Application) {
  const id = await page.run<string>('quorvane.conversation.create({ members: [] }).then(({ id }) => id)');
  // The listener is registered once and calls whatever `finished` holds at the time. It starts as
  // an empty function, so that a turn which ends before anybody waits does no harm.
  await page.run(`window.finished = () => {};
    quorvane.conversationRuntime.onRuntimeEvent(({ kind }) => kind === 'turn-finished' && finished());`);
  const converse = async (turns: number) => {
    await cloud.prepare(...Array.from({ length: turns }, () => ({ text: 'Fine.' })));
    // One turn at a time: `finished` is exchanged before the message leaves, and the next message
    // waits for the end of this turn.
    for (let turn = 0; turn < turns; turn++) {
      await page.run(`new Promise((resolve) => {
        finished = resolve;
        void quorvane.conversation.sendMessage({ id: '${id}', content: 'How are you?' });
      })`);
    }
    return memory();
  };
  const baseline = await converse(FEW_TURNS);
  // Goes on in the same conversation: 10 turns are done, 990 more make 1000. The second figure is
  // therefore for all of them together.
  const value = await converse(MANY_TURNS - FEW_TURNS);
  return { name: `memory in use after ${MANY_TURNS} turns`, value, baseline, unit: 'MB', atMost: 1.2 };
}

/**
 * Compares the start of two homes that differ in their number of conversations. Both are signed in
 * beforehand, so that the measured starts lead straight to the chat.
 */
export async function benchStart() {
  await build();
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-bench-'));
  const cloud = await startCloud({ folder: join(folder, 'cloud'), port: 0 });
  const [empty, full] = [join(folder, 'empty'), join(folder, 'full')] as const;
  try {
    for (const home of [empty, full]) {
      const application = await startApplication({ folder: home, cloudUrl: cloud.url });
      await new Person(application, { remembers: true }).signIn('ann@example.com');
      await application.stop();
    }
    // Runs after the application has stopped, since it writes into the same data folder.
    await fill(join(full, 'data'));
    const times: Record<string, number[]> = { [empty]: [], [full]: [] };
    for (let round = 0; round < STARTS; round++) {
      // The two homes take turns within each round, so that a slow spell of the machine affects
      // both alike.
      for (const home of [empty, full]) {
        const start = performance.now();
        const application = await startApplication({ folder: home, cloudUrl: cloud.url });
        // The start counts as done when the navigation has an entry and there is a field for a
        // message.
        await application.page.until(`document.querySelector('nav li') && document.querySelector('[name=message]')`);
        times[home]?.push(performance.now() - start);
        await application.stop();
      }
    }
    const [value, baseline] = [median(times[full] ?? []), median(times[empty] ?? [])];
    return [
      { name: 'reading the main code', value: median(readingTimes(join(empty, 'data'))), unit: 'ms', atMost: 300 },
      { name: `start with ${CONVERSATIONS} conversations`, value, baseline, unit: 'ms', atMost: 1.2 },
    ];
  } finally {
    await cloud.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** As the application noted them at each start. */
function readingTimes(dataFolder: string): number[] {
  // Each line is a JSON object of its own. Without `trim`, a line break at the end would leave an
  // empty line, on which `JSON.parse` throws.
  const lines = readFileSync(join(dataFolder, 'logs', 'app.log'), 'utf8')
    .trim()
    .split('\n');
  const entries = lines.map((line) => record(JSON.parse(line)));
  // Has to match the application's log message to the letter. Other entries give an empty list and
  // so drop out.
  return entries.flatMap(({ message, data }) => (message === '启动步骤: 读取代码' ? [number(record(data).cost)] : []));
}

/**
 * Uses the application's own stores instead of its window, which spares a thousand chats by hand
 * and still leaves data in the form that the application reads.
 */
async function fill(dataFolder: string): Promise<void> {
  const scope = new AccountScope(dataFolder);
  // The account is the one that signing in has left in the registry. It is set before the stores
  // are made, so that what they write belongs to it.
  scope.setActiveAccountKey(scope.registry.readRegistry().activeKey);
  const transcripts = new TranscriptStore({ scope, log: silentLog });
  const conversations = new ConversationStore({
    scope,
    transcripts,
    badge: new UnreadBadge(() => {}),
    log: silentLog,
  });
  const question = { speakerId: 'user', speakerName: 'Ann', kind: 'trigger', content: 'How was the quarter?' } as const;
  const answer = { speakerId: 'general_assistant', speakerName: 'Ben', kind: 'node', content: 'It was fine.' } as const;
  for (let position = 0; position < CONVERSATIONS; position++) {
    const { id } = await conversations.create({
      kind: 'single',
      members: ['general_assistant'],
      title: `Quarter ${position}`,
    });
    await conversations.update(id, { sessionRef: id, status: 'cooling', lastMessagePreview: answer.content });
    transcripts.appendUtterance(id, question);
    transcripts.appendUtterance(id, answer);
  }
  transcripts.stop();
}
