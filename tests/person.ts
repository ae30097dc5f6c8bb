// Somebody who uses the application: signs in, chats with employees in the window, and reads what came of it. What must
// go on in several conversations at once goes through the page's bridge instead of its fields.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { record } from '../src/base/loose.ts';
import { codeFor } from '../src/core/accounts/service/testing/newDevice.ts';
import type { Utterance } from '../src/features/conversations/transcripts/utterance.ts';
import type { Application } from './application.ts';
import { until } from './until.ts';

const MESSAGE_BOX = '[name=message]';
const GO_ON = 'form .main';
const PASSWORD = 'secret';

export class Person {
  readonly #application: Application;
  readonly #remembers: boolean;

  /** `remembers`: employees know from one chat what was said in another. Most tests look at a single one. */
  constructor(application: Application, { remembers = false } = {}) {
    this.#application = application;
    this.#remembers = remembers;
  }

  /** Whoever is signed in signs out first. */
  async signIn(identifier: string): Promise<void> {
    const { page } = this.#application;
    await this.#comeToSignIn();
    await page.type('[name=identifier]', identifier);
    await page.type('[name=password]', PASSWORD);
    await this.#enter(identifier);
  }

  /** So that each test can run alone: whoever is signed in stays. */
  async beSignedIn(): Promise<void> {
    if (!(await this.#isInside())) await this.signIn('ann@example.com');
  }

  /** Opens an account, or sets the password anew, with the code that the cloud sends. */
  async choosePassword(way: 'register' | 'reset', identifier: string): Promise<void> {
    const { page, cloud } = this.#application;
    await this.#comeToSignIn();
    await page.click(`[data-way=${way}]`);
    await page.type('[name=identifier]', identifier);
    await page.click(GO_ON);
    await page.until(`document.querySelector('[name=code]')`);
    await page.type('[name=code]', await codeFor(cloud.url, identifier));
    await page.type('[name=newPassword]', PASSWORD);
    await this.#enter(identifier);
  }

  async #comeToSignIn(): Promise<void> {
    if (await this.#isInside()) await this.signOut();
  }

  async #isInside(): Promise<boolean> {
    const shown = `document.querySelector('nav, [name=identifier]')?.localName`;
    return (await this.#application.page.until(shown)) === 'nav';
  }

  /** With another account the application starts again. */
  async #enter(identifier: string): Promise<void> {
    const { page, pid } = this.#application;
    const before = { home: this.accountHome(), pid: pid() };
    await page.click(GO_ON);
    await page.until(
      `quorvane.authStatus().then(({ user }) => user && [user.email, user.phone].includes('${identifier}'))`,
    );
    if (this.accountHome() !== before.home) await until(() => pid() !== before.pid);
    await page.until(`document.querySelector('nav')`);
    await page.run(`quorvane.settings.set('memory.remember', ${this.#remembers})`);
  }

  /** Work that still runs may stop. */
  async signOut(): Promise<void> {
    const { page } = this.#application;
    await page.click('[name=settings]');
    await page.click('[name=sign-out]');
    await page.until(`(() => {
      document.querySelector('dialog.confirm[open] .danger')?.click();
      return document.querySelector('[name=identifier]');
    })()`);
  }

  /** Name of the folder of whoever signed in last. */
  accountHome(): string {
    try {
      const registry = readFileSync(join(this.#application.folder, 'data', 'accounts', 'registry.json'), 'utf8');
      return String(record(JSON.parse(registry)).activeKey);
    } catch {
      return ''; // nobody yet
    }
  }

  /** Opens a chat in which nobody has said anything yet; gives its id. */
  async openNewChat(employee = 'general_assistant'): Promise<string> {
    const { page } = this.#application;
    await this.beSignedIn();
    await page.click('.new');
    await page.click(`[data-employee=${employee}]`);
    await page.until(`document.querySelector('${MESSAGE_BOX}')`);
    return page.until(`quorvane.conversation.list().then((all) =>
      all.find(({ members, lastMessagePreview }) => members[0] === '${employee}' && lastMessagePreview === '')?.id)`);
  }

  /** In the open chat. While the employee answers, this adds to its turn. */
  async say(text: string): Promise<void> {
    const { page } = this.#application;
    await page.type(MESSAGE_BOX, text);
    await page.press('Enter');
  }

  async newChat(employee = 'general_assistant'): Promise<string> {
    await this.beSignedIn();
    return this.#application.page.run(
      `quorvane.conversation.create({ members: ['${employee}'] }).then(({ id }) => id)`,
    );
  }

  async send(id: string, content: string, requestId: string = crypto.randomUUID()): Promise<void> {
    const message = JSON.stringify({ id, content, requestId });
    await this.#application.page.run(`quorvane.conversation.sendMessage(${message})`);
  }

  /** What stands in the conversation once the last message has its answer. */
  utterancesOf(id: string): Promise<readonly Utterance[]> {
    return this.#application.page.until(`quorvane.conversation.open('${id}').then(({ busy, utterances }) =>
      !busy && utterances.length > 0 && utterances.at(-1).speakerId !== 'user' && utterances)`);
  }

  /** The same, as "who: what". */
  async linesOf(id: string): Promise<string[]> {
    return (await this.utterancesOf(id)).map(({ speakerId, content }) => `${speakerId}: ${content}`);
  }
}
