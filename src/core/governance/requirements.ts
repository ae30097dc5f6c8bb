// What a company demands of this computer: `requirements.json`, which an administrator places where people can't change it.
// A file that can't be used never opens anything up: the strictest requirements stand in for it, and an issue says why.

import { readFileSync, type Stats, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { decodeTextBytes } from '../../base/documents/textDecoding.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { isRecord, type Loose, present, text } from '../../base/loose.ts';
import { type ComputerUseRules, parseComputerUse, strictestComputerUse } from './computerUse.ts';
import { validPath } from './configPaths.ts';
import {
  ADMIN_GATE_IDS,
  type AdminGate,
  type ConversationModeRule,
  type Note,
  normalizeInstructions,
  parseAdminGates,
  parseConversationModes,
  parseReadOnlySubpaths,
  type ReadOnlySubpaths,
  type RequirementIssue,
  type RequirementRule,
} from './requirementFields.ts';

export type { AdminGate };

export interface Requirements {
  /** Where they came from: a path, or several sources joined with " + ". */
  readonly source: string;
  /** By dotted path; "*" stands for every key of its level. */
  readonly rules: ReadonlyMap<string, RequirementRule>;
  /** Paths that stay as they are. */
  readonly locked?: readonly string[];
  readonly conversationModes?: ConversationModeRule;
  /** By gate; false closes it. Unknown names stay as they are written. */
  readonly adminGates?: Loose;
  readonly computerUse?: ComputerUseRules;
  readonly readOnlySubpaths?: ReadOnlySubpaths;
  /** What all AI employees are told. */
  readonly instructions?: string;
  /** For the agent runtime alone. */
  readonly agent?: Loose;
}

export interface ParsedRequirements {
  readonly requirements: Requirements;
  readonly issues: readonly RequirementIssue[];
}

/** Settings that aren't part of the configuration: whoever they concern asks what the company says of them. */
export const GOVERNANCE_SETTING_ROOTS: readonly string[] = [
  ...['approval', 'browser', 'hooks', 'pluginBundles', 'connectors', 'keymap', 'experimental', 'computerUse', 'audit'],
  ...['projectInstructions', 'modelGateways'],
];

export const REQUIREMENTS_PATH_ENV = 'QUORVANE_REQUIREMENTS_FILE';
export const MAX_POLICY_BYTES = 1_048_576;
const MAX_DETAIL = 200;

/** Reads a policy from whatever brought it. Fails when it is no policy at all. */
export function parseRequirements(policy: unknown, source: string): ParsedRequirements {
  if (!isRecord(policy)) throw new Error('Not a JSON object');
  const issues: RequirementIssue[] = [];
  const note: Note = (kind, path, more) => void issues.push({ kind, source, path, ...more });
  const { rules, locked } = parseRules(policy, note);
  const { agent, instructions } = policy;
  const requirements = present<Requirements>({
    source,
    rules,
    locked: locked.length > 0 ? locked : undefined,
    conversationModes: parseConversationModes(policy.conversationModes, note),
    adminGates: parseAdminGates(policy.adminGates, note),
    computerUse: parseComputerUse(policy.computerUse, note),
    readOnlySubpaths: parseReadOnlySubpaths(policy.readOnlySubpaths, policy.readOnlyOnMatch, note),
    instructions: normalizeInstructions(instructions) || undefined,
    agent: isRecord(agent) ? agent : undefined,
  });
  return { requirements, issues };
}

/** What a miswritten rule was to say is unknown, so what it speaks of stays as it is. */
function parseRules(policy: Loose, note: Note) {
  const rules = new Map<string, RequirementRule>();
  const locked = new Set<string>();
  const lockAll = (field: string, detail: string) => {
    note('invalid-field', field, { detail });
    for (const root of GOVERNANCE_SETTING_ROOTS) locked.add(root);
  };
  if (isRecord(policy.rules)) {
    for (const [pattern, written] of Object.entries(policy.rules)) {
      const path = pattern.trim();
      const rule = parseRule(written);
      if (!validPath(path.split('.'))) note('invalid-rule', pattern, { ignored: true });
      else if (rule) rules.set(path, rule);
      else {
        note('invalid-rule', path);
        locked.add(path);
      }
    }
  } else if (policy.rules !== undefined) lockAll('rules', 'not-object');

  if (Array.isArray(policy.locked)) {
    for (const pattern of policy.locked) {
      const path = text(pattern).trim();
      if (validPath(path.split('.'))) locked.add(path);
      else note('invalid-field', 'locked', { detail: String(pattern).slice(0, MAX_DETAIL), ignored: true });
    }
  } else if (policy.locked !== undefined) lockAll('locked', 'not-array');
  return { rules, locked: [...locked] };
}

function parseRule(written: unknown): RequirementRule | undefined {
  if (!isRecord(written)) return undefined;
  const { set, allow, fallback } = written;
  if (set !== undefined) return { set };
  if (!Array.isArray(allow) || allow.length === 0) return undefined;
  return fallback === undefined ? { allow } : { allow, fallback };
}

/** For a policy that can't be used. */
export const strictestRequirements = (source: string): Requirements => ({
  source,
  rules: new Map(),
  locked: GOVERNANCE_SETTING_ROOTS,
  conversationModes: { allowed: ['ask'] },
  adminGates: Object.fromEntries(ADMIN_GATE_IDS.map((gate) => [gate, false])),
  computerUse: strictestComputerUse,
});

export function requirementsFilePath(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string {
  if (platform === 'win32') {
    const folder = env.ProgramData || env.PROGRAMDATA || env.ALLUSERSPROFILE || 'C:\\ProgramData';
    return win32.join(folder, 'Quorvane', 'requirements.json');
  }
  const folder = platform === 'darwin' ? '/Library/Application Support/Quorvane' : '/etc/quorvane';
  return posix.join(folder, 'requirements.json');
}

export interface RequirementsPlace {
  readonly path?: string;
  readonly env?: NodeJS.ProcessEnv;
  /** Whether the environment may name another file; never in an installed application. */
  readonly allowEnvOverride?: boolean;
  readonly platform?: NodeJS.Platform;
}

export interface LoadedRequirements {
  readonly requirements?: Requirements;
  readonly path: string;
  readonly issues: readonly RequirementIssue[];
}

/** Never fails. Without a file, no company decides. */
export function loadRequirements(place: RequirementsPlace = {}): LoadedRequirements {
  const { env = process.env, platform = process.platform, allowEnvOverride } = place;
  const named = allowEnvOverride ? env[REQUIREMENTS_PATH_ENV] : undefined;
  const path = place.path || named || requirementsFilePath(platform, env);
  const isPrivate = (file: Stats) => platform === 'win32' || !isWritableByUser(file);
  return { path, ...loadPolicyFile({ path, source: path, read: readJsonFile, isPrivate }) };
}

export interface PolicyFile {
  readonly path: string;
  readonly source: string;
  readonly read: (path: string) => unknown;
  /** Whether people have no way to change it. */
  readonly isPrivate: (file: Stats) => boolean;
}

/** Nothing at all where there is no file. */
export function loadPolicyFile({ path, source, read, isPrivate }: PolicyFile): Omit<LoadedRequirements, 'path'> {
  const issues: RequirementIssue[] = [];
  try {
    const file = statSync(path, { throwIfNoEntry: false });
    if (!file) return { issues };
    if (file.size > MAX_POLICY_BYTES) {
      return { requirements: strictestRequirements(source), issues: [{ kind: 'too-large', source }] };
    }
    if (!isPrivate(file)) issues.push({ kind: 'writable-by-user', source });
    const parsed = parseRequirements(read(path), source);
    return { requirements: parsed.requirements, issues: [...issues, ...parsed.issues] };
  } catch (error) {
    const strictest = insteadOfPolicy(error, source);
    return { ...strictest, issues: [...issues, ...strictest.issues] };
  }
}

/** For a policy that can't be read, and why. */
export function insteadOfPolicy(error: unknown, source: string): ParsedRequirements {
  const detail = messageOf(error).slice(0, MAX_DETAIL);
  return { requirements: strictestRequirements(source), issues: [{ kind: 'unreadable', source, detail }] };
}

function isWritableByUser({ mode, uid }: Stats): boolean {
  const user = process.getuid?.();
  return (mode & 0o022) !== 0 || (user !== 0 && uid === user);
}

/** In whatever encoding an administrator's editor left it. */
const readJsonFile = (path: string): unknown => JSON.parse(decodeTextBytes(readFileSync(path)).text);
