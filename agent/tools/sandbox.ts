// The sandbox for commands: they write only in the given folders, and neither see the application's data nor reach other
// programs. The network stays as it is. Where the system has no such thing, or doesn't let us use it, there is none.

import { spawnSync } from 'node:child_process';
import { existsSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { ENVIRONMENT, type TurnFrame } from '../contract.ts';

const PROBE_MS = 2000;

export interface Confinement {
  /** The working folder: it can be read wherever it lies. */
  readonly folder: string;
  /** Folders in which a command may write. Without any, even its temporary files are its own and go with it. */
  readonly writable: readonly string[];
  /** Folders that are empty for it, except for what is writable in them. */
  readonly hidden: readonly string[];
}

export interface Program {
  readonly file: string;
  readonly args: readonly string[];
  /** Where it runs. */
  readonly cwd: string;
}

interface Sandbox {
  readonly backend: string;
  readonly confine: (program: Program, confinement: Confinement) => Program;
}

/** Nothing where commands are free to do what the user's own programs can do. */
export function confinementOf(
  { approval_policy, sandbox_mode, writable_roots = [] }: TurnFrame,
  folder: string,
  variables: Readonly<Record<string, string | undefined>>,
): Confinement | undefined {
  const isReadOnly = approval_policy?.mode === 'read_only';
  if (!isReadOnly && sandbox_mode !== 'workspace_write') return undefined;
  return {
    folder,
    writable: isReadOnly ? [] : [folder, ...writable_roots],
    // Through the sockets of the user's session, other programs would do whatever the command may not.
    hidden: [variables[ENVIRONMENT.dataFolder], variables.XDG_RUNTIME_DIR].filter((path) => path !== undefined),
  };
}

let found: { readonly sandbox: Sandbox | undefined } | undefined;

/** Tried once: takes some 10 ms where there is one. */
export function commandSandbox(): Sandbox | undefined {
  found ??= { sandbox: backends[process.platform]?.() };
  return found.sandbox;
}

/** As the agent declares it. */
export const sandboxReport = () => ({
  backend: commandSandbox()?.backend ?? 'none',
  guarantees: { write_confined: commandSandbox() !== undefined, no_ui_interaction: false, network_isolation: false },
});

const backends: Readonly<Partial<Record<NodeJS.Platform, () => Sandbox | undefined>>> = {
  linux() {
    const confine = (program: Program, confinement: Confinement): Program => ({
      ...program,
      file: 'bwrap',
      args: [...bubblewrapArgs(confinement), '--chdir', program.cwd, '--', program.file, ...program.args],
    });
    // Containers and some companies' rules forbid it.
    const { file, args } = confine(
      { file: '/bin/true', args: [], cwd: '/' },
      { folder: '/', writable: [], hidden: [] },
    );
    return spawnSync(file, args, { stdio: 'ignore', timeout: PROBE_MS }).status === 0
      ? { backend: 'bubblewrap', confine }
      : undefined;
  },
  darwin() {
    const file = '/usr/bin/sandbox-exec';
    if (!existsSync(file)) return undefined;
    const confine = (program: Program, confinement: Confinement): Program => ({
      ...program,
      file,
      args: ['-p', seatbeltProfile(confinement), program.file, ...program.args],
    });
    return { backend: 'sandbox-exec', confine };
  },
};

/** "own": a folder that is empty at first and goes with the command. */
type Access = 'write' | 'read' | 'own' | 'none';

/** Each folder after those around it, so that the closest word holds. */
function placesOf({ folder, writable, hidden }: Confinement): readonly (readonly [path: string, access: Access])[] {
  const temporary = writable.length > 0 ? 'write' : 'own';
  const wanted: readonly (readonly [string, Access])[] = [
    ...['/tmp', '/var/tmp', tmpdir()].map((path) => [path, temporary] as const),
    ...hidden.map((path) => [path, 'none'] as const),
    [folder, 'read'],
    ...writable.map((path) => [path, 'write'] as const),
  ];
  const places = wanted
    .filter(([path]) => existsSync(path))
    .map(([path, access]) => [realpathSync.native(path), access] as const);
  return [...new Map(places)].sort(([one], [other]) => one.length - other.length);
}

function bubblewrapArgs(confinement: Confinement): readonly string[] {
  const places = placesOf(confinement);
  const mounts: Readonly<Record<Access, (path: string) => readonly string[]>> = {
    write: (path) => ['--bind', path, path],
    read: (path) => ['--ro-bind', path, path],
    own: (path) => ['--tmpfs', path],
    none: (path) => ['--tmpfs', path],
  };
  return [
    ...['--ro-bind', '/', '/'],
    ...places.flatMap(([path, access]) => mounts[access](path)),
    ...['--unshare-pid', '--dev', '/dev', '--proc', '/proc'],
    // An administrator could take away what hides a folder.
    ...['--cap-drop', 'ALL'],
    // What is written there would be lost without a word.
    ...places.flatMap(([path, access]) => (access === 'none' ? ['--remount-ro', path] : [])),
  ];
}

/** The last rule that fits decides. */
export function seatbeltProfile(confinement: Confinement): string {
  const rules: Readonly<Record<Access, string>> = {
    write: 'allow file-read* file-write*',
    read: 'allow file-read*',
    own: 'allow file-read* file-write*',
    none: 'deny file-read* file-write*',
  };
  return [
    '(version 1)',
    '(allow default)',
    '(deny signal)',
    '(allow signal (target same-sandbox))',
    '(deny file-write*)',
    '(allow file-write* (subpath "/dev"))',
    ...placesOf(confinement).map(([path, access]) => `(${rules[access]} (subpath ${JSON.stringify(path)}))`),
  ].join('\n');
}
