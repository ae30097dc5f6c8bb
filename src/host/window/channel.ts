// The main process's end of the channel to a window's page. It speaks only with the document of ours that the window
// shows: whatever else somebody brings into the window hears nothing and runs nothing.

import { randomUUID } from 'node:crypto';
import type { EvaluateRequest, Session } from '../browser/browser.ts';
import type { Look } from '../index.ts';
import { OWN_ORIGIN } from '../origins.ts';
import { Outbox } from './outbox.ts';
import { type FromPage, type LinkEntry, linkSource, type ToPage } from './pageLink.ts';

const BINDING = 'toMainProcess';

/** What the page tells beside its requests. */
export type Remark = Exclude<FromPage, readonly ['invoke' | 'send' | 'path', ...unknown[]]>;

export interface ChannelNeeds {
  readonly send: Session['send'];
  readonly log: (error: unknown) => void;
  answer(channel: string, args: readonly unknown[]): Promise<unknown>;
  hear(remark: Remark): void;
}

export class PageChannel {
  readonly #needs: ChannelNeeds;
  readonly #entry = `link${randomUUID().replaceAll('-', '')}`;
  readonly #secret = randomUUID();
  readonly #outbox = new Outbox((messages) => this.#evaluate(`${this.#entry}.receive(${JSON.stringify(messages)})`));
  /** What the browser calls the places where scripts run, by the numbers that it uses in its reports. */
  readonly #places = new Map<number, string>();
  /** Where the scripts of our document run, once it has spoken. */
  #document = Promise.withResolvers<string>();
  #hasSpoken = false;

  constructor(session: Pick<Session, 'on'>, needs: ChannelNeeds) {
    this.#needs = needs;
    session.on('Runtime.executionContextCreated', ({ context }) => this.#places.set(context.id, context.uniqueId));
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.#places.delete(executionContextId),
    );
    session.on('Runtime.executionContextsCleared', () => this.#places.clear());
    session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      if (!payload.startsWith(`["${this.#secret}",`)) return;
      const place = this.#places.get(executionContextId);
      if (place) this.#document.resolve(place);
      this.#hasSpoken = true;
      this.#hear(JSON.parse(payload).slice(1));
    });
  }

  /** Connects every page of ours that loads once this has ended. */
  async open({ bridge = '', args = [] }: Look): Promise<void> {
    const facts = { binding: BINDING, entry: this.#entry, secret: this.#secret, origin: OWN_ORIGIN, args };
    await Promise.all([
      this.#needs.send('Runtime.enable'),
      this.#needs.send('Runtime.addBinding', { name: BINDING }),
      this.#needs.send('Page.addScriptToEvaluateOnNewDocument', { source: linkSource(facts, bridge) }),
    ]);
  }

  /** The window shows another document, or none. What is said from now on waits for the next one of ours. */
  left(): void {
    if (this.#hasSpoken) this.#document = Promise.withResolvers();
    this.#hasSpoken = false;
  }

  /** The page's process is gone, and with it whoever was to hear the last messages. */
  crashed(): void {
    this.left();
    this.#outbox.startOver();
  }

  /** Nobody will ever speak here again. */
  closed(error: Error): void {
    this.#document.promise.catch(() => {}); // perhaps nobody waits
    this.#document.reject(error);
  }

  tell(message: ToPage): void {
    this.#outbox.add(JSON.stringify(message));
  }

  /** Runs a script in our document, as if the user had asked for it; gives its value, awaited. */
  async run<T>(script: string): Promise<T> {
    return (await this.#evaluate(script, { awaitPromise: true, returnByValue: true, userGesture: true })).value as T;
  }

  /** Calls the page's end of the channel. */
  call<M extends keyof LinkEntry>(
    method: M,
    ...args: Parameters<LinkEntry[M]>
  ): Promise<Awaited<ReturnType<LinkEntry[M]>>> {
    return this.run(`${this.#entry}.${method}(${args.map((one) => JSON.stringify(one)).join()})`);
  }

  #hear(message: FromPage): void {
    switch (message[0]) {
      case 'invoke': {
        const [, id, channel, args] = message;
        void this.#reply(id, () => this.#needs.answer(channel, args));
        break;
      }
      case 'send':
        this.#needs.answer(message[1], message[2]).catch(this.#needs.log);
        break;
      case 'path':
        void this.#reply(message[1], () => this.#pathOf(message[1]));
        break;
      default:
        this.#needs.hear(message);
    }
  }

  async #reply(id: number, answer: () => Promise<unknown>): Promise<void> {
    try {
      this.tell({ id, value: await answer() });
    } catch (error) {
      const { message = String(error), code, detail } = (error ?? {}) as Partial<Error & Record<string, unknown>>;
      this.tell({ id, error: { message, code, detail: plain(detail) } });
    }
  }

  /** Path of a file object that the page's end keeps under this number. */
  async #pathOf(id: number): Promise<string> {
    const { objectId } = await this.#evaluate(`${this.#entry}.file(${id})`);
    if (!objectId) return '';
    try {
      return (await this.#needs.send('DOM.getFileInfo', { objectId })).path;
    } finally {
      // Held any longer, a pasted picture would stay in memory.
      await this.#needs.send('Runtime.releaseObject', { objectId });
    }
  }

  async #evaluate(expression: string, how: Partial<EvaluateRequest> = {}) {
    const uniqueContextId = await this.#document.promise;
    const { result, exceptionDetails } = await this.#needs.send('Runtime.evaluate', {
      expression,
      uniqueContextId,
      ...how,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result;
  }
}

/** A copy that can cross to the page, or nothing. */
function plain(value: unknown): unknown {
  try {
    return JSON.parse(JSON.stringify(value));
  } catch {
    return undefined;
  }
}
