// The configuration as it is shipped, from three files laid over each other, and who set each of its values.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, type Loose } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { dotted, FORBIDDEN_SEGMENTS } from './configPaths.ts';

/** Who set a value: a file that is shipped, the user, the environment or the company. */
export type Origin = 'default' | 'mode' | 'dist' | 'user' | 'env' | 'requirements';

/** By the dotted path of each value that isn't a record, or is an empty one. */
export type Origins = Map<string, Origin>;

export interface ConfigFiles {
  readonly configDir: string;
  /** Names a file in "modes". */
  readonly edition: string;
  /** Names a file in "dist". */
  readonly distName?: string | undefined;
  /** Texts name them as `${name}`. */
  readonly pathVars?: Readonly<Record<string, string>>;
}

/** Fails when `default.json` is missing or any of the files isn't JSON; the other two may be missing. */
export function loadConfigTracked({ configDir, edition, distName, pathVars = {} }: ConfigFiles) {
  const origins: Origins = new Map();
  const optional = (path: string): unknown => (existsSync(path) ? readJson(path) : {});
  const shipped = deepMergeTracked({}, readJson(join(configDir, 'default.json')), 'default', origins);
  const ofMode = deepMergeTracked(shipped, optional(join(configDir, 'modes', `${edition}.json`)), 'mode', origins);
  const ofDistribution = distName ? optional(join(configDir, 'dist', `${distName}.json`)) : {};
  const config = deepMergeTracked(ofMode, ofDistribution, 'dist', origins);
  return { config: resolvePathVariables(config, pathVars) as AppConfig, origins };
}

const readJson = (path: string): unknown => JSON.parse(readFileSync(path, 'utf8'));

/** A copy: records member by member, all else whole. What isn't a record changes nothing. */
export function deepMergeTracked(
  base: Loose,
  patch: unknown,
  origin: Origin,
  origins: Origins,
  prefix: readonly string[] = [],
): AppConfig {
  const merged: Record<string, unknown> = { ...base };
  if (!isRecord(patch)) return merged;
  for (const [key, value] of Object.entries(patch)) {
    if (FORBIDDEN_SEGMENTS.has(key) || value === undefined) continue;
    const path = [...prefix, key];
    const held = Object.hasOwn(base, key) ? base[key] : undefined;
    if (isRecord(value) && (isRecord(held) || held === null)) {
      merged[key] = deepMergeTracked(held ?? {}, value, origin, origins, path);
    } else {
      merged[key] = isRecord(value) ? deepMergeTracked({}, value, origin, new Map()) : value;
      forgetOrigins(origins, path);
      recordOrigins(value, origin, origins, path);
    }
  }
  return merged;
}

/** Of every value below the prefix. */
export function recordOrigins(value: unknown, origin: Origin, origins: Origins, prefix: readonly string[]): void {
  if (value === undefined) return;
  const members = isRecord(value) ? Object.entries(value) : [];
  if (members.length === 0) origins.set(dotted(prefix), origin);
  for (const [key, member] of members) recordOrigins(member, origin, origins, [...prefix, key]);
}

/** Of the path itself and of all below it. */
export function forgetOrigins(origins: Origins, path: readonly string[]): void {
  const name = dotted(path);
  for (const known of origins.keys()) if (known === name || known.startsWith(`${name}.`)) origins.delete(known);
}

/** A copy in which every text has its variables filled in; a name that is none stays as it is written. */
export function resolvePathVariables(value: unknown, variables: Readonly<Record<string, string>>): unknown {
  if (typeof value === 'string') {
    return value.replace(/\$\{([^{}]+)\}/g, (whole, name) =>
      Object.hasOwn(variables, name) ? (variables[name] ?? whole) : whole,
    );
  }
  if (Array.isArray(value)) return value.map((member) => resolvePathVariables(member, variables));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, resolvePathVariables(inner, variables)]));
}
