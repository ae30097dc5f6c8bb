// Models for the users' own computers: whoever runs the cloud lays their list and their files into the folder `local-model`
// among its files.

import { basename, join } from 'node:path';
import { Refusal, type Service } from '../../http.ts';
import { storedFile } from './storedFile.ts';

const LIST = 'releases.json';

export const localModelFeed = (folder: string): Service => ({
  routes: [
    [
      'GET',
      '/cdn/local-model/:file',
      async ({ headers, params: { file = '' } }) => {
        const stored = await storedFile(join(folder, 'local-model', basename(file)), headers.range);
        if (stored) return stored;
        if (file === LIST) return { releases: [] };
        throw new Refusal(404, 'NO_SUCH_MODEL', `There is no ${file}`);
      },
    ],
  ],
});
