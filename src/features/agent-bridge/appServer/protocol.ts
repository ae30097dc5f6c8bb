// One client's talk with the application's tools, by the protocol's own library. Import it only once somebody calls: the
// library takes a while to load.

import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import {
  fromJsonSchema,
  isInitializeRequest,
  McpServer,
  WebStandardStreamableHTTPServerTransport,
} from '@modelcontextprotocol/server';
import { hangUpOf } from '../../../base/loopbackServer.ts';
import type { Loose } from '../../../base/loose.ts';
import type { AppTool } from './appTool.ts';

/**
 * The body is given already parsed when the caller has read the request's stream, since that can't
 * be read twice. Without it, as for GET and DELETE, just method and headers count.
 */
export interface Talk {
  answer(request: IncomingMessage, response: ServerResponse, body?: unknown): Promise<void>;
  close(): Promise<void>;
}

export interface TalkNeeds {
  readonly tools: readonly AppTool[];
  readonly use: (tool: AppTool, input: Loose) => Promise<{ readonly ok: boolean }>;
  readonly onOpen: (id: string, talk: Talk) => void;
  readonly onEnd: (id: string) => void;
}

/**
 * Reached through here so that the caller needs no import of the library itself.
 */
export const opensTalk = (body: unknown): boolean => isInitializeRequest(body);

/**
 * The order counts: tools are registered before the server is connected, and the transport's
 * onclose is wrapped after that.
 */
export async function openTalk({ onEnd, onOpen, tools, use }: TalkNeeds): Promise<Talk> {
  const server = new McpServer({ name: 'app-bridge', version: '1.0.0' });
  for (const tool of tools) {
    const { description, name, properties, quiet, required = [] } = tool;
    const inputSchema = fromJsonSchema<Loose>({ type: 'object', properties, required: [...required] });
    const annotations = quiet && { readOnlyHint: true };
    server.registerTool(name, { description, inputSchema, ...(annotations && { annotations }) }, async (input) => {
      // A failed tool is no protocol error: its JSON goes out as usual and only isError is set, so
      // the client can read the reason.
      const answer = await use(tool, input);
      return { content: [{ type: 'text', text: JSON.stringify(answer) }], isError: !answer.ok };
    });
  }
  const transport = new WebStandardStreamableHTTPServerTransport({
    sessionIdGenerator: randomUUID,
    // talk is declared further down, which is fine because this runs only when an initialize
    // request is answered, after openTalk has returned.
    onsessioninitialized: (id) => onOpen(id, talk),
  });
  const talk: Talk = {
    async answer(request, response, parsedBody) {
      const { headers, method = 'GET' } = request;
      const given = Object.entries(headers).map(([name, value]): [string, string] => [name, String(value)]);
      // The transport works with web requests, so Node's request is rebuilt from method and
      // headers. The body isn't in it but goes along as parsedBody, and the signal ties the
      // request to the response's connection.
      const asked = new Request('http://127.0.0.1/mcp', { method, headers: given, signal: hangUpOf(response) });
      const reply = await transport.handleRequest(asked, { parsedBody });
      response.writeHead(reply.status, Object.fromEntries(reply.headers));
      if (!reply.body) response.end();
      // Whoever has hung up gets the rest no more.
      else await pipeline(reply.body, response).catch(() => {});
    },
    close: () => server.close(),
  };
  await server.connect(transport);
  // Connecting is where the server sets its own onclose. It is kept and called first; replacing it
  // without that would leave the server unaware of the end.
  const ended = transport.onclose;
  transport.onclose = () => {
    ended?.();
    // A talk that never got a session id was never kept, so there is nothing to remove.
    if (transport.sessionId) onEnd(transport.sessionId);
  };
  return talk;
}
