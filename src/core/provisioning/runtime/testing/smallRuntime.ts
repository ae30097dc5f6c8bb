// For tests: a runtime of a few files, with the layout of a real one. Its programs are empty.

import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runtimeEntrypoints } from '../fingerprint.ts';

export const PLATFORM = `${process.platform}-${process.arch}`;

export interface SmallRuntime {
  readonly version: string;
  readonly appVersion?: string;
  /** More files, by path below the runtime's folder. */
  readonly files?: Readonly<Record<string, string | Uint8Array>>;
  readonly release?: object;
}

export function writeSmallRuntime(
  folder: string,
  { version, appVersion = '1.0.0', files = {}, release }: SmallRuntime,
): string {
  const write = (path: string, content: string | Uint8Array) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  };
  for (const path of runtimeEntrypoints(PLATFORM)) write(path, '');
  const about = { schemaVersion: 1, kind: 'quorvane-runtime', layout: 'vendor-root-v1', reports: {} };
  write('runtime-release.json', JSON.stringify({ ...about, platform: PLATFORM, version, appVersion, ...release }));
  for (const [path, content] of Object.entries(files)) write(path, content);
  chmodSync(join(folder, 'vendor', 'node', PLATFORM, 'node'), 0o755);
  symlinkSync(join('node', PLATFORM, 'node'), join(folder, 'vendor', 'node-link'));
  return folder;
}
