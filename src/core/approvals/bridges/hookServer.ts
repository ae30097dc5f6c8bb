// Through this door the hooks inside agent processes ask the desktop what may run. Each agent finds it by a file in its home,
// which only the user can read.

import { mkdirSync, rmSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { dirname, join } from 'node:path';
import { DESKTOP_DOOR } from '../../../../agent/contract.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import {
  hangUpOf,
  type LoopbackServer,
  readJson,
  sendJson,
  startLoopbackServer,
} from '../../../base/loopbackServer.ts';
import type { Loose } from '../../../base/loose.ts';
import type { HookAnswer } from './toolPolicy.ts';

/** Gets what an agent's hook asks, and hears when it has given up. */
export type RequestHandler = (request: Loose, signal: AbortSignal) => Promise<HookAnswer>;
/** Answers look-ups of earlier results. */
export type CacheHandler = (request: Loose) => unknown;

export class ApprovalBridge {
  readonly #decide: RequestHandler;
  readonly #lookUp: CacheHandler;
  readonly #files = new Set<string>();
  #server: Promise<LoopbackServer> | undefined;
  #running: LoopbackServer | undefined;

  constructor(decide: RequestHandler, lookUp: CacheHandler) {
    this.#decide = decide;
    this.#lookUp = lookUp;
  }

  get address(): Pick<LoopbackServer, 'port' | 'token'> | undefined {
    return this.#running && { port: this.#running.port, token: this.#running.token };
  }

  async start(): Promise<Pick<LoopbackServer, 'port' | 'token'>> {
    this.#server ??= startLoopbackServer({ answer: (request, response) => this.#answer(request, response) });
    try {
      this.#running = await this.#server;
    } catch (error) {
      this.#server = undefined;
      throw error;
    }
    return { port: this.#running.port, token: this.#running.token };
  }

  /** Tells the agents of this home where to ask. Does nothing before the start. */
  publish(agentHome: string): void {
    if (!this.address) return;
    const file = join(agentHome, ...DESKTOP_DOOR);
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    // After a power cut nobody answers there anyway.
    writeFileAtomicSync(file, JSON.stringify({ ...this.address, pid: process.pid }), { fsync: false });
    this.#files.add(file);
  }

  /** No agent finds an address that nobody answers. */
  async stop(): Promise<void> {
    for (const file of this.#files) rmSync(file, { force: true });
    this.#files.clear();
    const server = this.#running;
    this.#running = undefined;
    this.#server = undefined;
    await server?.stop();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const road = `${request.method} ${request.url}`;
    if (road === 'POST /decide') {
      const signal = hangUpOf(response);
      sendJson(response, 200, await this.#decide(await readJson(request), signal));
    } else if (road === 'POST /tool-cache') {
      sendJson(response, 200, (await this.#lookUp(await readJson(request))) ?? {});
    } else sendJson(response, 404, { error: 'not found' });
  }
}
