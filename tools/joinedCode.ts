// Joins the sources of a program into one file, which loads several times as fast as hundreds do. That is done anew when a
// source has changed, and only then. Most packages are joined one by one, since they seldom change.

import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import type { BuildOptions } from 'esbuild';
import manifest from '../package.json' with { type: 'json' };

/** Each program's first file, then those that it loads by their path: workers, and code that can be exchanged alone. */
const programs = {
  app: [
    ...['src/app/boot/loader.ts', 'src/app/main.ts'],
    ...['src/base/documents/worksheetWorker.ts', 'src/features/skills/scanner/scanWorker.ts'],
    ...['src/features/hooks/hookRunner.ts', 'src/base/documents/extract/documentWorker.ts'],
    ...['src/features/knowledge/building/textWorker.ts', 'src/features/knowledge/search/passageWorker.ts'],
    ...['src/features/knowledge/largeDocuments/segmentWorker.ts', 'src/features/migration/otherTools/readerWorker.ts'],
  ],
  agent: [
    ...['agent/main.ts', 'agent/tools/searchWorker.ts', 'agent/data/sqliteReader.ts'],
    'src/base/documents/extract/documentWorker.ts',
  ],
};
export type Program = keyof typeof programs;

/** Machine code stays where it is, and so does what finds its own files beside itself. */
const neverJoined = ['@napi-rs/canvas', '@napi-rs/keyring', 'esbuild', 'pdfjs-dist'];
/** Of these we use single files, which have to share what they know. */
const joinedWithSources = ['puppeteer-core'];
const joinedAlone = Object.keys(manifest.dependencies).filter(
  (name) => ![...neverJoined, ...joinedWithSources].includes(name),
);

const root = dirname(import.meta.dirname);
const inRoot = (path: string) => resolve(root, path);
/** What else decides how joined code looks. */
const recipe = ['tools/joinedCode.ts', 'tsconfig.json', 'node_modules/.installed-lock.json'];
/** The clocks of file systems are a little behind. */
const CLOCK_STEP_MS = 20;

const starter = (first: string) => `// Starts the program. What Node makes of its code is kept for the next start.
require('node:module').enableCompileCache(require('node:path').join(__dirname, '..', 'compiled'));
process.setSourceMapsEnabled(true);
require('${first}');
`;

/** Gives the file to run. Its folder lies two below the root, as `src/base` does. */
export const joinCode = (program: Program): Promise<string> =>
  joinSources(programs[program], inRoot(`dist/${program}`));

export async function joinSources(sources: readonly string[], folder: string): Promise<string> {
  if (!isCurrent(folder)) await joinAnew(sources, folder);
  return join(folder, 'start.cjs');
}

const recordIn = (folder: string) => join(folder, 'stamps.json');

/** The record names every file that counts, the joined ones too: what was half written is made anew. */
function isCurrent(folder: string): boolean {
  try {
    const stamps: Record<string, string> = JSON.parse(readFileSync(recordIn(folder), 'utf8'));
    return Object.entries(stamps).every(([path, stamp]) => stampOf(path) === stamp);
  } catch {
    return false;
  }
}

const changedAt = (path: string) => statSync(inRoot(path), { throwIfNoEntry: false })?.mtimeMs ?? 0;
const stampOf = (path: string) => `${changedAt(path)} ${statSync(inRoot(path), { throwIfNoEntry: false })?.size}`;

async function joinAnew(sources: readonly string[], folder: string): Promise<void> {
  const startedAt = Date.now() - CLOCK_STEP_MS;
  const { outputFiles, metafile } = await build({
    entryPoints: [...sources],
    entryNames: '[name]',
    outdir: folder,
    external: [...sources.slice(1).map(inRoot), ...neverJoined, ...joinedAlone],
    sourcemap: true,
    sourcesContent: false,
    banner: { js: '"use strict"; const moduleUrl = require("node:url").pathToFileURL(__filename).href;' },
    define: { 'import.meta.dirname': '__dirname', 'import.meta.url': 'moduleUrl' },
  });
  const packages = joinedAlone.filter((name) => outputFiles.some(({ text }) => text.includes(`require("${name}")`)));
  const made = [
    ...(await Promise.all(packages.map(joinPackage))),
    ...outputFiles.map(({ path, text }) => write(path, linked(text, sources, packages))),
    write(join(folder, 'start.cjs'), starter(joinedName(sources[0] ?? ''))),
  ];
  const read = [...Object.keys(metafile.inputs), ...recipe];
  const stamps = [
    ...made.map((path) => [path, stampOf(path)]),
    // Nobody knows which text was read of a file that has changed since then.
    ...read.map((path) => [path, changedAt(path) < startedAt ? stampOf(path) : '']),
  ];
  write(recordIn(folder), JSON.stringify(Object.fromEntries(stamps)));
}

/** Installing packages makes it anew. */
async function joinPackage(name: string): Promise<string> {
  const file = join('dist', 'packages', `${name}.cjs`);
  if (changedAt(file) > Math.max(...recipe.map(changedAt))) return file;
  const { outputFiles } = await build({ entryPoints: [name], outfile: inRoot(file) });
  return write(inRoot(file), outputFiles[0]?.text ?? '');
}

async function build(options: BuildOptions) {
  const esbuild = await import('esbuild');
  return esbuild.build({
    ...options,
    absWorkingDir: root,
    outExtension: { '.js': '.cjs' },
    bundle: true,
    write: false,
    metafile: true,
    logLevel: 'silent',
    platform: 'node',
    target: 'node24',
    format: 'cjs',
    // So that all files are loaded the same short way.
    supported: { 'dynamic-import': false },
  });
}

const joinedName = (source: string) => `./${basename(source, '.ts')}.cjs`;

/** Leads from the paths of sources and the names of packages to what these were joined into. */
function linked(text: string, sources: readonly string[], packages: readonly string[]): string {
  return text
    .replace(/"\.{1,2}\/(?:[^"\n]*\/)?([\w-]+\.ts)"/g, (path, name) => {
      const source = sources.find((one) => basename(one) === name);
      return source ? `"${joinedName(source)}"` : path;
    })
    .replace(/require\("([^"\n]+)"\)(, 1)?/g, (call, name) =>
      packages.includes(name) ? `require("../packages/${name}.cjs")` : call,
    );
}

/** Whoever reads the file finds the old one or the new one whole. Gives its path from the root. */
function write(path: string, text: string): string {
  const unfinished = `${path}.${process.pid}`;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(unfinished, text);
  renameSync(unfinished, path);
  return relative(root, path);
}
