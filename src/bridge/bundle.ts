// The text of each window's bridge script: its sources joined into one. A finished text is kept and used again until one
// of its sources changes, so that start-up normally reads a single file.

import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { list, record, text } from '../base/loose.ts';

export type BridgeScript = 'mainWindow' | 'pet' | 'officeOverlay' | 'signIn';

const root = dirname(dirname(import.meta.dirname));
const keptTexts = join(root, 'dist', 'bridge');

/** A source's path from the project's root, and what changes when it is edited. */
type Source = readonly [path: string, stamp: string];

/** A build that was shipped never changes, so its text counts whatever unpacking did to the sources' times. */
export async function bridgeScript(name: BridgeScript, isShipped = false, keptIn = keptTexts): Promise<string> {
  const keptFile = join(keptIn, `${name}.json`);
  return readKept(keptFile, isShipped) ?? (await bundle(name, keptFile));
}

function readKept(file: string, isShipped: boolean): string | undefined {
  try {
    const kept = record(JSON.parse(readFileSync(file, 'utf8')));
    const isCurrent =
      isShipped ||
      list(kept.sources).every((source) => {
        const [path, stamp] = list(source);
        return stampOf(text(path)) === stamp;
      });
    return isCurrent ? text(kept.script) || undefined : undefined;
  } catch {
    return undefined; // absent, half written by another start, or a source is gone: bundle anew
  }
}

function stampOf(path: string): string {
  const { mtimeMs, size } = statSync(join(root, path));
  return `${mtimeMs} ${size}`;
}

async function bundle(name: BridgeScript, keptFile: string): Promise<string> {
  const { buildSync } = await import('esbuild');
  const { outputFiles, metafile } = buildSync({
    absWorkingDir: root,
    entryPoints: [`src/bridge/page/${name}.ts`],
    bundle: true,
    minify: true,
    write: false,
    metafile: true,
    format: 'iife',
    target: 'chrome120',
    charset: 'utf8',
  });
  const script = outputFiles.map((file) => file.text).join('');
  const paths = [...Object.keys(metafile.inputs), 'src/bridge/bundle.ts'];
  const sources = paths.map((path): Source => [path, stampOf(path)]);
  try {
    mkdirSync(dirname(keptFile), { recursive: true });
    writeFileSync(keptFile, JSON.stringify({ sources, script }));
  } catch {} // the folder of an installation may be closed to its users: then each start takes a moment longer
  return script;
}
