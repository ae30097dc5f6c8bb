// Serves the pages with a scripted main process behind them, for looking at them: `node tools/preview.ts` prints the address.

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import vue from '@vitejs/plugin-vue';
import { createServer } from 'vite';

const root = dirname(import.meta.dirname);
const server = await createServer({
  root: join(root, 'pages'),
  configFile: false,
  logLevel: 'warn',
  cacheDir: mkdtempSync(join(tmpdir(), 'quorvane-preview-')),
  plugins: [vue()],
  server: { host: '127.0.0.1', port: 0, fs: { allow: [root] } },
});
await server.listen();
console.log(`${server.resolvedUrls?.local[0]}preview/index.html`);
