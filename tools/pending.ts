// `npm run pending` lists what waits to be built or used: commands that answer "not built yet", modules that nobody imports
// but their tests, methods that nobody calls, requests without an answer, and the channels of which nothing is declared yet.

import { dirname } from 'node:path';
import { IPC_CHANNELS } from '../src/bridge/channels/index.ts';
import { importsOf, readSources } from './floors.ts';
import { idleRequests } from './requests.ts';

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

const mentions = new Map<string, number>();
for (const { text } of product) {
  for (const [name] of text.matchAll(/\w+/g)) mentions.set(name, (mentions.get(name) ?? 0) + 1);
}
console.log('\nNobody calls yet:');
for (const { path, text } of product) {
  const methods = [...text.matchAll(/^ {2}(?:static )?(?:async )?(\w+)\(.*(?:\{|\()$/gm)].flatMap(
    ([, name]) => name ?? [],
  );
  const idle = methods.filter((name) => mentions.get(name) === 1);
  if (idle.length > 0 && imported.has(path)) console.log(`${path}  ${idle.join(', ')}`);
}

const idle = idleRequests(sources);
if (idle.length > 0) console.log(`\nDeclared, but idle:\n${idle.join('\n')}`);

const declarations = sources.filter(({ path }) => path.startsWith('src/bridge/requests/')).map(({ text }) => text);
const isDeclared = (name: string) => declarations.some((text) => text.includes(`\n  ${name}: `));
const waiting = Object.entries(IPC_CHANNELS).filter(([name]) => !isDeclared(name));
const byDomain = Map.groupBy(waiting, ([, channel]) => channel.split(':')[0]);
console.log(`\nChannels that wait for their feature (${waiting.length}):`);
for (const [domain, entries] of byDomain) {
  console.log(`${domain}: ${entries.map(([, channel]) => channel.slice(channel.indexOf(':') + 1)).join(', ')}`);
}
