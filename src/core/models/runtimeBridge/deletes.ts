// Conversations that the runtime service should forget. A deletion waits while the service is down and is sent as soon as
// it is ready, as long as the application runs.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import type { RuntimeConnection } from './connection.ts';

const MAX_PENDING = 5000;
const TIMEOUT_MS = 10_000;

export class PendingDeletes {
  readonly #connection: RuntimeConnection;
  readonly #log: Log;
  readonly #ids = new Set<string>();

  constructor(connection: RuntimeConnection, log: Log) {
    this.#connection = connection;
    this.#log = log;
  }

  /** Never fails. */
  async add(sessionId: string): Promise<void> {
    if (sessionId) this.#ids.add(sessionId);
    for (const oldest of this.#ids) {
      if (this.#ids.size <= MAX_PENDING) break;
      this.#ids.delete(oldest);
    }
    await this.flush();
  }

  /** Asking the service twice does no harm. */
  async flush(): Promise<void> {
    for (const id of [...this.#ids]) {
      const client = this.#connection.clientIfReady();
      if (!client) return;
      try {
        await client.delete(`/v1/chat/conversation/${encodeURIComponent(id)}`, TIMEOUT_MS);
        this.#ids.delete(id);
      } catch (error) {
        // The service doesn't have it.
        if (record(error).status === 404) this.#ids.delete(id);
        else
          this.#log.warn('yelvo-api', `[yelvo-api] deleteConversation 失败,留队列重试 sid=${id}: ${messageOf(error)}`);
      }
    }
  }
}
