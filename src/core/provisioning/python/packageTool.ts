// The program that installs Python packages into a folder: uv, which comes with the agent runtime or stands on this
// computer, else the interpreter's own pip.

import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Environment } from '../../../base/processes/environment.ts';
import { buildPythonEnv } from '../../../base/processes/pythonEnvironment.ts';
import { findOnPath } from '../../../base/programOnPath.ts';
import type { DownloadSource } from '../../../bridge/requests/localComponents.ts';
import { PACKAGE_INDEXES, PY_INDEX_ENV_KEYS } from '../mirrors.ts';
import { whisperDownloadEndpoints } from '../models/hubOrder.ts';
import { HUBS } from '../models/sources.ts';
import { type HeardProgram, hearProgram, type ProgramEnd } from './heardProgram.ts';
import { versionOf } from './interpreters.ts';

type Machine = Pick<NodeJS.Process, 'platform' | 'arch'>;

const systemOf = ({ platform }: Machine) => (platform === 'darwin' || platform === 'win32' ? platform : 'linux');
const programName = ({ platform }: Machine) => (platform === 'win32' ? 'uv.exe' : 'uv');

/** Nothing when there is none beside the runtime nor among the user's own programs. */
export function resolveUvBinary(
  vendorDir: string,
  machine: Machine = process,
  home: string = homedir(),
): string | undefined {
  const platformFolder = join(vendorDir, 'dist', `${systemOf(machine)}-${machine.arch === 'arm64' ? 'arm64' : 'x64'}`);
  const folders = [
    platformFolder,
    join(platformFolder, 'python', 'bin'),
    vendorDir,
    join(home, '.local', 'bin'),
    join(vendorDir, '.cache-x64'),
    join(vendorDir, '.cache-arm64'),
  ];
  return folders
    .map((folder) => join(folder, programName(machine)))
    .find((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
}

/** As uv names this kind of computer. */
export function uvPlatformTag({ platform, arch }: Machine = process): string {
  const processor = arch === 'arm64' ? 'aarch64' : 'x86_64';
  if (platform === 'darwin') return `${processor}-apple-darwin`;
  return platform === 'win32' ? `${processor}-pc-windows-msvc` : `${processor}-unknown-linux-gnu`;
}

/** Whether mirrors serve this user better than the official places. Never fails. */
export async function isDomesticPyChannel(channel: DownloadSource = 'auto'): Promise<boolean> {
  if (channel !== 'auto') return channel === 'cn';
  const [first] = (await whisperDownloadEndpoints()).filter((hub) => hub !== HUBS.cn);
  return first === HUBS.mirror;
}

const knownIndexes: ReadonlySet<string> = new Set([PACKAGE_INDEXES.official, ...PACKAGE_INDEXES.mirrors]);

/** Addresses to try, in this order; an empty one is the tool's usual index. Who has an index of his own keeps to it. */
export async function pyIndexCandidates(
  channel: DownloadSource = 'auto',
  env: Readonly<Environment> = process.env,
): Promise<readonly string[]> {
  const own = [env.UV_DEFAULT_INDEX, env.UV_INDEX_URL, env.PIP_INDEX_URL].find((url) => url && !knownIndexes.has(url));
  if (own && channel === 'auto') return [own];
  const { mirrors } = PACKAGE_INDEXES;
  return (await isDomesticPyChannel(channel)) ? [...mirrors, ''] : ['', ...mirrors];
}

/** Only this index counts, whatever the variables said before. */
export function uvEnvForIndex(index: string, base: Readonly<Environment> = process.env): Environment {
  const others = Object.entries(base).filter(([key]) => !PY_INDEX_ENV_KEYS.some((known) => known === key));
  return { ...Object.fromEntries(others), ...(index && { UV_DEFAULT_INDEX: index, PIP_INDEX_URL: index }) };
}

/** A name, perhaps with extras and bounds of its version: no address, no path, nothing that a tool takes for an option. */
export const SAFE_PIP_SPEC =
  /^[A-Za-z\d]([\w.-]*[A-Za-z\d])?(\[[A-Za-z\d][\w.,-]*\])?((===?|[<>!~]=|[<>])[\w.*+!]+(,(===?|[<>!~]=|[<>])[\w.*+!]+)*)?$/;

export interface PackageRun extends Pick<HeardProgram, 'onLine' | 'signal'> {
  readonly vendorDir: string;
  /** Whose packages these are. */
  readonly python: string | undefined;
  /** Its version, as "cp311". */
  readonly abi: string;
  readonly folder: string;
  readonly spec: string;
  readonly index: string;
}

const uvOf = (vendorDir: string) => resolveUvBinary(vendorDir) ?? findOnPath('uv') ?? undefined;

/** Whether packages can be installed at all. */
export async function hasPackageTool(vendorDir: string, python: string | undefined): Promise<boolean> {
  if (uvOf(vendorDir)) return true;
  if (!python) return false;
  const { code } = await hearProgram({
    command: python,
    args: ['-I', '-c', 'import pip'],
    env: buildPythonEnv(process.env),
  });
  return code === 0;
}

/** Never fails. The index may hold a password, and everybody on this computer reads command lines: a variable names it. */
export function runPackageTool({ vendorDir, python, ...run }: PackageRun): Promise<ProgramEnd> {
  const { abi, folder, index, spec, ...hearing } = run;
  const env = uvEnvForIndex(index);
  const uv = uvOf(vendorDir);
  if (!uv && python) {
    const options = ['--upgrade', '--no-cache-dir', '--disable-pip-version-check', '--no-input'];
    const args = ['-I', '-m', 'pip', 'install', '--target', folder, ...options];
    return hearProgram({
      ...hearing,
      command: python,
      args: [...args, spec],
      env: buildPythonEnv(env),
    });
  }
  const target = ['--python-version', versionOf(abi), '--python-platform', uvPlatformTag(), '--target', folder];
  // What an installation that broke off left of other packages counts as there otherwise.
  const args = ['pip', 'install', ...target, '--no-cache', '--reinstall', spec];
  return hearProgram({ ...hearing, command: uv ?? 'uv', args, env });
}
