// Builds the windows' pages, only when a source is newer than the last build: into dist/pages as people get them, into
// dist/preview with the preview's scripted main process, for their tests. What stands there is whole.

import { globSync, statSync, utimesSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { UserConfig } from 'vite';
import { exchangeFolder } from './exchange.mjs';

const root = dirname(import.meta.dirname);
const builtPages = join(root, 'dist', 'pages');
export const builtPreview = join(root, 'dist', 'preview');

const changedAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;

export const buildPages = () => buildInto(builtPages, 'index.html');

/** The scripted main process has to be there before the pages look for it, and Vue throws errors instead of printing them. */
export const buildPreview = () =>
  buildInto(builtPreview, 'preview/index.html', {
    define: { 'process.env.NODE_ENV': '"development"' },
    build: { minify: false, rolldownOptions: { output: { strictExecutionOrder: true } } },
  });

async function buildInto(folder: string, first: string, { build: wishes, ...config }: UserConfig = {}): Promise<void> {
  const sources = globSync(['{pages,src/base,src/bridge}/**/*.{ts,vue,css,html,json}', 'agent/contract.ts'], {
    cwd: root,
  });
  const newest = Math.max(...sources.map((path) => changedAt(join(root, path))));
  if (changedAt(join(folder, first)) > newest) return;
  const begunAt = new Date();
  const { build } = await import('vite');
  const { default: vue } = await import('@vitejs/plugin-vue');
  const unfinished = `${folder}-${process.pid}`;
  await build({
    root: join(root, 'pages'),
    configFile: false,
    logLevel: 'warn',
    plugins: [vue()],
    ...config,
    build: {
      outDir: unfinished,
      emptyOutDir: true,
      target: 'chrome123',
      modulePreload: { polyfill: false },
      ...wishes,
      rolldownOptions: {
        ...wishes?.rolldownOptions,
        input: join(root, 'pages', first),
        // A busy computer is nothing to warn of.
        checks: { pluginTimings: false },
      },
    },
  });
  // What has changed meanwhile is newer than this build.
  utimesSync(join(unfinished, first), begunAt, begunAt);
  exchangeFolder(unfinished, folder);
}
