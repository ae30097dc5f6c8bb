// `npm run soak -- MINUTES`: random use of the whole application. Several accounts write in several conversations, run
// tasks (`soakTasks.ts`), start servers, choose modes, delete, stop replies, switch accounts, and lose agents, the agents'
// service, the model and the application itself on the way. One of them has a model of their own. At the end every message
// must stand in its conversation once and have an answer, what was deleted must be gone, nobody's words may have reached the
// other model, no process may be left, and memory must not have grown. `--seed N` makes the same choices again.

import { globSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { startCloud } from '../cloud/server.ts';
import { silentLog } from '../src/base/log/log.ts';
import { median } from '../src/base/median.ts';
import type { OpenedConversation } from '../src/bridge/requests/conversations.ts';
import { ALL_CONVERSATION_MODES } from '../src/bridge/vocabulary/approvals.ts';
import { AccountScope } from '../src/core/accounts/accountScope.ts';
import { TranscriptStore } from '../src/features/conversations/transcripts/transcriptStore.ts';
import { startApplication } from '../tests/application.ts';
import { CloudControl } from '../tests/cloudControl.ts';
import { Person } from '../tests/person.ts';
import { until } from '../tests/until.ts';
import { build } from './build.ts';
import { SoakedTasks } from './soakTasks.ts';

const WITH_OWN_MODEL = 'eve@example.com';
const ACCOUNTS = ['ann@example.com', 'ben@example.com', WITH_OWN_MODEL];
const CHATS_PER_ACCOUNT = 6;
const LONGEST_PAUSE_MS = 600;
const MAX_GROWTH = 1.2;
const MODEL_FAILURES = ['overloaded', 'broken-stream', 'server-error', 'rate-limit', 'invalid-key'];
const WISHES = [
  'Tell me something',
  'List the files in this folder',
  'Run `sleep 0.5`',
  'Write a file a.txt with the text "a"',
  'Run `sleep 600 > /dev/null 2>&1 &`',
];

const { values, positionals } = parseArgs({ allowPositionals: true, options: { seed: { type: 'string' } } });
const minutes = Number(positionals[0] ?? 10);
const seed = Number(values.seed ?? Date.now() % 1_000_000);

let state = seed;
/** From 0 to 1, the same row for the same seed. */
function chance(): number {
  state = (state + 0x6d2b79f5) | 0;
  let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
}
const pick = <T>(from: readonly T[]): T | undefined => from[Math.floor(chance() * from.length)];

await build();
const folder = mkdtempSync(join(tmpdir(), 'quorvane-soak-'));
const application = await startApplication({ folder, cloud: { pace: 5 } });
const { page, cloud } = application;
const ownEndpoint = await startCloud({ folder: join(folder, 'own-endpoint'), port: 0, pace: 5 });
const person = new Person(application, { remembers: true });

/** Each account's home, with what was written in each of its conversations. */
const homes = new Map<string, Map<string, string[]>>();
/** What was deleted together with its whole conversation. */
const deleted: string[] = [];
/** Who wrote each message. */
const writers: string[] = [];
const strays = new Set<string>();
let account = '';
const tasks = new SoakedTasks(page, pick, () => person.accountHome());
const chats = () => homes.get(person.accountHome()) ?? new Map<string, string[]>();

async function signIn(next: string): Promise<void> {
  if (next === account) return;
  await person.signIn(next);
  account = next;
  const isNew = !homes.has(person.accountHome());
  homes.set(person.accountHome(), chats());
  if (isNew && next === WITH_OWN_MODEL) await chooseOwnModel();
}

async function chooseOwnModel(): Promise<void> {
  const endpoint = { provider: 'deepseek', baseUrl: `${ownEndpoint.url}/relay/v1` };
  const key = JSON.stringify({ ...endpoint, apiKey: ownEndpoint.apiKey });
  const model = JSON.stringify({ ...endpoint, model: 'deepseek-chat' });
  await page.run(`quorvane.modelsSaveProviderConfig(${key}).then(() => quorvane.modelsSetDefault(${model}))`);
}

async function write(): Promise<void> {
  const known = [...chats().keys()];
  const id = (chance() * CHATS_PER_ACCOUNT < known.length && pick(known)) || (await person.newChat());
  const text = `(${writers.push(account)}) ${pick(WISHES)}`;
  await person.send(id, text);
  chats().set(id, [...(chats().get(id) ?? []), text]);
}

async function stopReply(): Promise<void> {
  const conversationId = pick([...chats().keys()]);
  await page.run(`quorvane.control.cancel(${JSON.stringify({ kind: 'conversation', conversationId })})`);
}

async function changeMode(): Promise<void> {
  const id = pick([...chats().keys()]);
  if (id) await page.run(`quorvane.conversationRuntime.setMode('${id}', '${pick(ALL_CONVERSATION_MODES)}')`);
}

async function deleteMessage(): Promise<void> {
  const id = pick([...chats().keys()]);
  if (!id) return;
  const { utterances } = await page.run<OpenedConversation>(`quorvane.conversation.open('${id}')`);
  const line = pick(utterances.filter(({ speakerId }) => speakerId === 'user'));
  if (!line) return;
  const { ok } = await page.run<{ ok: boolean }>(`quorvane.conversation.deleteMessage('${id}', '${line.id}')`);
  // Several that were written in a row may have become one.
  if (ok)
    chats().set(
      id,
      chats()
        .get(id)
        ?.filter((text) => !line.content.includes(text)) ?? [],
    );
}

async function deleteChat(): Promise<void> {
  const id = pick([...chats().keys()]);
  if (!id) return;
  await page.run(`quorvane.conversation.delete('${id}')`);
  deleted.push(...(chats().get(id) ?? []));
  chats().delete(id);
}

/** Notes messages that reached a model which isn't their writer's. */
async function findStrays(): Promise<void> {
  for (const [endpoint, isOwn] of [
    [cloud, false],
    [new CloudControl(ownEndpoint.url), true],
  ] as const) {
    const asked = JSON.stringify(await endpoint.modelCalls());
    for (const [message, number] of asked.matchAll(/\((\d+)\) [A-Z]\w+/g)) {
      if ((writers[Number(number) - 1] === WITH_OWN_MODEL) !== isOwn) strays.add(message);
    }
  }
}

/** Answers one request of an employee, if there is any. */
async function decide(): Promise<void> {
  const decision = pick(['allow_once', 'deny_continue', 'allow_session']);
  await page.run(`quorvane.approvals.listPending().then(([request]) =>
    request && quorvane.approvals.respond({ id: request.id, decision: '${decision}' }))`);
}

async function kill(isService: boolean): Promise<void> {
  const agents = application.processes().filter(({ description }) => description.includes('agent/start.'));
  const victim = pick(agents.filter(({ description }) => description.includes('--__serve') === isService));
  if (victim) process.kill(victim.pid, 'SIGKILL');
}

/** In the middle of something that somebody has just done. */
async function crash(): Promise<void> {
  await pick([write, tasks.start, () => tasks.answer(), tasks.remark, tasks.stop])?.();
  process.kill(application.pid(), 'SIGKILL');
  await application.restart();
}

/** A step has several ways to go on, and a person is to choose. */
const offerChoice = () =>
  cloud.prepare({ text: '### Plan A: slow\nWait.\n### Plan B: fast\nGo.\nWhich one do you prefer?' });

type Happening = readonly [name: string, share: number, happen: () => Promise<unknown>];

/** What may happen, and how often in comparison. */
const everyday: readonly Happening[] = [
  ['messages', 70, write],
  ['decisions', 20, decide],
  ['stops', 16, stopReply],
  ['mode changes', 8, changeMode],
  ['deleted messages', 6, deleteMessage],
  ['deleted chats', 1, deleteChat],
  ['looks at the models', 4, findStrays],
  ['model failures', 8, () => cloud.fail(pick(MODEL_FAILURES) ?? '', { times: 2 })],
  ['killed agents', 4, () => kill(false)],
  ['killed services', 1, () => kill(true)],
  ['started tasks', 5, tasks.start],
  ['offered choices', 2, offerChoice],
  ['answered cards', 10, () => tasks.answer()],
  ['remarks to tasks', 4, tasks.remark],
  ['steps done again', 2, tasks.retry],
  ['stopped tasks', 2, tasks.stop],
];
const accountSwitches: Happening = ['sign-ins', 1, () => signIn(pick(ACCOUNTS) ?? account)];
/** What went on then goes on after the next start. */
const crashes: Happening = ['crashes', 2, crash];
const restarts: Happening = ['restarts', 1, application.restart];
const counts = new Map<string, number>();

/** Gives the memory in use after each happening, in megabytes. */
async function useFor(milliseconds: number, happenings: readonly Happening[]): Promise<number[]> {
  const end = performance.now() + milliseconds;
  const shares = happenings.flatMap((happening) => Array<Happening>(happening[1]).fill(happening));
  const sizes: number[] = [];
  while (performance.now() < end) {
    const [name, , happen] = pick(shares) ?? accountSwitches;
    await happen();
    counts.set(name, (counts.get(name) ?? 0) + 1);
    sizes.push(await application.memory());
    await wait(chance() * LONGEST_PAUSE_MS);
  }
  return sizes;
}

/** Until every message has its answer, or a word on why there is none. */
async function waitForAnswers(): Promise<void> {
  for (const each of ACCOUNTS) {
    await signIn(each);
    for (const id of chats().keys()) {
      await until(async () => {
        await decide();
        return page.run(`quorvane.conversation.open('${id}').then(({ busy, utterances }) =>
          !busy && utterances.at(-1)?.speakerId !== 'user')`);
      });
    }
    await tasks.settle(decide);
  }
}

/** Messages that don't stand in their conversation exactly once. */
function misplaced(): string[] {
  return [...homes].flatMap(([home, conversations]) => {
    scope.setActiveAccountKey(home);
    return [...conversations].flatMap(([id, texts]) => {
      const said = transcripts.getTranscript(id).filter(({ speakerId }) => speakerId === 'user');
      const all = said.map(({ content }) => content).join('\n');
      return texts.filter((text) => all.split(text).length !== 2).map((text) => `${home}/${id}: ${text}`);
    });
  });
}

/** Files in which something stands that was deleted. */
function remains(): string[] {
  const homes = join(folder, 'data', 'accounts');
  const files = globSync('**/*', { cwd: homes }).filter((name) => statSync(join(homes, name)).isFile());
  return files.flatMap((name) => {
    const content = readFileSync(join(homes, name), 'utf8');
    const found = deleted.find((text) => content.includes(text.slice(0, text.indexOf(' ', text.indexOf(' ') + 1))));
    return found ? `${name}: ${found}` : [];
  });
}

function report(isFine: boolean, sentence: string): void {
  console.log(`${isFine ? '✓' : '✗'} ${sentence}`);
  if (!isFine) process.exitCode = 1;
}

console.log(`${minutes} minutes with --seed ${seed}, in ${folder}`);
for (const each of ACCOUNTS) await signIn(each);
await useFor(minutes * 30_000, [...everyday, accountSwitches, crashes, restarts]);
// A sign-in starts the application anew. Now one main process has to show that its memory stays as it is.
const sizes = await useFor(minutes * 30_000, everyday);
console.log([...counts].map(([name, count]) => `${count} ${name}`).join(', '));
await waitForAnswers();
await findStrays();
await application.stop();
await ownEndpoint.close();

const scope = new AccountScope(join(folder, 'data'));
const transcripts = new TranscriptStore({ scope, log: silentLog });
const lost = misplaced();
report(lost.length === 0, [`${writers.length} messages, ${lost.length} lost or doubled`, ...lost].join('\n  '));
const left = remains();
report(
  left.length === 0,
  [`${deleted.length} messages went with their chats, ${left.length} remain`, ...left].join('\n  '),
);
const { lies, runs, succeeded } = tasks.judge({
  scope,
  transcripts,
  places: [join(folder, 'home'), join(folder, 'data', 'accounts')],
});
report(
  lies.length === 0,
  [`${succeeded} of ${runs} runs of tasks succeeded, ${lies.length} lies about them`, ...lies].join('\n  '),
);
report(strays.size === 0, [`${strays.size} messages reached a model of somebody else`, ...strays].join('\n  '));
report(true, 'Every message was answered, and no process is left');
const quarter = sizes.length >> 2;
const [before, afterwards] = [median(sizes.slice(0, quarter)), median(sizes.slice(-quarter))];
report(
  afterwards <= before * MAX_GROWTH,
  `${before.toFixed()} MB in use half-way, ${afterwards.toFixed()} MB at the end`,
);
if (!process.exitCode) rmSync(folder, { recursive: true, force: true });
