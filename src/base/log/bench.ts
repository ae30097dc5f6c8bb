// How many lines a second the application log takes, beside a bare append stream that writes the same lines.

import { once } from 'node:events';
import { createWriteStream, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Logger } from './logger.ts';

const LINES = 100_000;
/** The application logs a handful of lines, then goes back to its event loop. */
const LINES_A_TURN = 20;
const data = { conversationId: 'conversation-12', milliseconds: 31, ok: true };

export async function benchLog() {
  const folder = mkdtempSync(join(tmpdir(), 'log-bench-'));
  try {
    const rounds: { log: number; stream: number }[] = [];
    for (let round = 0; round < 4; round++) {
      rounds.push({ stream: await streamLines(folder), log: await logLines(folder) });
    }
    const best = (name: 'log' | 'stream') => Math.round(Math.max(...rounds.map((round) => round[name])));
    return { name: 'log lines', value: best('log'), baseline: best('stream'), unit: 'lines/s', atLeast: 0.5 };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function logLines(folder: string): Promise<number> {
  const log = new Logger({ logDir: folder, maxFileSizeMB: 1000 });
  return linesASecond(
    () => log.info('conversation', '回合结束，已写入记录', data),
    async () => log.flushSync(),
  );
}

async function streamLines(folder: string): Promise<number> {
  const stream = createWriteStream(join(folder, 'bare.log'), { flags: 'a' });
  const write = () => {
    const entry = { timestamp: new Date().toISOString(), level: 'info', source: 'conversation' };
    stream.write(`${JSON.stringify({ ...entry, message: '回合结束，已写入记录', data })}\n`);
  };
  return linesASecond(write, async () => {
    stream.end();
    await once(stream, 'close');
  });
}

async function linesASecond(write: () => void, finish: () => Promise<void>): Promise<number> {
  const start = performance.now();
  for (let line = 1; line <= LINES; line++) {
    write();
    if (line % LINES_A_TURN === 0) await new Promise(setImmediate);
  }
  await finish();
  return LINES / ((performance.now() - start) / 1000);
}
