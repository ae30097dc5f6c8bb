// Models for the users' own computers: whoever runs the cloud lays their list and their files into the folder `local-model`
// among its files.

import { openAsBlob } from 'node:fs';
import { basename, join } from 'node:path';
import { text } from '../../../src/base/loose.ts';
import { Refusal, type Service } from '../../http.ts';

const LIST = 'releases.json';

export const localModelFeed = (folder: string): Service => ({
  routes: [
    [
      'GET',
      '/cdn/local-model/:file',
      async ({ headers, params: { file = '' } }) => {
        const content = await openAsBlob(join(folder, 'local-model', basename(file))).catch(() => undefined);
        if (content) return fromWhereItEnded(content, text(headers.range));
        if (file === LIST) return { releases: [] };
        throw new Refusal(404, 'NO_SUCH_MODEL', `There is no ${file}`);
      },
    ],
  ],
});

function fromWhereItEnded(content: Blob, range: string): Response {
  const { size } = content;
  const start = Number(/^bytes=(\d+)-$/.exec(range)?.[1] ?? 0);
  if (start === 0 || start >= size) {
    return new Response(content.stream(), { headers: { 'content-length': String(size) } });
  }
  const headers = { 'content-length': String(size - start), 'content-range': `bytes ${start}-${size - 1}/${size}` };
  return new Response(content.slice(start).stream(), { status: 206, headers });
}
