// The cloud as developers have it: its accounts lie in the project, and the model endpoint is that of the environment. It
// keeps its port, since people write addresses down, but takes another one when that isn't free.

import { join } from 'node:path';
import { type Cloud, startCloud } from './server.ts';
import { upstreamOf } from './upstream.ts';

const USUAL_PORT = 17380;
const WORD_PACE_MS = 25;

interface UsualCloudOptions {
  readonly folder?: string | undefined;
  readonly port?: number | undefined;
}

export async function startUsualCloud({ folder, port }: UsualCloudOptions = {}): Promise<Cloud> {
  const upstream = upstreamOf(process.env);
  const start = (onPort: number) =>
    startCloud({
      folder: folder ?? join(import.meta.dirname, '..', '.quorvane', 'cloud'),
      port: onPort,
      pace: WORD_PACE_MS,
      log: console.log,
      ...(upstream && { upstream }),
    });
  if (port !== undefined) return start(port);
  return start(USUAL_PORT).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE') throw error;
    return start(0);
  });
}
