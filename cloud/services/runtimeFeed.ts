// The agent's runtimes for packaged applications: whoever runs the cloud lays them into the folder `runtimes` among its files
// (`tools/packRuntime.ts`). A download that was interrupted goes on where it ended.

import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Refusal, type Service, streamed } from '../http.ts';

export const runtimeFeed = (folder: string): Service => ({
  routes: [
    [
      'GET',
      '/cdn/runtimes/:file',
      async ({ headers, params: { file = '' } }) => {
        const path = join(folder, 'runtimes', basename(file));
        const found = await stat(path).catch(() => undefined);
        if (!found?.isFile()) throw new Refusal(404, 'NO_SUCH_RUNTIME', `There is no ${file}`);
        const { size } = found;
        const from = Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0);
        if (from >= size && from > 0) {
          return new Response(null, { status: 416, headers: { 'content-range': `bytes */${size}` } });
        }
        return streamed(createReadStream(path, { start: from }), {
          status: from > 0 ? 206 : 200,
          headers: {
            'content-type': 'application/octet-stream',
            'content-length': String(size - from),
            'accept-ranges': 'bytes',
            ...(from > 0 && { 'content-range': `bytes ${from}-${size - 1}/${size}` }),
          },
        });
      },
    ],
  ],
});
