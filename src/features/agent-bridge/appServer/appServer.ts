// The application's own tools, for its agents and for whoever has the token: a server of the Model Context Protocol on this
// computer. What the tools work with is handed in as it comes to stand; until then they say what isn't ready.

import type { IncomingMessage, ServerResponse } from 'node:http';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import {
  carriesToken,
  type LoopbackServer,
  readSent,
  sendJson,
  startLoopbackServer,
} from '../../../base/loopbackServer.ts';
import { text } from '../../../base/loose.ts';
import type { McpBridgeActivity } from '../../../bridge/requests/connectors.ts';
import { answerOf } from './appTool.ts';
import { type ClusterNeighbours, clusterTools } from './clusterTools.ts';
import { type FindingNeighbours, findingTools } from './findingTools.ts';
import { type MainModelNeighbours, mainModelTools } from './mainModelTools.ts';
import type { Talk } from './protocol.ts';
import { type ResourceNeighbours, resourceTools } from './resourceTools.ts';
import { type WorkflowNeighbours, workflowTools } from './workflowTools.ts';
import { type WorkplaceNeighbours, workplaceTools } from './workplaceTools.ts';

/**
 * Whatever the tools may need, in one object. Each part can be missing, since the server begins
 * with an empty one.
 */
export interface AppNeighbours
  extends ClusterNeighbours,
    FindingNeighbours,
    MainModelNeighbours,
    ResourceNeighbours,
    WorkflowNeighbours,
    WorkplaceNeighbours {}

export interface AppServerNeeds {
  readonly log: Log;
  /** For people: what somebody did through a tool. */
  readonly onActivity: (activity: McpBridgeActivity) => void;
  /**
   * How many sessions may be open at once; MOST_TALKS when it isn't given.
   */
  readonly mostTalks?: number;
}

const LOG_SOURCE = 'mcp-bridge';
/**
 * Limit for the body of one POST, in bytes.
 */
const MOST_BYTES = 1024 * 1024;
/** Agents that were ended say no farewell. */
const MOST_TALKS = 100;
/**
 * The answer to a POST that neither belongs to a known session nor opens one. Its id is null
 * because the request's own id isn't read.
 */
const noSession = {
  jsonrpc: '2.0',
  error: { code: -32000, message: 'No valid session; send initialize first' },
  id: null,
};

export class AppBridgeMcpServer {
  readonly #needs: AppServerNeeds;
  /**
   * The tools hold on to this very object and look into it at each call. It has to be filled,
   * never replaced, or they would not see what comes later.
   */
  readonly #neighbours: { -readonly [Name in keyof AppNeighbours]: AppNeighbours[Name] } = {};
  /**
   * Fields are set up in the order they are written, so this has to stay below #neighbours. The
   * list is built once and serves all sessions.
   */
  readonly #tools = [mainModelTools, workflowTools, clusterTools, workplaceTools, resourceTools, findingTools].flatMap(
    (toolsOf) => toolsOf(this.#neighbours),
  );
  /** By session, those last that were used last. */
  readonly #talks = new Map<string, Talk>();
  /**
   * The start under way or done, so that several calls of start share one server.
   */
  #starting: Promise<LoopbackServer> | undefined;
  #running: LoopbackServer | undefined;

  constructor(needs: AppServerNeeds) {
    this.#needs = needs;
  }

  /** From now on the tools work with these, too. */
  workWith(neighbours: AppNeighbours): void {
    // A later call adds to earlier ones: keys it doesn't name keep their value, those it names are
    // replaced.
    Object.assign(this.#neighbours, neighbours);
  }

  /**
   * 0 as long as no server is running.
   */
  get port(): number {
    return this.#running?.port ?? 0;
  }

  async start(): Promise<Pick<LoopbackServer, 'port' | 'token'>> {
    const { log } = this.#needs;
    this.#starting ??= startLoopbackServer({
      answer: (request, response) => this.#answer(request, response),
      // Every path but /mcp is open without a token; those give only the health answer or a 404.
      isAuthorized: (request, token) => pathOf(request) !== '/mcp' || carriesToken(request.headers, token),
      onError: (error) => log.warn(LOG_SOURCE, 'A call of the own tools failed', { error: messageOf(error) }),
    });
    try {
      this.#running = await this.#starting;
    } catch (error) {
      // A failed start is forgotten, otherwise each later call would get the same rejected promise
      // again.
      this.#starting = undefined;
      throw error;
    }
    const { port, token } = this.#running;
    return { port, token };
  }

  async stop(): Promise<void> {
    // Both fields are cleared before the first wait, so a start that comes in meanwhile makes a
    // new server instead of getting the one that is going down.
    const server = this.#running;
    this.#starting = undefined;
    this.#running = undefined;
    // The sessions are copied to an array first, because each one that closes removes itself from
    // the map. They end before the server does.
    await Promise.all([...this.#talks.values()].map((talk) => talk.close()));
    await server?.stop();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const path = pathOf(request);
    if (path === '/health') return sendJson(response, 200, { ok: true });
    if (path !== '/mcp') return response.writeHead(404).end();
    // Looking a session up also counts as using it, whatever the method, so this alone keeps it
    // from being the longest idle.
    const talk = this.#talkOf(text(request.headers['mcp-session-id']));
    switch (request.method) {
      case 'POST':
        return await this.#post(request, response, talk);
      case 'GET':
      case 'DELETE':
        return talk ? await talk.answer(request, response) : response.writeHead(400).end('No session');
      default:
        return response.writeHead(405).end();
    }
  }

  async #post(request: IncomingMessage, response: ServerResponse, known: Talk | undefined): Promise<void> {
    const sent = await readSent(request, MOST_BYTES);
    if (sent === undefined) return sendJson(response, 500, { error: 'The request is too large' });
    // A blank body counts as none, which can't open a session and ends in 400. A body that isn't
    // JSON throws here, and the call fails as a whole.
    const body: unknown = sent.trim() === '' ? undefined : JSON.parse(sent);
    if (known) return await known.answer(request, response, body);
    // Loaded only when a POST comes without a known session; later imports get the module that is
    // already there.
    const { openTalk, opensTalk } = await import('./protocol.ts');
    if (!opensTalk(body)) return sendJson(response, 400, noSession);
    // The session has no id yet. It gets one while the request below is answered, and only then
    // does onOpen put it into the map.
    const talk = await openTalk({
      tools: this.#tools,
      use: (tool, input) => answerOf(tool, input, this.#needs.onActivity),
      onOpen: (id, opened) => this.#keep(id, opened),
      onEnd: (id) => this.#talks.delete(id),
    });
    await talk.answer(request, response, body);
  }

  #talkOf(id: string): Talk | undefined {
    const talk = this.#talks.get(id);
    if (talk) this.#keep(id, talk);
    return talk;
  }

  /**
   * A map keeps the order of insertion, so deleting and setting again moves a session to the end
   * and leaves the longest idle in front. With a limit of 2 and sessions A, B: using A gives B, A;
   * opening C gives B, A, C, and B is closed. It leaves the map through onEnd, not here.
   */
  #keep(id: string, talk: Talk): void {
    this.#talks.delete(id);
    this.#talks.set(id, talk);
    const [longestIdle] = this.#talks.values();
    if (this.#talks.size > (this.#needs.mostTalks ?? MOST_TALKS)) void longestIdle?.close();
  }
}

/**
 * Cuts off the query: "/mcp?a=1" gives "/mcp".
 */
const pathOf = ({ url = '' }: IncomingMessage): string => url.split('?', 1)[0] ?? '';
