// Whose process is it? One belongs to an installation when its agent home or its working folder lies in the
// installation's data. Windows tells neither.

import { readFile, readlink } from 'node:fs/promises';
import { parse, resolve, sep } from 'node:path';
import { ENVIRONMENT } from '../../../agent/contract.ts';
import { commandOutput } from './commandOutput.ts';

/**
 * `foreign` needs at least one known place with none inside the roots; `unknown` means that
 * neither place could be found out.
 */
export type Ownership = 'owned' | 'foreign' | 'unknown';

export interface ProcessPlaces {
  envHome(pid: number): Promise<string | undefined>;
  cwd(pid: number): Promise<string | undefined>;
}

/**
 * The equals sign belongs to it, so that a variable whose name merely begins the same doesn't
 * match.
 */
const variable = `${ENVIRONMENT.home}=`;

/**
 * Both reads reject when the process has ended or may not be looked into; `ownershipOf` takes that
 * as nothing known.
 */
const onLinux: ProcessPlaces = {
  envHome: async (pid) => parseEnvHomeFromProcEnviron(await readFile(`/proc/${pid}/environ`, 'utf8')),
  cwd: (pid) => readlink(`/proc/${pid}/cwd`),
};

const onMac: ProcessPlaces = {
  envHome: async (pid) =>
    parseEnvHomeFromPsE((await commandOutput('ps', ['-E', '-ww', '-p', String(pid), '-o', 'command='], 2000)) ?? ''),
  cwd: async (pid) => {
    // Without `-a` lsof would list what meets either condition, not both. With `-Fn` the line of
    // the name starts with an n, which the pattern drops.
    const files = await commandOutput('lsof', ['-a', '-p', String(pid), '-d', 'cwd', '-Fn'], 3000);
    return /^n(.+)$/m.exec(files ?? '')?.[1];
  },
};

const untold: ProcessPlaces = { envHome: async () => undefined, cwd: async () => undefined };

export const processPlaces = (platform: NodeJS.Platform = process.platform): ProcessPlaces =>
  platform === 'win32' ? untold : platform === 'darwin' ? onMac : onLinux;

export async function ownershipOf(
  pid: number,
  roots: readonly string[],
  places: ProcessPlaces = processPlaces(),
): Promise<Ownership> {
  // Each lookup fails on its own, so the other can still decide. One place inside a root is
  // enough, even when the other lies elsewhere.
  const known = await Promise.all([orNothing(places.envHome(pid)), orNothing(places.cwd(pid))]);
  if (known.some((place) => isInsideAny(place, roots))) return 'owned';
  return known.some(Boolean) ? 'foreign' : 'unknown';
}

/** A whole disk is nobody's data folder. */
export function isInsideAny(path: string | undefined, roots: readonly string[]): boolean {
  if (!path) return false;
  const place = resolve(path);
  // An empty root would resolve to the current folder and claim what runs there. The separator
  // keeps `/data/app2` out of `/data/app`.
  return roots
    .filter((root) => root !== '')
    .map((root) => resolve(root))
    .some((root) => root !== parse(root).root && (place === root || place.startsWith(`${root}${sep}`)));
}

/**
 * Entries end with a zero character, so blanks in a folder's name do no harm. An empty value
 * counts as not set.
 */
export const parseEnvHomeFromProcEnviron = (environ: string): string | undefined =>
  environ
    .split('\0')
    .find((entry) => entry.startsWith(variable))
    ?.slice(variable.length) || undefined;

/** The variables follow the command line, parted by blanks; a folder's name can hold blanks too. */
export const parseEnvHomeFromPsE = (line: string): string | undefined =>
  new RegExp(`(?:^|\\s)${variable}(.+?)(?=\\s+\\w+=|\\s*$)`).exec(line)?.[1];

const orNothing = (place: Promise<string | undefined>) => place.catch(() => undefined);
