// Builds the windows' pages into dist/pages, only when a source is newer than the last build. What stands there is whole.

import { globSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { exchangeFolder } from './exchange.mjs';

const root = dirname(import.meta.dirname);
const builtPages = join(root, 'dist', 'pages');

const changedAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;

export async function buildPages(): Promise<string> {
  const sources = globSync('{pages,src/base,src/bridge}/**/*.{ts,vue,css,html,json}', { cwd: root });
  const newest = Math.max(...sources.map((path) => changedAt(join(root, path))));
  if (changedAt(join(builtPages, 'index.html')) > newest) return builtPages;
  const { build } = await import('vite');
  const { default: vue } = await import('@vitejs/plugin-vue');
  const unfinished = `${builtPages}-${process.pid}`;
  await build({
    root: join(root, 'pages'),
    configFile: false,
    logLevel: 'warn',
    plugins: [vue()],
    build: { outDir: unfinished, emptyOutDir: true, target: 'chrome123', modulePreload: { polyfill: false } },
  });
  exchangeFolder(unfinished, builtPages);
  return builtPages;
}
