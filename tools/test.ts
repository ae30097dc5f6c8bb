// `npm test`: format and lint, types, floors, requests, translations, all tests. `npm test -- src/base tests/chat.test.ts`
// checks and tests only what is named, so that several people can work in one tree; `-t "pins"` runs only tests with such a
// name.

import { spawn } from 'node:child_process';
import { copyFileSync, existsSync, globSync, mkdirSync, mkdtempSync, renameSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { availableParallelism, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { run as runFiles } from 'node:test';
import { parseArgs } from 'node:util';
import { build } from './build.ts';
import { brokenFloors, readSources } from './floors.ts';
import { buildPreview } from './pages.ts';
import report from './reporter.ts';
import { idleRequests } from './requests.ts';
import { missingTranslations } from './texts.ts';

const root = dirname(import.meta.dirname);
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { name: { type: 'string', short: 't', multiple: true, default: [] } },
});
const chosen = positionals.map((path) => path.replace(/^\.\//, '').replace(/\/$/, ''));
const isChosen = (line: string) => chosen.length === 0 || chosen.some((path) => line.startsWith(path));

interface Outcome {
  readonly ok: boolean;
  readonly output: string;
}

function run(command: string, ...args: string[]): Promise<Outcome> {
  const { promise, resolve, reject } = Promise.withResolvers<Outcome>();
  const child = spawn(command, args, { cwd: root, shell: process.platform === 'win32' });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  child.on('error', reject);
  child.on('close', (code) => resolve({ ok: code === 0, output }));
  return promise;
}

const typeErrorsElsewhere = new Set<string>();

/**
 * Type errors stand with their file's name first; those outside the chosen folders are somebody else's. What the compiler
 * found last time spares it half of the work. Each run changes a copy, since others may run beside it.
 */
async function types(name: string, ...command: [string, ...string[]]): Promise<Outcome> {
  const known = join(root, 'dist', `${name}.tsbuildinfo`);
  const copy = `${known}.${process.pid}`;
  mkdirSync(dirname(known), { recursive: true });
  if (existsSync(known)) copyFileSync(known, copy);
  const { ok, output } = await run(...command, '--noEmit', '--incremental', '--tsBuildInfoFile', copy);
  if (existsSync(copy)) renameSync(copy, known);
  const lines = output.split('\n').filter((line) => line.trim() !== '');
  const errors = lines.filter(isChosen);
  for (const line of lines) if (!isChosen(line) && /^\S.*: error TS/.test(line)) typeErrorsElsewhere.add(line);
  return { ok: ok || (chosen.length > 0 && errors.length === 0), output: errors.join('\n') };
}

const lines = (found: readonly string[]): Outcome => {
  const ours = found.filter(isChosen);
  return { ok: ours.length === 0, output: ours.join('\n') };
};

const pagesToo = chosen.length === 0 || chosen.some((path) => path.startsWith('pages'));
const vueTsc = "require('vue-tsc').run(require.resolve('typescript6/lib/tsc'))";
const checks: Record<string, () => Outcome | Promise<Outcome>> = {
  'format and lint': () => run('biome', 'check', '--colors=off', '--max-diagnostics=30', ...chosen),
  types: () => types('types', 'tsc', '--pretty', 'false'),
  ...(pagesToo && { 'types of pages': () => types('pages', 'node', '-e', vueTsc, 'vue-tsc', '-p', 'pages') }),
  floors: () => lines(brokenFloors(readSources(root))),
  requests: () => lines(idleRequests(readSources(root))),
  translations: () => lines(missingTranslations(root).map(({ file, key, locales }) => `${file}: ${key} (${locales})`)),
};

let failed = false;
async function check(name: string, outcome: Outcome | Promise<Outcome>): Promise<void> {
  const { ok, output } = await outcome;
  if (ok) return;
  failed = true;
  console.log(`\n✗ ${name}\n${output.trim()}`);
}
const checked = Promise.all(Object.entries(checks).map(([name, start]) => check(name, start())));

/** What the whole application takes with its test, the browser and the agents. */
const MEMORY_OF_A_FILE = 1.5 * 2 ** 30;
const atOnce = Math.min(availableParallelism() - 1, Math.floor(process.availableMemory() / MEMORY_OF_A_FILE));
const LONGEST_TEST_MS = 20 * 60_000;
/** A file that hangs outside of its tests is beyond the runner's own limit. */
const LONGEST_SILENCE_MS = LONGEST_TEST_MS + 5 * 60_000;

async function runTests(files: readonly string[]): Promise<void> {
  const end = new AbortController();
  const events = runFiles({
    files,
    cwd: root,
    concurrency: Math.max(atOnce, 1),
    timeout: LONGEST_TEST_MS,
    signal: end.signal,
    testNamePatterns: values.name,
    // A file without such a test may have opened what nobody closes.
    forceExit: values.name.length > 0,
  });
  const silence = setTimeout(() => {
    console.log('\n✗ Nothing happens any more. The files that are still open hang:');
    end.abort();
  }, LONGEST_SILENCE_MS);
  events.on('test:complete', () => silence.refresh());
  events.on('test:fail', () => {
    failed = true;
  });
  for await (const text of report(events)) process.stdout.write(text);
  clearTimeout(silence);
}

/** What takes longest comes first, so that no core is idle at the end: pages, then the whole application, then long files. */
const heavyFolders = ['tests', 'pages'];
const weight = (file: string) =>
  heavyFolders.indexOf(file.split('/')[0] ?? '') * 2 ** 20 + statSync(join(root, file)).size;
const testFiles = (chosen.length > 0 ? chosen : ['src', 'agent', 'cloud', 'pages', 'tools', 'tests'])
  .flatMap((path) => (path.endsWith('.test.ts') ? [path] : globSync(`${path}/**/*.test.ts`, { cwd: root })))
  .sort((one, other) => weight(other) - weight(one));
if (testFiles.some((path) => path.startsWith('pages'))) await buildPreview();
// Tests of the whole application look at the built pages.
if (testFiles.some((path) => path.startsWith('tests'))) await build();
if (testFiles.length > 0) {
  // Whatever the tests leave behind goes when they end.
  const temporary = mkdtempSync(join(tmpdir(), 'quorvane-tests-'));
  // The application speaks the system's language; tests read English.
  Object.assign(process.env, { LC_ALL: 'en_US.UTF-8', TMPDIR: temporary, TEMP: temporary, TMP: temporary });
  await runTests(testFiles);
  await rm(temporary, { recursive: true, force: true, maxRetries: 5 }).catch(() =>
    console.log(`Something still writes to ${temporary}.`),
  );
} else console.log('no tests here');
await checked;
const { size: elsewhere } = typeErrorsElsewhere;
if (elsewhere > 0) console.log(`and ${elsewhere} type ${elsewhere === 1 ? 'error' : 'errors'} elsewhere`);
process.exitCode = failed ? 1 : 0;
