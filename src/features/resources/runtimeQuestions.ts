// Asks the runtime's service what it has. Questions that are asked at the same time are one question.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { type Loose, record } from '../../base/loose.ts';
import type { RuntimeClient } from '../../core/models/runtimeBridge/connection.ts';

export interface RuntimeQuestionsNeeds {
  /** Nothing while the service isn't ready. */
  readonly client: () => RuntimeClient | undefined;
  readonly log: Log;
}

export class RuntimeQuestions {
  readonly #needs: RuntimeQuestionsNeeds;
  readonly #asked = new Map<string, Promise<Loose>>();

  constructor(needs: RuntimeQuestionsNeeds) {
    this.#needs = needs;
  }

  isReady(): boolean {
    return this.#needs.client() !== undefined;
  }

  /** Empty when the service can't answer. */
  get(path: string): Promise<Loose> {
    return this.#ask(`get:${path}`, path, (client) => client.get(path));
  }

  /** For answers whose keys are names. */
  getRaw(path: string): Promise<Loose> {
    return this.#ask(`raw:${path}`, path, (client) => client.getRaw(path));
  }

  #ask(key: string, path: string, ask: (client: RuntimeClient) => Promise<unknown>): Promise<Loose> {
    const client = this.#needs.client();
    if (!client) return Promise.resolve({});
    const asked =
      this.#asked.get(key) ??
      ask(client)
        .then(record, (error) => {
          // A runtime that doesn't know the question has nothing of the kind.
          if (error?.status !== 404) this.#needs.log.warn('resource', `${path} 失败`, { error: messageOf(error) });
          return {};
        })
        .finally(() => this.#asked.delete(key));
    this.#asked.set(key, asked);
    return asked;
  }
}
