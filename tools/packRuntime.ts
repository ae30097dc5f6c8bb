// Packs the agent's runtime as packaged applications download it: the agent, the Node that it runs on, and a Python for the
// scripts of skills. `node tools/packRuntime.ts VERSION` offers it in the local cloud, `--folder` elsewhere. `--python` names
// the interpreter to take; one that needs no libraries of its own folder can be moved.

import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { parseArgs } from 'node:util';
import { layOutAgent } from '../agent/layout.ts';
import { writeToolManifest } from '../agent/toolManifest.ts';
import { joinCode } from './joinedCode.ts';
import { publishRuntime } from './publishRuntime.ts';

const root = dirname(import.meta.dirname);
const platform = `${process.platform}-${process.arch}`;
const SYSTEM_PYTHON = '/usr/bin/python3';

/** What the agent loads by its place, beside the code that is joined. */
const packages = ['pdfjs-dist', '@napi-rs/canvas', `@napi-rs/canvas-${platform}`, `@napi-rs/canvas-${platform}-gnu`];
const NOT_USED = /\.map$|^pdfjs-dist\/(?:build|image_decoders|types|web|legacy\/(?:image_decoders|web))(?:\/|$)/;
const NOT_OF_PYTHON =
  /^(?:test|idlelib|tkinter|turtledemo|site-packages|dist-packages|config-[^/]*)$|(?:^|\/)(?:__pycache__|tests?)$/;

export interface PackedRuntime {
  readonly version: string;
  /** Of the application that it is made for. */
  readonly appVersion: string;
  readonly python?: string | undefined;
}

/** Lays the runtime out in a new folder. */
export async function layOutRuntime(folder: string, { version, appVersion, python }: PackedRuntime): Promise<void> {
  if (process.platform === 'win32') throw new Error('Runtimes for Windows need a program in place of the scripts.');
  const agent = join(folder, 'vendor', 'quorvane-agent');
  const program = await joinCode('agent');
  for (const part of ['agent', 'packages']) {
    cpSync(join(root, 'dist', part), join(agent, 'dist', part), { recursive: true });
  }
  const modules = join(root, 'node_modules');
  for (const name of packages.filter((one) => existsSync(join(modules, one)))) {
    cpSync(join(modules, name), join(agent, 'node_modules', name), {
      recursive: true,
      dereference: true,
      filter: (path) => !NOT_USED.test(relative(modules, path)),
    });
  }
  const node = join(folder, 'vendor', 'node', platform, 'node');
  mkdirSync(dirname(node), { recursive: true });
  cpSync(realpathSync(process.execPath), node);
  layOutAgent(agent, node, join(agent, 'dist', 'agent', 'start.cjs'), { together: true });
  await writeToolManifest(agent, program);
  copyPython(
    python ?? (existsSync(SYSTEM_PYTHON) ? SYSTEM_PYTHON : 'python3'),
    join(agent, 'dist', platform, 'python'),
  );
  const release = {
    ...{ schemaVersion: 1, kind: 'quorvane-runtime', layout: 'vendor-root-v1' },
    ...{ platform, version, appVersion },
    // The application tries everything itself when it installs this.
    reports: {},
  };
  writeFileSync(join(folder, 'runtime-release.json'), JSON.stringify(release));
}

function copyPython(interpreter: string, target: string): void {
  const question = 'import sys, sysconfig; print(sys.executable, sysconfig.get_path("stdlib"), sep="\\n")';
  const [program = '', library = ''] = execFileSync(interpreter, ['-c', question], { encoding: 'utf8' }).split('\n');
  cpSync(realpathSync(program), join(target, 'bin', 'python3'));
  cpSync(library, join(target, 'lib', relative(dirname(library), library)), {
    recursive: true,
    dereference: true,
    filter: (path) => !NOT_OF_PYTHON.test(relative(library, path)) && existsSync(path),
  });
}

if (import.meta.main) {
  const { positionals, values } = parseArgs({
    allowPositionals: true,
    options: { folder: { type: 'string' }, python: { type: 'string' }, application: { type: 'string' } },
  });
  const [version = ''] = positionals;
  if (!version) throw new Error('Say which version this is: node tools/packRuntime.ts 1.0.0');
  const { folder = join(root, '.quorvane', 'cloud', 'runtimes'), application: appVersion = version, python } = values;
  const laidOut = mkdtempSync(join(tmpdir(), 'runtime-'));
  try {
    await layOutRuntime(laidOut, { version, appVersion, python });
    const { size } = await publishRuntime(laidOut, folder, { platform, version, appVersion });
    console.log(`${folder} offers runtime ${version} for ${platform} (${Math.round(size / 1e6)} MB).`);
  } finally {
    rmSync(laidOut, { recursive: true, force: true });
  }
}
