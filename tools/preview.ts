// Serves the pages with a scripted main process behind them, for looking at them: `node tools/preview.ts` prints the address.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import vue from '@vitejs/plugin-vue';
import { createServer } from 'vite';

export async function servePreview(): Promise<{ address: string; close: () => Promise<void> }> {
  const root = dirname(import.meta.dirname);
  const cacheDir = mkdtempSync(join(tmpdir(), 'quorvane-preview-'));
  const server = await createServer({
    root: join(root, 'pages'),
    configFile: false,
    logLevel: 'warn',
    cacheDir,
    plugins: [vue()],
    server: { host: '127.0.0.1', port: 0, hmr: import.meta.main, fs: { allow: [root] } },
  });
  await server.listen();
  const close = async () => {
    await server.close();
    rmSync(cacheDir, { recursive: true, force: true });
  };
  return { address: `${server.resolvedUrls?.local[0]}preview/index.html`, close };
}

if (import.meta.main) console.log((await servePreview()).address);
