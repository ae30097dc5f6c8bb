// What the vendor tells all users of the application: a file that whoever runs the cloud may lay into its folder.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Refusal, type Service } from '../http.ts';

const FILE = 'announcement.json';

export const announcementService = (folder: string): Service => ({
  routes: [
    [
      'GET',
      `/${FILE}`,
      async () => {
        const content = await readFile(join(folder, FILE), 'utf8').catch(() => undefined);
        if (content === undefined) throw new Refusal(404, 'NOTHING_TO_TELL', 'No announcement');
        return JSON.parse(content);
      },
    ],
  ],
});
