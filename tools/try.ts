// `npm run try -- "message"`: plays one chat in the real application without a display, as a person would have it, and
// prints the reply as it comes. `--allow` or `--deny` answers what the employee may not do unasked. `--folder PATH` keeps
// everything for the next time; with QUORVANE_CLOUD_URL another cloud is used than one of its own.

import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { upstreamOf } from '../cloud/upstream.ts';
import { startApplication } from '../tests/application.ts';
import type { Page } from '../tests/page.ts';
import { Person } from '../tests/person.ts';
import { build } from './build.ts';

const WORD_PACE_MS = 25;
const LOOK_EVERY_MS = 30;

interface Played {
  readonly allow?: boolean;
  /** Where everything is kept for the next time. */
  readonly folder?: string | undefined;
}

export async function playChat(message: string, { allow = false, folder }: Played = {}): Promise<void> {
  await build();
  console.log('Starting the application …');
  const upstream = upstreamOf(process.env);
  const application = await startApplication({
    folder,
    cloud: { control: false, pace: WORD_PACE_MS, ...(upstream && { upstream }) },
    cloudUrl: process.env.QUORVANE_CLOUD_URL,
  });
  const { page } = application;
  try {
    const person = new Person(application, { remembers: true });
    await person.signIn('ann@example.com');
    const id = await person.openNewChat();
    console.log(`\n> ${message}\n`);
    await listen(page);
    await person.say(message);
    await printReply(page, allow);
    const last = (await person.utterancesOf(id)).at(-1);
    // Notices and failures don't stream.
    if (last?.kind === 'system' || last?.meta?.failure) console.log(last.content);
    keepPicture(await page.picture());
  } finally {
    await application.stop();
  }
}

/** Only its owner may see it. */
function keepPicture(picture: Buffer): void {
  const path = join(dirname(import.meta.dirname), '.quorvane', 'chat.png');
  try {
    mkdirSync(dirname(path), { recursive: true });
    rmSync(path, { force: true }); // a file that is there keeps its rights
    writeFileSync(path, picture, { mode: 0o600 });
    console.log(`\nPicture of the window: ${path}`);
  } catch (error) {
    console.log(`\nThe picture of the window could not be kept: ${(error as Error).message}`);
  }
}

/** Collects in the page what comes, until somebody takes it. */
async function listen(page: Page): Promise<void> {
  await page.run(`window.heard = { text: '', segment: 0, isOver: false };
    quorvane.conversation.onStreamToken(({ delta, segment = heard.segment }) => {
      heard.text += segment === heard.segment ? delta : '\\n\\n' + delta;
      heard.segment = segment;
    });
    quorvane.conversationRuntime.onRuntimeEvent(({ kind }) => { heard.isOver ||= kind === 'turn-finished'; });`);
}

async function printReply(page: Page, allow: boolean): Promise<void> {
  for (let isOver = false; !isOver; await wait(LOOK_EVERY_MS)) {
    const news = await page.run<{ text: string; isOver: boolean; asked?: string }>(`(() => {
      const news = { ...heard, asked: document.querySelector('.approval .what')?.innerText };
      heard.text = '';
      return news;
    })()`);
    process.stdout.write(news.text);
    isOver = news.isOver;
    if (!news.asked) continue;
    console.log(`\n\nThe employee asks before it does this:\n${news.asked.trim()}`);
    console.log(allow ? 'Allowed.' : 'Denied. With --allow it may.');
    await page.click(`.approval [name=${allow ? 'allow' : 'deny'}]`);
    await page.until(`!document.querySelector('.approval')`);
  }
  console.log();
}

if (import.meta.main) {
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: { allow: { type: 'boolean' }, deny: { type: 'boolean' }, folder: { type: 'string' } },
  });
  const message = positionals.join(' ').trim();
  if (message) await playChat(message, { allow: values.allow && !values.deny, folder: values.folder });
  else {
    console.error('Say what to write: npm run try -- "message"');
    process.exitCode = 1;
  }
}
