// The door through which the tools of agents reach the application while they run. Each feature adds the roads that it
// answers. Agents learn address and token from their environment; only previews of pages need no token.

import type { IncomingMessage, ServerResponse } from 'node:http';
import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import {
  carriesToken,
  hangUpOf,
  type LoopbackServer,
  readSent,
  sendJson,
  startLoopbackServer,
} from '../../base/loopbackServer.ts';
import { isRecord, jsonIn, type Loose } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { type ArtifactPreview, ArtifactPreviews, isPreviewPath } from './previews.ts';

/**
 * What a handler gives back. The bridge sends it as JSON with this status.
 */
export interface BridgeReply {
  readonly status: number;
  readonly body: Loose & { readonly ok: boolean };
}

/** The signal fires when the caller has gone away. */
export type BridgeRouteHandler = (call: {
  readonly body: Loose;
  readonly request: IncomingMessage;
  readonly signal: AbortSignal;
}) => BridgeReply | Promise<BridgeReply>;

const LOG_SOURCE = 'workflow-bridge';
/** Pictures travel in it. */
const MOST_BYTES = 32 * 1024 * 1024;

export class WorkflowBridgeServer {
  readonly #log: Log;
  readonly #previews: ArtifactPreviews;
  /**
   * Looked up by the exact path without its query; there are no patterns.
   */
  readonly #routes = new Map<string, BridgeRouteHandler>();
  /**
   * Kept from the first call of `start` on, so that callers who come while the server is starting
   * share one server. `#running` is set only once it listens.
   */
  #starting: Promise<LoopbackServer> | undefined;
  #running: LoopbackServer | undefined;

  constructor(log: Log, now?: () => number) {
    this.#log = log;
    this.#previews = new ArtifactPreviews(now);
  }

  /** Answers what is posted to this path. */
  route(path: string, handler: BridgeRouteHandler): void {
    // A second handler for the same path takes the place of the first.
    this.#routes.set(path, handler);
  }

  /** Nothing while it doesn't listen. */
  get address(): { readonly url: string; readonly token: string } | undefined {
    return this.#running && { url: this.getBaseUrl(), token: this.#running.token };
  }

  getBaseUrl(): string {
    // Port 0 stands for a server that isn't running, so the result is usable only between `start`
    // and `stop`.
    return `http://127.0.0.1:${this.#running?.port ?? 0}`;
  }

  /**
   * May be called repeatedly: later calls get the port and token of the same server.
   */
  async start(): Promise<Pick<LoopbackServer, 'port' | 'token'>> {
    this.#starting ??= startLoopbackServer({
      answer: (request, response) => this.#answer(request, response),
      // A preview's path carries a token of its own, so it is let through by its form alone.
      // Whether that token is known is decided later, in `serveArtifactPreview`. Roads of features
      // must not have that form, or they would be reached without the bridge's token.
      isAuthorized: (request, token) => isPreviewPath(pathOf(request)) || carriesToken(request.headers, token),
    });
    try {
      const isNew = !this.#running;
      this.#running = await this.#starting;
      const { port, token } = this.#running;
      if (isNew) this.#log.info(LOG_SOURCE, 'inbound 工作流桥已启动', { port });
      return { port, token };
    } catch (error) {
      // Without this, `??=` would keep the rejected promise and each later `start` would fail with
      // the old error.
      this.#starting = undefined;
      throw error;
    }
  }

  async stop(): Promise<void> {
    // The fields are emptied before the wait, so that `address` gives nothing at once and a new
    // `start` doesn't get the server that is going down. Previews go too, since their addresses
    // contain its port.
    const server = this.#running;
    this.#starting = undefined;
    this.#running = undefined;
    this.#previews.forgetAll();
    await server?.stop();
  }

  /** Gives the address under which a page can be seen, with all that lies beside it. */
  registerArtifactPreview(entryPath: string): ArtifactPreview {
    // The address of a preview contains the port, which is known only while the server listens.
    if (!this.#running) throw new CodedError('PREVIEW_NOT_STARTED', t('工作流预览服务尚未启动'));
    const preview = this.#previews.register(entryPath, this.getBaseUrl());
    this.#log.info(LOG_SOURCE, '工作流 HTML 产物已登记预览', { entryPath: preview.entryPath });
    return preview;
  }

  /**
   * Previews come first and report whether they have answered. After that only `POST` can find a
   * handler, so a `GET` to an existing road is a 404 as well.
   */
  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = pathOf(request);
    if (this.#previews.serveArtifactPreview(request, response, path)) return;
    const handler = request.method === 'POST' ? this.#routes.get(path) : undefined;
    if (handler) await this.#dispatchRoute(request, response, handler);
    else sendJson(response, 404, { ok: false, error: 'not_found' });
  }

  async #dispatchRoute(request: IncomingMessage, response: ServerResponse, handler: BridgeRouteHandler): Promise<void> {
    const sent = await readSent(request, MOST_BYTES);
    // Undefined means that more than `MOST_BYTES` was sent. The connection isn't kept for further
    // requests, as the rest of the body may still be on its way.
    if (sent === undefined) {
      response.setHeader('connection', 'close');
      return sendJson(response, 413, { ok: false, error: 'payload_too_large' });
    }
    // A tool without arguments may send nothing, which counts as `{}`. Text that isn't JSON gives
    // undefined; an array does parse and is caught by the check for a record.
    const body = sent.trim() === '' ? {} : jsonIn(sent);
    if (body === undefined) return sendJson(response, 400, { ok: false, error: 'invalid_json' });
    if (!isRecord(body)) return sendJson(response, 400, { ok: false, error: 'body_must_be_object' });
    let reply: BridgeReply;
    try {
      // Awaited inside the `try`, so a handler that throws and one whose promise rejects end the
      // same way. The message goes to the log, and the caller learns only `internal_error`.
      reply = await handler({ body, request, signal: hangUpOf(response) });
    } catch (error) {
      this.#log.warn(LOG_SOURCE, '桥接口处理失败', { path: pathOf(request), error: messageOf(error) });
      reply = { status: 500, body: { ok: false, error: 'internal_error' } };
    }
    // The caller may have hung up while the handler worked, and then there is nobody left to write
    // to.
    if (!response.writableEnded && !response.destroyed) sendJson(response, reply.status, reply.body);
  }
}

/** As it was sent: `URL` would take ".." out of it. */
const pathOf = ({ url = '' }: IncomingMessage): string => url.split('?', 1)[0] ?? '';
