// Brings the configuration in line with a policy, and finds what a change would do against it.

import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import type { PutBack } from '../accounts/companyRules.ts';
import {
  type ConfigPath,
  covers,
  deleteByPath,
  dotted,
  expandPath,
  getByPath,
  isPattern,
  setByPath,
} from './configPaths.ts';
import { forgetOrigins, type Origin, type Origins } from './layers.ts';
import { holds } from './mergeLayers.ts';
import type { RequirementIssue, RequirementRule } from './requirementFields.ts';
import type { Requirements } from './requirements.ts';

export interface Applied {
  /** What the rules forced, whether or not it had to change. */
  readonly locked: readonly string[];
  readonly replaced: readonly Replaced[];
}

/** The issue is there when somebody had chosen otherwise. */
export interface Replaced extends Omit<PutBack, 'message'> {
  readonly issue?: RequirementIssue;
}

export interface WriteViolation {
  readonly path: string;
  readonly kind: 'locked' | 'not-allowed';
}

/** Changes the configuration in place. */
export function applyRequirements(
  configuration: AppConfig,
  { rules, source }: Pick<Requirements, 'rules' | 'source'>,
  origins: Origins,
): Applied {
  const locked = new Set<string>();
  const replaced: Replaced[] = [];
  const replace = (path: ConfigPath, after: unknown, issue: Omit<RequirementIssue, 'source' | 'path'> | undefined) => {
    const before = getByPath(configuration, path);
    if (!setByPath(configuration, path, structuredClone(after))) return;
    replaced.push({ path, before, after, ...(issue && { issue: { ...issue, source, path: dotted(path) } }) });
    markOrigin(origins, path);
  };
  for (const [pattern, rule] of rules) {
    for (const path of expandPath(configuration, pattern)) {
      const current = getByPath(configuration, path);
      if ('set' in rule) {
        locked.add(dotted(path));
        if (isDeepStrictEqual(current, rule.set)) markOrigin(origins, path);
        else replace(path, rule.set, current === undefined ? undefined : overridden(originOf(origins, path)));
      } else if (!holds(rule.allow, current)) replace(path, insteadOf(rule), { kind: 'not-allowed' });
    }
  }
  return { locked: [...locked], replaced };
}

/** A value that the company set before can differ only because somebody changed it. */
function overridden(origin: Origin | undefined): Omit<RequirementIssue, 'source' | 'path'> | undefined {
  if (origin === 'env') return { kind: 'overridden', detail: origin };
  return origin === 'user' || origin === 'requirements' ? { kind: 'overridden', detail: 'user' } : undefined;
}

const insteadOf = ({ allow, fallback }: Extract<RequirementRule, { allow: unknown }>): unknown =>
  fallback !== undefined && holds(allow, fallback) ? fallback : allow[0];

function markOrigin(origins: Origins, path: ConfigPath): void {
  forgetOrigins(origins, path);
  origins.set(dotted(path), 'requirements');
}

/** A record has that of a value in it, the user's before all; a value in what was set whole has that of the whole. */
export function originOf(origins: Origins, path: ConfigPath): Origin | undefined {
  for (let length = path.length; length > 0; length--) {
    const origin = origins.get(dotted(path.slice(0, length)));
    if (origin) return origin;
  }
  const inside = [...origins].filter(([known]) => known.startsWith(`${dotted(path)}.`)).map(([, origin]) => origin);
  return inside.find((origin) => origin === 'user' || origin === 'env') ?? inside[0];
}

/** What stays as it is: the patterns, and the values that they had in the configuration as it was shipped. */
export interface Baseline {
  readonly source: string;
  readonly patterns: readonly string[];
  readonly configuration: AppConfig;
}

/** Changes the configuration in place. What a rule decides is left to the rule. */
export function restoreBaseline(
  configuration: AppConfig,
  { source, patterns, configuration: baseline }: Baseline,
  rules: Requirements['rules'],
): Replaced[] {
  const replaced: Replaced[] = [];
  const isRuled = (path: ConfigPath) => [...rules.keys()].some((pattern) => covers(pattern, dotted(path)));
  for (const { path, isFromPattern } of pathsOf(patterns, [configuration, baseline])) {
    if (isRuled(path) || (isFromPattern && !hasParent(configuration, path))) continue;
    const [before, after] = [getByPath(configuration, path), getByPath(baseline, path)];
    if (isDeepStrictEqual(before, after)) continue;
    if (after === undefined) deleteByPath(configuration, path);
    else setByPath(configuration, path, structuredClone(after));
    replaced.push({ path, before, after, issue: { kind: 'overridden', source, path: dotted(path) } });
  }
  return replaced;
}

/** Sorted by path. `locked`: patterns whose values nobody changes. */
export function findWriteViolations(
  [before, after]: readonly [AppConfig, AppConfig],
  locked: readonly string[],
  rules: Requirements['rules'],
): readonly WriteViolation[] {
  const isChanged = (path: ConfigPath) => !isDeepStrictEqual(getByPath(before, path), getByPath(after, path));
  const found = new Map<string, WriteViolation['kind']>();
  for (const { path, isFromPattern } of pathsOf(locked, [before, after])) {
    if (isFromPattern && !hasParent(after, path)) continue;
    if (isChanged(path)) found.set(dotted(path), 'locked');
  }
  for (const [pattern, rule] of rules) {
    if ('set' in rule) continue;
    for (const path of expandPath(after, pattern)) {
      if (found.has(dotted(path)) || !isChanged(path) || holds(rule.allow, getByPath(after, path))) continue;
      found.set(dotted(path), 'not-allowed');
    }
  }
  return [...found].map(([path, kind]) => ({ path, kind })).sort((a, b) => (a.path < b.path ? -1 : 1));
}

const hasParent = (configuration: AppConfig, path: ConfigPath) =>
  path.length === 1 || isRecord(getByPath(configuration, path.slice(0, -1)));

interface Place {
  readonly path: ConfigPath;
  readonly isFromPattern: boolean;
}

/** Each once, wherever one of the configurations has it. */
function pathsOf(patterns: readonly string[], configurations: readonly AppConfig[]): readonly Place[] {
  const places = new Map<string, Place>();
  for (const pattern of patterns) {
    for (const path of configurations.flatMap((configuration) => expandPath(configuration, pattern))) {
      const key = JSON.stringify(path);
      const isFromPattern = isPattern(pattern) || places.get(key)?.isFromPattern === true;
      places.set(key, { path, isFromPattern });
    }
  }
  return [...places.values()];
}
