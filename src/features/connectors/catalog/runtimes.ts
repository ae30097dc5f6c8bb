// What this computer has to run connectors with: Node with `npx`, and `uvx`. Looked for at most twice a minute.

import { join } from 'node:path';
import { findOnPath } from '../../../base/programOnPath.ts';
import { t } from '../../../base/texts/translate.ts';
import { type ConnectorCatalogEntry, listConnectorCatalog, validateConnectorCatalog } from './catalog.ts';

const MANAGED_RUNTIME = 'node';
const RUNTIME_CACHE_MS = 30_000;

export interface ConnectorRuntimeProbe {
  /** Node and `npx`. */
  readonly managed: boolean;
  readonly uv: boolean;
  /** By the program's name, where it was found. */
  readonly paths: Readonly<Record<string, string>>;
  /** Milliseconds since 1970. */
  readonly checkedAt: number;
}

export interface ProbeOptions {
  readonly env?: Readonly<Record<string, string | undefined>>;
  readonly platform?: NodeJS.Platform;
  readonly agentHome?: string;
  /** The program that the application brings, by its path. */
  readonly managedExecutable?: string;
}

export function detectConnectorRuntime(options: ProbeOptions = {}): ConnectorRuntimeProbe {
  const { env = process.env, platform = process.platform, agentHome, managedExecutable } = options;
  const managedFolder = agentHome && join(agentHome, MANAGED_RUNTIME, platform === 'win32' ? '' : 'bin');
  const shippedFolder = managedExecutable?.replace(/[\\/][^\\/]*$/, '');
  const folders = [managedFolder, shippedFolder].filter((folder) => folder !== undefined && folder !== '');
  const find = (name: string, among = folders) => findOnPath(name, env, platform, among as readonly string[]);
  const found = {
    [MANAGED_RUNTIME]: find(MANAGED_RUNTIME) ?? (managedExecutable && shipped(managedExecutable, platform)),
    npx: find('npx'),
    uv: find('uv'),
    uvx: find('uvx'),
  };
  const paths = Object.fromEntries(Object.entries(found).flatMap(([name, path]) => (path ? [[name, path]] : [])));
  return {
    managed: MANAGED_RUNTIME in paths && 'npx' in paths,
    // Connectors are started with `uvx`: `uv` alone doesn't help.
    uv: 'uvx' in paths,
    paths,
    checkedAt: Date.now(),
  };
}

/** Under whatever name it has. */
function shipped(executable: string, platform: NodeJS.Platform): string | null {
  const name = executable.replace(/^.*[\\/]/, '');
  return findOnPath(name, {}, platform, [executable.slice(0, -name.length)]);
}

let cached: ConnectorRuntimeProbe | undefined;

/** Fails when the built-in list is wrong, which is a fault of this build. */
export function readConnectorCatalog(
  refresh = false,
  options: ProbeOptions = {},
): { readonly entries: readonly ConnectorCatalogEntry[]; readonly runtime: ConnectorRuntimeProbe } {
  const entries = listConnectorCatalog(t);
  const errors = validateConnectorCatalog(entries);
  if (errors.length > 0) throw new Error(`builtin connector catalog invalid: ${errors.slice(0, 3).join('; ')}`);
  if (refresh || !cached || Date.now() - cached.checkedAt > RUNTIME_CACHE_MS) cached = detectConnectorRuntime(options);
  return { entries, runtime: cached };
}
