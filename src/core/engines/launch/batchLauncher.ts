// Finds the program that the agent's launcher on Windows starts. Started directly, it gets its folder and its arguments
// as they are: cmd.exe, which runs batch files, leaves network folders for another one and reads parts of arguments.

import { readFileSync } from 'node:fs';
import type { AgentLaunch } from './forms.ts';

/** A single command that passes all its arguments on. */
const PLAIN_LAUNCHER = /^@((?:"[^"]+" )+)%\*\s*$/;

/** Nothing when there is no such launcher, or it does more than that. */
export function programBehind(launcher: string): AgentLaunch | undefined {
  try {
    const [, line = ''] = PLAIN_LAUNCHER.exec(readFileSync(launcher, 'utf8')) ?? [];
    const [exe, ...argsPrefix] = [...line.matchAll(/"([^"]+)"/g)].map(([, word = '']) => word);
    return exe ? { form: 'launcher', exe, argsPrefix } : undefined;
  } catch {
    return undefined;
  }
}
