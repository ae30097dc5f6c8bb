// New versions of the application's code: a signed manifest and its archives, which whoever runs the cloud lays into the folder
// `updates` among its files.

import { basename, join } from 'node:path';
import { Refusal, type Service } from '../../http.ts';
import { storedFile } from './storedFile.ts';

export const updateFeed = (folder: string): Service => ({
  routes: [
    [
      'GET',
      '/v2/hot/:file',
      async ({ headers, params: { file = '' } }) => {
        const stored = await storedFile(join(folder, 'updates', basename(file)), headers.range);
        if (!stored) throw new Refusal(404, 'NO_UPDATE', `There is no ${file}`);
        return stored;
      },
    ],
  ],
});
