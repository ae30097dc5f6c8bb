// `npm run pending` lists every command that answers "not built yet", so that it can be replaced once its neighbour exists,
// and the modules that wait for one: nobody imports them so far but their tests.

import { dirname } from 'node:path';
import { importsOf, readSources } from './floors.ts';

/** The first files of programs and of windows' scripts. */
const startingPoints = /^src\/app\/boot\/|^src\/bridge\/page\//;
const forDevelopers = /\.test\.ts$|\/testing\/|\/bench\.ts$/;

const sources = readSources(dirname(import.meta.dirname)).filter(({ path }) => path.startsWith('src/'));

for (const { path, text } of sources) {
  if (path === 'src/base/notBuilt.ts') continue;
  text.split('\n').forEach((line, index) => {
    if (/\bnotBuilt\(/.test(line)) console.log(`${path}:${index + 1}  ${line.trim()}`);
  });
}

const product = sources.filter(({ path }) => !forDevelopers.test(path));
const imported = new Set(product.flatMap(importsOf).map(({ to }) => to));
console.log('\nNobody imports yet:');
for (const { path } of product) {
  if (!imported.has(path) && !startingPoints.test(path)) console.log(path);
}
