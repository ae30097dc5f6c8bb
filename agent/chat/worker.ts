// A chat that the service starts before anybody wants it, with all that turns need. Its first line says whom it works for,
// which it was not to know until then: the process gets the variables and the folder of that session, and no others.

import { homedir } from 'node:os';
import { join } from 'node:path';
import { ENVIRONMENT, type WorkerStart } from '../contract.ts';
import { linesOf } from './lines.ts';

export async function work(version: string): Promise<void> {
  const lines = linesOf(process.stdin);
  const [{ chat }] = await Promise.all([
    import('./chat.ts'),
    import('../turn/pursuit.ts'),
    import('../memory/session.ts'),
    import('../turn/approval.ts'),
  ]);
  process.stdout.write('{"type":"idle"}\n');
  const { value: first, done } = await lines.next();
  // Nobody needed it.
  if (done) return;
  const { args, env, folder }: WorkerStart = JSON.parse(first);
  for (const name of Object.keys(process.env)) delete process.env[name];
  Object.assign(process.env, env);
  if (folder) process.chdir(folder);
  // The list of processes tells which session it is, as with a chat of its own.
  process.title = args.slice(0, 4).join(' ');
  await chat(args, process.env[ENVIRONMENT.home] || join(homedir(), '.quorvane'), version, lines);
}
