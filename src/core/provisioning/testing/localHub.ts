// A model hub on this computer, for tests and for trying things out. It answers as the global and the domestic one do, and
// can break a download off or send something else than it promised.

import { createHash } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { sha256Hex } from '../../../base/digest.ts';
import { oneRequestEach } from '../../../base/loopbackServer.ts';

export interface LocalHubOptions {
  readonly files: Readonly<Record<string, Buffer>>;
  /** Each download ends after so many bytes, until `mend` is called. */
  readonly breaksAfter?: number;
  /** These come with another content of the same length. */
  readonly damaged?: readonly string[];
}

export const HUB_REVISION = 'a'.repeat(40);
/** What a hub keeps beside the file, since it is too large for git. */
const LARGE_BYTES = 1000;

export async function startLocalHub({ files, breaksAfter = Number.POSITIVE_INFINITY, damaged = [] }: LocalHubOptions) {
  const requests: string[] = [];
  let limit = breaksAfter;

  const send = (name: string, { headers }: IncomingMessage, response: ServerResponse) => {
    const content = files[name];
    if (!content) return response.writeHead(404).end();
    const sent = damaged.includes(name) ? Buffer.alloc(content.length, '?') : content;
    const from = Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0);
    const range = from > 0 && { 'content-range': `bytes ${from}-${sent.length - 1}/${sent.length}` };
    response.writeHead(range ? 206 : 200, { ...range, 'content-length': sent.length - from });
    const rest = sent.subarray(from);
    if (rest.length <= limit) return response.end(rest);
    return response.write(rest.subarray(0, limit), () => response.socket?.end());
  };
  const answer = (response: ServerResponse, value: unknown) => response.end(JSON.stringify(value));

  const server = createServer(oneRequestEach, (request, response) => {
    const url = new URL(request.url ?? '', 'http://hub');
    requests.push(`${url.pathname}${request.headers.range ? ` ${request.headers.range}` : ''}`);
    const [, inStore] = /^\/store\/(.+)$/.exec(url.pathname) ?? [];
    const [, inRepository] = /\/resolve\/[0-9a-f]{40}\/(.+)$/.exec(url.pathname) ?? [];
    const asked = inStore ?? url.searchParams.get('FilePath');
    if (asked) send(asked, request, response);
    // Hubs keep their files elsewhere.
    else if (inRepository) response.writeHead(302, { location: `/store/${inRepository}` }).end();
    else if (url.pathname.endsWith('/revision/main')) answer(response, globalListing(files));
    else if (url.pathname.endsWith('/repo/files')) answer(response, domesticListing(files));
    else response.writeHead(404).end();
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));

  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    address,
    /** What was asked, in this order. */
    requests,
    /** Leads here whatever is asked of any hub. */
    fetch: ((input, init) => fetch(String(input).replace(/^https?:\/\/[^/]+/, address), init)) as typeof fetch,
    mend: () => {
      limit = Number.POSITIVE_INFINITY;
    },
    [Symbol.dispose]: () => void server.close().closeAllConnections(),
  };
}

const globalListing = (files: LocalHubOptions['files']) => ({
  sha: HUB_REVISION,
  siblings: Object.entries(files).map(([rfilename, content]) => ({
    rfilename,
    size: content.length,
    blobId: createHash('sha1').update(`blob ${content.length}\0`).update(content).digest('hex'),
    ...(content.length > LARGE_BYTES && { lfs: { sha256: sha256Hex(content), size: content.length } }),
  })),
});

const domesticListing = (files: LocalHubOptions['files']) => ({
  Code: 200,
  Data: {
    Files: Object.entries(files).map(([path, content]) => ({
      Path: path,
      Revision: HUB_REVISION,
      Sha256: sha256Hex(content),
      Size: content.length,
    })),
  },
});
