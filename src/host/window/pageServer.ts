// Serves the application's own pages and, from another origin, local media to the host's browser. Only requests that
// name one of the two origins are answered, media only with the random token that our windows are sent to.

import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import type { HostOptions } from '../index.ts';
import { MEDIA_SCHEME, OWN_ORIGIN } from '../origins.ts';

// An import of this module also loads everything behind `fetch`, which would hold up the first window.
const { createServer } = process.getBuiltinModule('node:http');

const ownHost = new URL(OWN_ORIGIN).host;
const mediaHost = `media.${ownHost}`;
/**
 * Every window begins on an empty page whose address begins so, and so the main process has hold of it before a real one
 * loads.
 */
export const START_ADDRESS = `${OWN_ORIGIN}/@start/`;
/** Six connections are all that a browser opens to one name, and a player that was paused keeps its own. */
const LONGEST_PIECE = 4 * 1024 * 1024;

const mediaHeaders = {
  'access-control-allow-origin': OWN_ORIGIN,
  // A picture or document opened in a frame runs no scripts, which could read other files from here.
  'content-security-policy': 'sandbox',
};

export interface PageServer {
  readonly port: number;
  /** What the browser is told about our names. */
  readonly hosts: readonly string[];
  /** The address behind which a media address can be read. */
  mediaAddress(address: string): string;
  close(): void;
}

export async function openPageServer(
  serve: HostOptions['serve'],
  log: (error: unknown) => void,
  wantedPort = 0,
): Promise<PageServer> {
  const token = randomUUID();
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { host, range } = request.headers;
    const path = request.url ?? '/';
    if (host === ownHost && `${OWN_ORIGIN}${path}`.startsWith(START_ADDRESS)) {
      response.writeHead(200, { 'content-type': 'text/html' }).end('<meta name="color-scheme" content="light dark">');
      return;
    }
    const isMedia = host === mediaHost && path.startsWith(`/${token}/`);
    if ((host !== ownHost && !isMedia) || (request.method !== 'GET' && request.method !== 'HEAD')) {
      response.writeHead(403).end();
      return;
    }
    const address = isMedia ? `${MEDIA_SCHEME}//${path.slice(token.length + 2)}` : `${OWN_ORIGIN}${path}`;
    const { status, headers, body } = await serve(address, isMedia ? inPieces(range) : range);
    response.writeHead(status, {
      'x-content-type-options': 'nosniff',
      ...Object.fromEntries(headers),
      ...(isMedia && mediaHeaders),
    });
    if (!body || request.method === 'HEAD') response.end();
    else await pipeline(Readable.fromWeb(body as ReadableStream), response);
  };
  const http = createServer((request, response) => {
    answer(request, response).catch((error) => {
      // Players break off requests all the time.
      if (error?.code === 'ERR_STREAM_PREMATURE_CLOSE') return;
      log(error);
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    });
  });
  await new Promise<void>((resolve, reject) => {
    http.once('error', reject).listen(wantedPort, '127.0.0.1', resolve);
  });
  const { port } = http.address() as AddressInfo;
  return {
    port,
    hosts: [ownHost, mediaHost].map((name) => `MAP ${name}:80 127.0.0.1:${port}`),
    mediaAddress: (address) => `http://${mediaHost}/${token}/${address.slice(`${MEDIA_SCHEME}//`.length)}`,
    close: () => {
      http.close();
      http.closeAllConnections();
    },
  };
}

/** An open range ends after a few megabytes: the player asks for the next ones when it needs them. */
function inPieces(range: string | undefined): string | undefined {
  const [, start] = /^bytes=(\d+)-$/.exec(range ?? '') ?? [];
  return start ? `bytes=${start}-${Number(start) + LONGEST_PIECE - 1}` : range;
}
