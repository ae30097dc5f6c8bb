// Lays out an installation as an installer does: what was built, without the tools.

import { cpSync, globSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { bridgeScript } from '../src/bridge/bundle.ts';

const root = dirname(import.meta.dirname);

/** Gives the file to run. */
export async function layOutInstallation(folder: string): Promise<string> {
  await bridgeScript('mainWindow');
  for (const part of ['dist/app', 'dist/packages', 'dist/pages', 'dist/bridge', 'resources']) {
    cpSync(join(root, part), join(folder, part), { recursive: true });
  }
  for (const texts of globSync('{src,pages,agent}/**/texts/*.json', { cwd: root })) {
    cpSync(join(root, texts), join(folder, texts));
  }
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'));
  return join(folder, 'dist', 'app', 'start.cjs');
}
