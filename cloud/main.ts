// `npm run cloud`: the local cloud on its fixed port. It ends on signals and, when its parent gave it a channel, as soon
// as that parent is gone. `--folder PATH` and `--port N` move it; `--control` lets tests steer it.

import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { startCloud } from './server.ts';
import { upstreamOf } from './upstream.ts';

const WORD_PACE_MS = 25;

const { values } = parseArgs({
  options: {
    folder: { type: 'string', default: join(import.meta.dirname, '..', '.quorvane', 'cloud') },
    port: { type: 'string', default: '17380' },
    control: { type: 'boolean', default: false },
  },
});

const upstream = upstreamOf(process.env);
const cloud = await startCloud({
  folder: values.folder,
  port: Number(values.port),
  control: values.control,
  pace: WORD_PACE_MS,
  log: console.log,
  ...(upstream && { upstream }),
}).catch((error: NodeJS.ErrnoException) => {
  const taken = error.code === 'EADDRINUSE';
  console.error(taken ? `Port ${values.port} is taken. Does the local cloud run already?` : error.message);
  process.exit(1);
});
console.log(`Local cloud: ${cloud.url} (${upstream ? `models: ${upstream.url}` : 'practice model'})`);

const end = () => cloud.close().then(() => process.exit());
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, end);
process.once('disconnect', end);
