// What comes as files: signed versions of the application's code with their archives, the agent's runtimes for packaged
// applications (`tools/packRuntime.ts`), and models for the users' own computers. Whoever runs the cloud lays them into
// folders among its files. A download that was interrupted goes on where it ended.

import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { parseByteRange } from '../../../src/base/localMedia.ts';
import { Refusal, type Route, type Service, streamed } from '../../http.ts';

export const fileFeeds = (folder: string): Service => ({
  routes: [
    filesOf('/v2/hot', join(folder, 'updates')),
    filesOf('/cdn/runtimes', join(folder, 'runtimes')),
    filesOf('/cdn/local-model', join(folder, 'local-model'), new Map([['releases.json', { releases: [] }]])),
  ],
});

/** `otherwise`: what is answered for a file that isn't there, by its name. */
const filesOf = (address: string, folder: string, otherwise: ReadonlyMap<string, unknown> = new Map()): Route => [
  'GET',
  `${address}/:file`,
  async ({ headers, params: { file = '' } }) => {
    const answer = (await storedFile(join(folder, basename(file)), headers.range)) ?? otherwise.get(file);
    if (answer) return answer;
    throw new Refusal(404, 'NO_SUCH_FILE', `There is no ${file}`);
  },
];

/** Nothing when there is none; else the part of it that the Range header asks for. */
async function storedFile(path: string, range = ''): Promise<Response | undefined> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) return undefined;
  const { size } = found;
  const part = parseByteRange(range, size);
  if (part === 'unsatisfiable') {
    return new Response(null, { status: 416, headers: { 'content-range': `bytes */${size}` } });
  }
  return streamed(createReadStream(path, part), {
    status: part ? 206 : 200,
    headers: {
      'content-type': 'application/octet-stream',
      'content-length': String(part ? part.end - part.start + 1 : size),
      'accept-ranges': 'bytes',
      ...(part && { 'content-range': `bytes ${part.start}-${part.end}/${size}` }),
    },
  });
}
