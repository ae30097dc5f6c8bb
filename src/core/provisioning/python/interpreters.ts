// The agent runtime's Python, and where packages for it lie. They stay outside the runtime, which is replaced as a whole, in
// a folder for each version of Python, system and processor: what was built for one doesn't load in another.

import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { Installation } from '../../../base/places/resources.ts';
import { buildPythonEnv } from '../../../base/processes/pythonEnvironment.ts';
import { resolveAgentPython } from '../../engines/launch/python.ts';

/** When there is no interpreter to ask. */
const USUAL_TAG = 'cp311';
const PROBE_MS = 10_000;
const runProgram = promisify(execFile);

/** A packaged application keeps to its own: packages for the system's Python would stop fitting with a system update. */
export const generalInterpreter = (installation: Installation): Promise<string | undefined> =>
  resolveAgentPython(installation, installation.isPackagedApp ? { probeSystemPython: false } : {});

async function askVersion(python: string): Promise<string> {
  const program = 'import sys; print("cp%d%d" % sys.version_info[:2])';
  const { stdout } = await runProgram(python, ['-I', '-c', program], {
    env: buildPythonEnv(process.env),
    timeout: PROBE_MS,
    windowsHide: true,
  });
  return stdout.trim();
}

const knownTags = new Map<string, string>();

/** Python's own short name of its version, such as "cp311". Never fails. */
export async function resolveGeneralAbiTag(
  python: string | undefined,
  log: Pick<Log, 'warn'>,
  probe: (python: string) => Promise<string> = askVersion,
): Promise<string> {
  if (!python) {
    log.warn('py-plugins', '找不到通用 python，ABI 标签回落');
    return USUAL_TAG;
  }
  const known = knownTags.get(python);
  if (known) return known;
  try {
    const tag = await probe(python);
    if (/^cp3\d+$/.test(tag)) {
      knownTags.set(python, tag);
      return tag;
    }
    log.warn('py-plugins', '通用 python 版本探测结果不合法，回落', { tag: tag.slice(0, 160) });
  } catch (error) {
    log.warn('py-plugins', '通用 python 版本探测失败，回落', { error: messageOf(error).slice(0, 160) });
  }
  return USUAL_TAG;
}

/** "cp311" is Python 3.11. */
export const versionOf = (abi: string): string => abi.replace(/^cp(\d)/, '$1.');

type Machine = Pick<NodeJS.Process, 'platform' | 'arch'>;

export const resolvePyPluginsDir = (privateRoot: string, abi: string, { platform, arch }: Machine = process): string =>
  join(privateRoot, 'py-plugins', `${abi}-${platform}-${arch}`);
