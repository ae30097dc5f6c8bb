// Places in the configuration: the keys that lead there, written with dots between them. In a pattern, "*" stands for every
// key of its level.

import { isRecord, type Loose } from '../../base/loose.ts';

/** Segments, not the dotted text: keys may hold dots themselves, such as model ids. */
export type ConfigPath = readonly string[];

/** Keys that would reach what every object inherits. */
export const FORBIDDEN_SEGMENTS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

export const dotted = (path: ConfigPath): string => path.join('.');

export const validPath = (path: ConfigPath): boolean =>
  path.length > 0 && path.every((segment) => segment !== '' && !FORBIDDEN_SEGMENTS.has(segment));

export function getByPath(holder: unknown, path: ConfigPath): unknown {
  let value = holder;
  for (const segment of path) {
    if (!isRecord(value) || !Object.hasOwn(value, segment)) return undefined;
    value = value[segment];
  }
  return value;
}

/** Makes the steps on the way. False, and nothing written, when the path is none. */
export function setByPath(holder: Loose, path: ConfigPath, value: unknown): boolean {
  const name = path.at(-1);
  if (name === undefined || !validPath(path)) return false;
  let level = holder as Record<string, unknown>;
  for (const segment of path.slice(0, -1)) {
    const next = Object.hasOwn(level, segment) ? level[segment] : undefined;
    const reached = isRecord(next) ? next : {};
    level[segment] = reached;
    level = reached as Record<string, unknown>;
  }
  level[name] = value;
  return true;
}

export function deleteByPath(holder: Loose, path: ConfigPath): void {
  const parent = getByPath(holder, path.slice(0, -1));
  if (isRecord(parent)) delete (parent as Record<string, unknown>)[path.at(-1) ?? ''];
}

export const isPattern = (path: string): boolean => path.split('.').includes('*');

/** Every path that a pattern stands for in this configuration. One without "*" stands for itself, there or not. */
export function expandPath(configuration: unknown, pattern: string): ConfigPath[] {
  let reached: { readonly path: ConfigPath; readonly node: unknown }[] = [{ path: [], node: configuration }];
  for (const segment of pattern.split('.')) {
    reached = reached.flatMap(({ path, node }) => {
      if (segment !== '*') return { path: [...path, segment], node: getByPath(node, [segment]) };
      const keys = isRecord(node) ? Object.keys(node).filter((key) => !FORBIDDEN_SEGMENTS.has(key)) : [];
      return keys.map((key) => ({ path: [...path, key], node: getByPath(node, [key]) }));
    });
  }
  return reached.map(({ path }) => path);
}

/** Whether a locked pattern speaks of the path or of something that the path lies in. */
export function covers(pattern: string, path: string): boolean {
  const [wanted, given] = [pattern.split('.'), path.split('.')];
  return wanted.length <= given.length && wanted.every((segment, index) => segment === '*' || segment === given[index]);
}
