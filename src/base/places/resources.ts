// Where the application's own files lie: what ships with its code, the agent runtime, which may have been downloaded
// apart, and data that is too bulky to follow the user from computer to computer.

import { existsSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { isPathInside } from '../files/insideRoot.ts';
import { type Loose, record, text } from '../loose.ts';

/** What start-up knows about the running installation. */
export interface Installation {
  readonly isPackagedApp: boolean;
  /** The application's resources folder. */
  readonly resourcesDir: string;
  /** The application's data folder on this device. */
  readonly userDataDir: string;
  readonly shellVersion: string;
  /** Set while downloaded code runs in place of the installed one. */
  readonly hotVersion?: string;
  /** Where that code has the manifests that it came with. */
  readonly hotManifestsDir?: string;
}

/** These stay with the application's code, wherever the runtime lies. */
export const LIGHT_RESOURCES: ReadonlySet<string> = new Set([
  'config',
  'editions',
  'roles',
  'bundled-skills',
  'solution-studio',
  'invoice-agent',
  'finance-audit',
  'foreign-trade',
  'saudi-demo',
  'runtime-feed.json',
  'build-manifest.json',
  'engine-manifest.json',
  'module-manifest.json',
]);

const managedRuntime = /^r-[0-9a-f]{20}-[0-9a-f]{8}$/;

/** The version of the code that runs. */
export const codeVersion = ({ hotVersion, shellVersion }: Installation): string => hotVersion ?? shellVersion;

export const hotActive = ({ hotVersion }: Installation): boolean => hotVersion !== undefined;

export function shellResource(installation: Installation, name: string, ...segments: string[]): string {
  const root = LIGHT_RESOURCES.has(name) ? installation.resourcesDir : runtimeResourcesPath(installation);
  return join(root, name, ...segments);
}

/** The folder whose "vendor" holds the agent runtime: the downloaded one in force, else the application's resources. */
export function runtimeResourcesPath({ resourcesDir, userDataDir }: Installation): string {
  const downloads = runtimesDir(userDataDir);
  const active = text(readRecord(join(downloads, 'active.json')).directory);
  const runtime = join(downloads, active);
  return managedRuntime.test(active) && existsSync(join(runtime, 'vendor')) ? runtime : resourcesDir;
}

/** What was decided when the code that runs was built; downloaded code may bring its own answer. */
export function codeManifest(
  { hotManifestsDir, resourcesDir }: Installation,
  name: 'engine-manifest.json' | 'runtime-feed.json',
): Loose {
  const own = join(hotManifestsDir ?? resourcesDir, name);
  return readRecord(existsSync(own) ? own : join(resourcesDir, name));
}

/** Which engines the package holds: engine names with their entries. */
export const engineManifest = (installation: Installation): Loose => codeManifest(installation, 'engine-manifest.json');

/** Where downloaded runtimes belong, and where an older application kept them. */
export function runtimeFolders(userDataDir: string): { readonly own: string; readonly older: string } {
  const older = join(userDataDir, 'runtimes', 'cdn');
  return { own: deviceLocalDir('runtimes', userDataDir) ?? older, older };
}

/** The older ones serve until they can be moved. */
function runtimesDir(userDataDir: string): string {
  const { own, older } = runtimeFolders(userDataDir);
  const holdsOne = (folder: string) => existsSync(join(folder, 'active.json'));
  return holdsOne(older) && !holdsOne(own) ? older : own;
}

/**
 * The twin of the data folder that doesn't roam with the user's profile. Only Windows has one, and only when the data
 * folder lies in the roaming part.
 */
export function deviceLocalDir(
  kind: string,
  userDataDir: string,
  { platform, env }: Pick<NodeJS.Process, 'platform' | 'env'> = process,
): string | undefined {
  const { LOCALAPPDATA: local, APPDATA: roaming } = env;
  if (platform !== 'win32' || !local || !roaming) return undefined;
  const place = relative(roaming, userDataDir);
  if (!place || !isPathInside(roaming, userDataDir)) return undefined;
  return kind === 'runtimes' ? join(local, place, 'runtimes', 'cdn') : join(local, place, kind);
}

/** Files of the installation are replaced as a whole; one that can't be read says nothing. */
function readRecord(path: string): Loose {
  try {
    return record(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return {};
  }
}
