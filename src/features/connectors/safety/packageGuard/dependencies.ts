// What a package needs besides itself. Most of that comes from the installer's registry and so through the guard; what comes
// from elsewhere is led there as well. Nobody can look into a code repository beforehand, so nothing is installed from one.

import { posix } from 'node:path';
import { list as listTar, type ReadEntry } from 'tar';
import { isRecord, jsonIn, type Loose, present, record } from '../../../../base/loose.ts';
import { isWebAddress } from './sources.ts';

export interface Ways {
  /** To the file of a package. */
  readonly file: (address: unknown) => unknown;
  /** To a file that a package names itself. */
  readonly needed: (address: string) => unknown;
  /** To a refusal that names the repository. */
  readonly repository: (place: string) => string;
}

/** Installed together with a package. */
const KINDS = ['dependencies', 'optionalDependencies', 'peerDependencies'] as const;
/** Names, versions and tags have neither, other names of packages and files of the package begin in these ways. */
const FROM_ELSEWHERE = /[/:]/;
const FROM_HERE = /^(?:(?:npm|file|link|workspace):|[.~/])/;
/** Installers take these pages for the repositories that they show. */
const CODE_PAGE = /^https?:\/\/(?:www\.)?(?:github\.com|gitlab\.com|bitbucket\.org)\/[^/]+\/[^/]+?\/?(?:#.*)?$/i;

const isElsewhere = (wanted: unknown): wanted is string =>
  typeof wanted === 'string' && FROM_ELSEWHERE.test(wanted) && !FROM_HERE.test(wanted);

/** What a registry tells of one version, with all downloads led to the guard. */
export function ledVersion(version: unknown, ways: Ways): Loose {
  const { _hasShrinkwrap: hasOwnList, dist, ...others } = record(version);
  const led = (wanted: unknown) => {
    if (!isElsewhere(wanted)) return wanted;
    return isWebAddress(wanted) && !CODE_PAGE.test(wanted) ? ways.needed(wanted) : ways.repository(wanted);
  };
  const needs = KINDS.filter((kind) => isRecord(others[kind])).map((kind) => [
    kind,
    Object.fromEntries(Object.entries(record(others[kind])).map(([name, wanted]) => [name, led(wanted)])),
  ]);
  return present({
    ...others,
    ...Object.fromEntries(needs),
    dist: isRecord(dist) ? { ...dist, tarball: ways.file(dist.tarball) } : dist,
    // A package's own list of addresses would lead past the guard: the installer asks the registry instead.
    _hasShrinkwrap: hasOwnList === undefined ? undefined : false,
  });
}

/** Of a package that comes from no registry only its own file says what it needs, and its installer goes by that. */
export async function needsFromElsewhere(bytes: Buffer): Promise<boolean> {
  const found = new Map<string, Buffer[]>();
  const onReadEntry = (entry: ReadEntry) => {
    const chunks: Buffer[] = [];
    // Some file systems take no notice of capitals.
    const path = posix.normalize(entry.path.split('/').slice(1).join('/')).toLowerCase();
    found.set(path, chunks);
    if (path === 'package.json') entry.on('data', (chunk) => chunks.push(Buffer.from(chunk)));
    else entry.resume();
  };
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  listTar({ onReadEntry }).on('end', resolve).on('error', reject).end(bytes);
  await promise;
  const manifest = jsonIn(Buffer.concat(found.get('package.json') ?? []).toString());
  if (!isRecord(manifest) || found.has('npm-shrinkwrap.json')) return true;
  return KINDS.some((kind) => Object.values(record(manifest[kind])).some(isElsewhere));
}
