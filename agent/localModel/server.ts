// The server that runs a model, as whoever started it wrote down. Its number may belong to another program by now: only
// what still is that server counts, and is ended.

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { readJsonSafe } from '../../src/base/files/jsonFile.ts';
import { number, text } from '../../src/base/loose.ts';
import { createProcTreeSys, killTreeSync } from '../../src/base/processes/tree.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { LOCAL_MODEL_FOLDER, LOCAL_MODEL_SERVER, type LocalModelServer } from '../contract.ts';
import { Problem } from './problem.ts';

const GRACE_MS = 3000;
const LOOK_EVERY_MS = 50;
const ANSWER_MS = 2000;

const system = createProcTreeSys();
const recordIn = (home: string) => join(home, ...LOCAL_MODEL_FOLDER, LOCAL_MODEL_SERVER);

export async function runningServer(home: string): Promise<LocalModelServer | undefined> {
  const stored = readJsonSafe<Partial<LocalModelServer>>(recordIn(home), {});
  const server = {
    pid: number(stored.pid),
    port: number(stored.port),
    base_url: text(stored.base_url),
    model_id: text(stored.model_id),
    model_path: text(stored.model_path),
    started_at: number(stored.started_at),
  };
  return server.pid > 1 && server.model_path !== '' && (await isStill(server)) ? server : undefined;
}

async function isStill({ pid, port, model_path }: LocalModelServer): Promise<boolean> {
  const rows = system.listProcs();
  if (rows.length > 0) return rows.some((row) => row.pid === pid && row.command.includes(model_path));
  // Where the system lists nothing, the process must be there and the port answer.
  try {
    process.kill(pid, 0);
    return (await fetch(`http://127.0.0.1:${port}/v1/models`, { signal: AbortSignal.timeout(ANSWER_MS) })).ok;
  } catch (error) {
    return (error as Error).name === 'TimeoutError'; // busy: one that has ended refuses at once
  }
}

/** False when none ran. */
export async function stopServer(home: string): Promise<boolean> {
  const server = await runningServer(home);
  if (server) {
    killTreeSync(server.pid, 'SIGTERM');
    if (!(await hasEnded(server.pid, GRACE_MS))) killTreeSync(server.pid, 'SIGKILL');
    if (!(await hasEnded(server.pid, GRACE_MS))) throw new Problem(i18nKey('推理服务没有停下来，请重启电脑后再试'));
  }
  rmSync(recordIn(home), { force: true });
  return server !== undefined;
}

async function hasEnded(pid: number, patienceMs: number): Promise<boolean> {
  const deadline = performance.now() + patienceMs;
  while (performance.now() < deadline) {
    try {
      process.kill(pid, 0);
    } catch {
      return true;
    }
    await wait(LOOK_EVERY_MS);
  }
  return false;
}
