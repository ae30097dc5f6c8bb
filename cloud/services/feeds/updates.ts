// New versions of the application's code: a signed manifest and its archives, which whoever runs the cloud lays into the folder
// `updates` among its files.

import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Refusal, type Service } from '../../http.ts';

export const updateFeed = (folder: string): Service => ({
  routes: [
    [
      'GET',
      '/v2/hot/:file',
      async ({ params: { file = '' } }) => {
        const content = await readFile(join(folder, 'updates', basename(file))).catch(() => undefined);
        if (!content) throw new Refusal(404, 'NO_UPDATE', `There is no ${file}`);
        return new Response(new Uint8Array(content), { headers: { 'content-type': 'application/octet-stream' } });
      },
    ],
  ],
});
