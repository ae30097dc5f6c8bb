// The cloud as developers have it: its accounts lie in the project, and the model endpoint is that of the environment. It
// keeps its port, since people write addresses down, but takes another one when that isn't free. A program whose cloud can't
// start ends with a sentence that says why.

import { join } from 'node:path';
import { type Cloud, startCloud } from './server.ts';
import { upstreamOf } from './upstream.ts';

const USUAL_PORT = 17380;
const WORD_PACE_MS = 25;

interface UsualCloudOptions {
  readonly folder?: string | undefined;
  readonly port?: number | undefined;
}

export async function startUsualCloud({
  folder = join(import.meta.dirname, '..', '.quorvane', 'cloud'),
  port,
}: UsualCloudOptions = {}): Promise<Cloud> {
  const upstream = upstreamOf(process.env);
  const start = (onPort: number) =>
    startCloud({ folder, port: onPort, pace: WORD_PACE_MS, log: console.log, ...(upstream && { upstream }) });
  const isTaken = (error: NodeJS.ErrnoException) => error.code === 'EADDRINUSE';
  try {
    return await start(port ?? USUAL_PORT).catch((error) => {
      if (port === undefined && isTaken(error)) return start(0);
      throw error;
    });
  } catch (error) {
    const problem = isTaken(error as Error)
      ? `Port ${port} is taken.`
      : `The cloud can't keep its accounts in ${folder}. Please start it from a folder of your own.`;
    console.error(problem);
    process.exit(1);
  }
}
