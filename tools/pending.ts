// `npm run pending` lists what waits to be built or used: commands that answer "not built yet", modules, functions
// and methods that only tests use, requests without an answer, and the channels of which nothing is declared yet.

import { execFileSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { IPC_CHANNELS } from '../src/bridge/channels/index.ts';
import { readSources } from './floors.ts';
import { idleRequests } from './requests.ts';

const forDevelopers = /\.test\.ts$|\/testing\/|\/bench\.ts$/;

const root = dirname(import.meta.dirname);
const sources = readSources(root).filter(({ path }) => path.startsWith('src/'));

for (const { path, text } of sources) {
  if (path === 'src/base/notBuilt.ts') continue;
  text.split('\n').forEach((line, index) => {
    if (/\bnotBuilt\(/.test(line)) console.log(`${path}:${index + 1}  ${line.trim()}`);
  });
}

interface Idle {
  readonly file: string;
  readonly files: readonly object[];
  readonly exports: readonly { readonly name: string }[];
}

/** What no program of the product reaches from its first file; `knip.json` names those. */
const knip = [join(root, 'node_modules', 'knip', 'bin', 'knip.js'), '--config', 'tools/knip.json', '--production'];
/**
 * Without the last of these, findings would make knip end with an error code, and execFileSync
 * would throw instead of giving the list.
 */
const wanted = ['--include', 'files,exports', '--reporter', 'json', '--no-progress', '--no-exit-code'];
const found = execFileSync(process.execPath, [...knip, ...wanted], { cwd: root, encoding: 'utf8', maxBuffer: 2 ** 26 });
const unreached: readonly Idle[] = JSON.parse(found).issues;
/**
 * An entry that has files is about a file that is unreached as a whole; the others only name
 * exports.
 */
const unused = new Set(unreached.filter(({ files }) => files.length > 0).map(({ file }) => file));
console.log(`\nNobody imports yet:\n${[...unused].sort().join('\n')}`);

const product = sources.filter(({ path }) => !forDevelopers.test(path));
/**
 * Counts every word of the product's text, comments and strings included. Tests are left out, so a
 * method that only they call is counted once, at its own declaration.
 */
const mentions = new Map<string, number>();
for (const { text } of product) {
  for (const [name] of text.matchAll(/\w+/g)) mentions.set(name, (mentions.get(name) ?? 0) + 1);
}
/**
 * Goes by layout alone: a line indented by exactly two spaces, a name directly before its bracket,
 * and an opening bracket at the end. From "  async load(id: string) {" it takes load; "  if
 * (ready) {" has a space before the bracket and is passed over.
 */
const methodsIn = (text: string) =>
  [...text.matchAll(/^ {2}(?:static )?(?:async )?(\w+)\(.*(?:\{|\()$/gm)].flatMap(([, name]) => name ?? []);
console.log('\nNobody calls yet:');
for (const { path, text } of product) {
  // Such a file is already listed above as a whole.
  if (unused.has(path)) continue;
  const functions = unreached.filter(({ file }) => file === path).flatMap((one) => one.exports.map(({ name }) => name));
  const methods = methodsIn(text).filter((name) => mentions.get(name) === 1);
  // A name can be found both as an export and as a method, but is printed once.
  const names = [...new Set([...functions, ...methods])];
  if (names.length > 0) console.log(`${path}  ${names.join(', ')}`);
}

const idle = idleRequests(sources);
if (idle.length > 0) console.log(`\nDeclared, but idle:\n${idle.join('\n')}`);

const declarations = sources.filter(({ path }) => path.startsWith('src/bridge/requests/')).map(({ text }) => text);
/**
 * Relies on the layout of the declarations: a new line, two spaces, the name and a colon.
 */
const isDeclared = (name: string) => declarations.some((text) => text.includes(`\n  ${name}: `));
const waiting = Object.entries(IPC_CHANNELS).filter(([name]) => !isDeclared(name));
/**
 * The part before the first colon is the domain: notes:list is printed as list under notes. A
 * channel without a colon is its own domain and is printed whole.
 */
const byDomain = Map.groupBy(waiting, ([, channel]) => channel.split(':')[0]);
console.log(`\nChannels that wait for their feature (${waiting.length}):`);
for (const [domain, entries] of byDomain) {
  console.log(`${domain}: ${entries.map(([, channel]) => channel.slice(channel.indexOf(':') + 1)).join(', ')}`);
}
