// `npm run cloud`: the local cloud alone. The address that it prints is the key to it. It ends on signals and, when its
// parent gave it a channel, as soon as that parent is gone. `--folder PATH` and `--port N` move it.

import { parseArgs } from 'node:util';
import { upstreamOf } from './upstream.ts';
import { startUsualCloud } from './usualCloud.ts';

const { values } = parseArgs({ options: { folder: { type: 'string' }, port: { type: 'string' } } });
const cloud = await startUsualCloud({
  folder: values.folder,
  port: values.port === undefined ? undefined : Number(values.port),
});
const upstream = upstreamOf(process.env);
console.log(`Local cloud: ${cloud.url} (${upstream ? `models: ${upstream.url}` : 'practice model'})`);

const end = () => cloud.close().then(() => process.exit());
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, end);
process.once('disconnect', end);
