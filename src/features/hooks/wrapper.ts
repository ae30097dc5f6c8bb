// The small script by which an agent's shell starts the hook runner, on every system.

import { DESKTOP_HOOK_MARK } from '../../../agent/contract.ts';
import { launchScript, shellQuoted } from '../../base/processes/launchScript.ts';

const ON_WINDOWS = `${DESKTOP_HOOK_MARK}.cmd`;
const ELSEWHERE = `${DESKTOP_HOOK_MARK}.sh`;

interface WrapperNeeds {
  readonly platform: NodeJS.Platform;
  readonly runtime: string;
  /** Beside the wrapper. */
  readonly runnerName: string;
}

/** `otherName` is what it is called on other systems: a home may have moved from there. */
export function wrapperFor({ platform, runnerName, runtime }: WrapperNeeds) {
  const launch = {
    program: runtime,
    sh: `"$(dirname "$0")/${runnerName}" "$@"`,
    batch: `"%~dp0${runnerName}" %*`,
    shBefore: [`# ${DESKTOP_HOOK_MARK} (generated)`],
  };
  const isWindows = platform === 'win32';
  return {
    name: isWindows ? ON_WINDOWS : ELSEWHERE,
    otherName: isWindows ? ELSEWHERE : ON_WINDOWS,
    text: launchScript(launch, { platform, env: process.env }),
  };
}

export const agentCommand = (wrapper: string, kind: string, platform: NodeJS.Platform): string =>
  `${platform === 'win32' ? `"${wrapper}"` : shellQuoted(wrapper)} ${kind}`;
