// `npm run pending` lists every command that answers "not built yet", so that it can be replaced once its neighbour exists.

import { dirname } from 'node:path';
import { readSources } from './floors.ts';

for (const { path, text } of readSources(dirname(import.meta.dirname))) {
  if (path === 'src/base/notBuilt.ts') continue;
  text.split('\n').forEach((line, index) => {
    if (/\bnotBuilt\(/.test(line)) console.log(`${path}:${index + 1}  ${line.trim()}`);
  });
}
