// The agent's runtimes for packaged applications: whoever runs the cloud lays them into the folder `runtimes` among its files
// (`tools/packRuntime.ts`).

import { basename, join } from 'node:path';
import { Refusal, type Service } from '../../http.ts';
import { storedFile } from './storedFile.ts';

export const runtimeFeed = (folder: string): Service => ({
  routes: [
    [
      'GET',
      '/cdn/runtimes/:file',
      async ({ headers, params: { file = '' } }) => {
        const stored = await storedFile(join(folder, 'runtimes', basename(file)), headers.range);
        if (stored) return stored;
        throw new Refusal(404, 'NO_SUCH_RUNTIME', `There is no ${file}`);
      },
    ],
  ],
});
