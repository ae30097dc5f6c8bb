// The tests' hand in a local cloud: what its model answers, how it fails, and what it was asked.

import { type Loose, list, record, text } from '../src/base/loose.ts';

interface Reply {
  /** For prompts of the application's own: the name that they begin with. */
  readonly task?: string;
  readonly text?: string;
  readonly calls?: readonly { readonly tool: string; readonly input: Loose }[];
}

export class CloudControl {
  readonly url: string;

  constructor(url: string) {
    this.url = url;
  }

  /** The model's next answers, each given once. */
  async prepare(...replies: readonly Reply[]): Promise<void> {
    await this.#post('replies', { replies });
  }

  /**
   * The next so many calls of the model go wrong. `asked`: only those in which this text stands; `path`: those of another
   * service.
   */
  async fail(
    name: string,
    options: { readonly times?: number; readonly asked?: string; readonly path?: string } = {},
  ): Promise<void> {
    await this.#post('scenario', { name, ...options });
  }

  /** Ends all failures. */
  async recover(): Promise<void> {
    await fetch(`${this.url}/_cloud/scenario`, { method: 'DELETE' });
  }

  /**
   * The conversations that reached the model, oldest first: who said what. Without the questions by which chats are
   * remembered: they come at any moment after a turn.
   */
  async modelCalls(): Promise<(readonly { readonly role: string; readonly content: unknown }[])[]> {
    const requests = list(await (await fetch(`${this.url}/_cloud/requests`)).json()).map(record);
    return requests.flatMap(({ body }) => {
      const { messages } = record(body);
      const isMemory = text(record(list(messages)[0]).content).startsWith('[task:memory-distiller]');
      return messages && !isMemory
        ? [list(messages).map((message) => record(message) as { role: string; content: unknown })]
        : [];
    });
  }

  async #post(path: string, body: object): Promise<void> {
    const headers = { 'content-type': 'application/json' };
    const url = `${this.url}/_cloud/${path}`;
    const { ok, status } = await fetch(url, { method: 'POST', headers, body: JSON.stringify(body) });
    if (!ok) throw new Error(`The cloud refuses ${path}: ${status}`);
  }
}
