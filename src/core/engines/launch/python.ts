// The Python interpreter that skills' scripts run with: the one that came with the agent, else the system's own, where it
// works.

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { Installation } from '../../../base/places/resources.ts';
import { type PythonOptions, resolveAgentLaunch } from './forms.ts';
import { agentVendorDir } from './installed.ts';

const PROBE_TIMEOUT_MS = 5000;
const runProgram = promisify(execFile);
/** By path; an interpreter doesn't change while the application runs. */
const probed = new Map<string, Promise<boolean>>();

export interface AgentPythonOptions extends Omit<PythonOptions, 'vendorDir' | 'probeSystemPython'> {
  /** `false` keeps to the agent's own. */
  readonly probeSystemPython?: false | ((exe: string) => Promise<boolean>);
}

/** Nothing when there is none. Never fails. */
export async function resolveAgentPython(
  installation: Installation,
  { probeSystemPython = worksAsPython, ...machine }: AgentPythonOptions = {},
): Promise<string | undefined> {
  const options = { ...machine, vendorDir: agentVendorDir(installation) };
  const found = resolveAgentLaunch('python', { ...options, probeSystemPython: () => probeSystemPython !== false });
  if (found?.form !== 'system-python' || !probeSystemPython) return found?.exe;
  return (await probeSystemPython(found.exe)) ? found.exe : undefined;
}

async function worksAsPython(exe: string): Promise<boolean> {
  const known = probed.get(exe);
  if (known) return known;
  const probe = runsPython(exe);
  probed.set(exe, probe);
  return probe;
}

async function runsPython(exe: string): Promise<boolean> {
  try {
    // On a Mac without developer tools the interpreter only asks people to install them.
    if (process.platform === 'darwin') await runProgram('/usr/bin/xcode-select', ['-p'], { timeout: PROBE_TIMEOUT_MS });
    await runProgram(exe, ['-c', 'import sys; sys.exit(sys.version_info < (3, 9))'], { timeout: PROBE_TIMEOUT_MS });
    return true;
  } catch {
    return false;
  }
}
