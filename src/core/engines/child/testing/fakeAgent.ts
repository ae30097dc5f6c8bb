// An agent that only speaks the protocol: it answers each frame of the desktop from a script.

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../../../base/log/log.ts';
import type { Loose } from '../../../../base/loose.ts';
import { agentProcessEnv } from '../../environment.ts';
import type { AgentLaunch } from '../../launch/forms.ts';
import { EngineHealthTracker } from '../../own/health.ts';
import type { AgentProgram } from '../sessionAgent.ts';

/** Frames to say, or the exit code to end with. */
type Line = Loose | number;

export interface Script {
  readonly capabilities?: readonly string[];
  /** By the message of a turn, else by the type of the frame. */
  readonly answers?: Readonly<Record<string, readonly Line[]>>;
  /** Instead of getting ready. */
  readonly failure?: { readonly code: number; readonly errorOutput: string };
}

/** Every frame that it gets comes back as a "heard" warning, its command line as "started". */
const program = `
const { capabilities = [], answers = {}, failure } = JSON.parse(process.argv[1]);
if (failure) { console.error(failure.errorOutput); process.exit(failure.code); }
const say = (line) => typeof line === 'number' ? process.exit(line) : console.log(JSON.stringify(line));
say({ type: 'warning', code: 'started', message: JSON.stringify(process.argv.slice(2)) });
say({ type: 'ready', capabilities });
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const frame = JSON.parse(line);
  if (frame.type === 'close') process.exit();
  say({ type: 'warning', code: 'heard', message: line });
  for (const answer of answers[frame.message] ?? answers[frame.type] ?? []) say(answer);
});`;

export const programOf = (launch: Omit<AgentLaunch, 'form'>): AgentProgram => {
  const home = mkdtempSync(join(tmpdir(), 'agent-home-'));
  return {
    launch: () => ({ form: 'launcher', ...launch }),
    home,
    environment: () => agentProcessEnv(home),
    health: new EngineHealthTracker(),
    log: silentLog,
  };
};

export const fakeAgent = (script: Script = {}): AgentProgram =>
  programOf({ exe: process.execPath, argsPrefix: ['-e', program, JSON.stringify(script)] });
