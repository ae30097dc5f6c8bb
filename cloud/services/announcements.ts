// What the vendor publishes for all users of the application: files that whoever runs the cloud may lay into its folder.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Refusal, type Route, type Service } from '../http.ts';

/** By path. */
const published = {
  '/announcement.json': 'announcement.json',
  '/api/model-catalog': 'model-catalog.json',
  '/cdn/skill-statistics.json': 'skill-statistics.json',
};

export const announcementService = (folder: string): Service => ({
  routes: Object.entries(published).map(
    ([path, file]): Route => [
      'GET',
      path,
      async () => {
        const content = await readFile(join(folder, file), 'utf8').catch(() => undefined);
        if (content === undefined) throw new Refusal(404, 'NOTHING_TO_TELL', `There is no ${file}`);
        return JSON.parse(content);
      },
    ],
  ),
});
