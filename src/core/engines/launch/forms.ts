// Finds the files that start the agent runtime. An installation can hold several layouts of it side by side, and any of
// them can be damaged; every caller that asks here starts the same file for the same layout. Nothing here throws.

import { existsSync, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { isBatchFile } from '../../../base/childProcess.ts';
import { programBehind } from './batchLauncher.ts';

export type LaunchForm =
  /** A launcher script. */
  | 'launcher'
  /** One executable that is the command line and the gateway, and with "--__serve" the service. */
  | 'unified-binary'
  | 'yelvo-api-binary'
  | 'embed-python'
  | 'system-python'
  /** Of a development virtual environment, like the next. */
  | 'venv-cli'
  | 'venv-python';

export interface AgentLaunch {
  readonly form: LaunchForm;
  readonly exe: string;
  /** These go before the caller's own arguments. */
  readonly argsPrefix: readonly string[];
  /** The home of an embedded interpreter, for `buildPythonEnv`. */
  readonly pythonHome?: string;
}

interface Machine {
  readonly platform?: NodeJS.Platform;
  readonly arch?: string;
  readonly exists?: (path: string) => boolean;
}

export interface CliOptions extends Machine {
  /** Path of the launcher script. */
  readonly launcher: string;
}

export interface GatewayOptions extends Machine {
  readonly vendorDir: string;
}

export interface LauncherOptions extends GatewayOptions {
  readonly packaged?: boolean;
  /** In a development build, the virtual environment's command line goes first. */
  readonly preferDevSource?: boolean;
}

export interface ServerOptions extends GatewayOptions {
  readonly devMode?: boolean;
  /** Use the packaged executables in a development build on macOS too. */
  readonly forceBinary?: boolean;
}

export interface PythonOptions extends GatewayOptions {
  /** Whether the system's own interpreter can be used; without this it never is. */
  readonly probeSystemPython?: (exe: string) => boolean;
}

const CLI_MODULE = ['-m', 'quorvane_cli.main'];
const SERVICE_MODULE = ['-m', 'uvicorn', 'quorvane_yelvo_api.server:app'];
const SERVE = ['--__serve'];
const SERVICE_NAME = 'quorvane-yelvo-api';
const SYSTEM_PYTHON = '/usr/bin/python3';

/** Set by engine repair when this form works and the first one doesn't. */
let preferredCliForm: LaunchForm | undefined;

export const getPreferredCliForm = (): LaunchForm | undefined => preferredCliForm;

export function setPreferredCliForm(form?: LaunchForm): void {
  preferredCliForm = form;
}

interface Kinds {
  readonly launcher: { readonly options: LauncherOptions; readonly launch: AgentLaunch };
  readonly cli: { readonly options: CliOptions; readonly launch: AgentLaunch };
  readonly server: { readonly options: ServerOptions; readonly launch: AgentLaunch | undefined };
  readonly gateway: { readonly options: GatewayOptions; readonly launch: AgentLaunch | undefined };
  readonly python: { readonly options: PythonOptions; readonly launch: AgentLaunch | undefined };
}

const resolvers: { readonly [K in keyof Kinds]: (options: Kinds[K]['options']) => Kinds[K]['launch'] } = {
  launcher: resolveLauncher,
  cli: resolveCli,
  server: resolveServer,
  gateway: resolveGateway,
  python: resolvePython,
};

/** "launcher" and "cli" always name a file, even when it is missing: starting it then tells. */
export const resolveAgentLaunch = <K extends keyof Kinds>(kind: K, options: Kinds[K]['options']): Kinds[K]['launch'] =>
  resolvers[kind](options);

function resolveLauncher({ vendorDir, packaged = false, preferDevSource = false, ...machine }: LauncherOptions) {
  const { windows, at, platformFolder, venv, find } = layoutOf(vendorDir, machine);
  const script = windows ? 'quorvane.cmd' : 'quorvane';
  const packagedScript = packaged && windows ? find('launcher', [at(platformFolder(), script)]) : undefined;
  const development = !packaged && preferDevSource ? find('venv-cli', [venv('quorvane')]) : undefined;
  return packagedScript ?? development ?? launcherAt(at(script));
}

function resolveCli(options: CliOptions): AgentLaunch {
  const candidates = cliLaunchCandidates(options);
  const preferred = candidates.find(({ form }) => form === preferredCliForm);
  return preferred ?? candidates[0] ?? launcherAt(options.launcher);
}

/**
 * The forms of the command line that are there, the best first, the launcher itself last. Only a batch file has others:
 * it would have to run through cmd.exe.
 */
export function cliLaunchCandidates({ launcher, ...machine }: CliOptions): readonly AgentLaunch[] {
  if (!isBatchFile(launcher, machine.platform)) return [launcherAt(launcher)];
  const { at, arch, platformFolder, venv, find, findEmbedded } = layoutOf(win32.dirname(launcher), machine);
  const ownArch = arch === 'arm64' || arch === 'ia32' ? arch : 'x64';
  /** The launcher lies in a platform folder or above them. */
  const folders = ['', platformFolder(ownArch), platformFolder('x64')];
  const executables = folders.map((folder) => at(folder, 'quorvane.exe'));
  const others = [
    find('unified-binary', executables),
    find('venv-cli', [venv('quorvane')]),
    findEmbedded(folders, CLI_MODULE),
    find('venv-python', [venv('python')], CLI_MODULE),
  ];
  return [...others.filter((launch) => launch !== undefined), programBehind(launcher) ?? launcherAt(launcher)];
}

function resolveServer({ vendorDir, devMode = false, forceBinary = false, ...machine }: ServerOptions) {
  const { platform, windows, at, program, platformFolder, venv, find, findEmbedded } = layoutOf(vendorDir, machine);
  const folder = platformFolder();
  const direct = find('unified-binary', [at(folder, program('quorvane'))], SERVE);
  if (windows && direct) return direct;

  const usesBinaries = forceBinary || !devMode || platform !== 'darwin';
  const separate = find('yelvo-api-binary', [at(folder, SERVICE_NAME, program(SERVICE_NAME))]);
  if (usesBinaries && separate) {
    return direct ?? find('unified-binary', [at(folder, 'quorvane', program('quorvane'))], SERVE) ?? separate;
  }
  const interpreter = findEmbedded([folder], SERVICE_MODULE) ?? find('venv-python', [venv('python')]);
  return interpreter ?? (windows ? programBehind(at(folder, SERVICE_NAME, `${SERVICE_NAME}.cmd`)) : undefined);
}

function resolveGateway({ vendorDir, ...machine }: GatewayOptions) {
  const { at, program, platformFolder, venv, find, findEmbedded } = layoutOf(vendorDir, machine);
  const folder = platformFolder();
  return (
    find('venv-python', [venv('python')]) ??
    find('unified-binary', [at(folder, program('quorvane'))]) ??
    findEmbedded([folder])
  );
}

function resolvePython({ vendorDir, probeSystemPython, ...machine }: PythonOptions) {
  const { platform, arch, windows, at, platformFolder, venv, find } = layoutOf(vendorDir, machine);
  const { names, architectures } = interpretersOn(platform, arch);
  const program = windows ? ['python.exe'] : ['bin', 'python3'];
  const shipped = architectures.map((architecture) => at(platformFolder(architecture), 'python', ...program));
  const found = find('venv-python', names.map(venv)) ?? find('embed-python', shipped);
  if (found || windows || !probeSystemPython) return found;
  const system = find('system-python', [SYSTEM_PYTHON]);
  return system && probeSystemPython(system.exe) ? system : undefined;
}

/** The names to look for in a virtual environment and the shipped processor architectures that run here, best first. */
function interpretersOn(platform: NodeJS.Platform, arch: string) {
  if (platform === 'win32') return { names: ['python'], architectures: ['x64'] };
  if (platform !== 'darwin') return { names: ['python3', 'python'], architectures: [arch, 'x64'] };
  return { names: ['python', 'python3'], architectures: arch === 'arm64' ? ['arm64', 'x64'] : ['x64', 'arm64'] };
}

const launcherAt = (exe: string): AgentLaunch => ({ form: 'launcher', exe, argsPrefix: [] });

/** Where things lie below a folder on this platform, and which of them are there. */
function layoutOf(root: string, machine: Machine) {
  const { platform = process.platform, arch = process.arch, exists = isFile } = machine;
  const windows = platform === 'win32';
  const { join, dirname } = windows ? win32 : posix;
  const at = (...names: readonly string[]) => join(root, ...names);
  const program = (name: string) => (windows ? `${name}.exe` : name);

  const find = (form: LaunchForm, files: readonly string[], argsPrefix: readonly string[] = []) => {
    const exe = files.find(exists);
    return exe === undefined ? undefined : ({ form, exe, argsPrefix } satisfies AgentLaunch);
  };
  const interpreters = windows ? ['python.exe'] : [join('bin', 'python3'), join('bin', 'python')];
  return {
    platform,
    arch,
    windows,
    at,
    program,
    platformFolder: (architecture = arch) => join('dist', `${platform}-${architecture}`),
    venv: (name: string) => at('.venv', windows ? 'Scripts' : 'bin', program(name)),
    find,
    findEmbedded(folders: readonly string[], argsPrefix: readonly string[] = []): AgentLaunch | undefined {
      const files = folders.flatMap((folder) => interpreters.map((name) => at(folder, 'python', name)));
      const found = find('embed-python', files, argsPrefix);
      return found && { ...found, pythonHome: windows ? dirname(found.exe) : dirname(dirname(found.exe)) };
    },
  };
}

/** Folders can have a program's name. */
const isFile = (path: string) => existsSync(path) && !statSync(path, { throwIfNoEntry: false })?.isDirectory();
