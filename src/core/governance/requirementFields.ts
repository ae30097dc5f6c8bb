// The words of a company's policy file, and how its fields are read. What is miswritten takes its strictest value, and an
// issue says so.

import { isRecord, type Loose, list, present, record, text } from '../../base/loose.ts';
import { ALL_CONVERSATION_MODES, type ConversationMode } from '../../bridge/vocabulary/approvals.ts';

export { ALL_CONVERSATION_MODES, type ConversationMode };

/** Groups of abilities that a company can close. */
export const ADMIN_GATE_IDS = [
  'embeddedBrowser',
  'computerUse',
  'localAutomation',
  'externalBrowser',
  'remoteExecution',
] as const;
export type AdminGate = (typeof ADMIN_GATE_IDS)[number];

/** `set`: the path has this value, and nobody changes it. `allow`: it has one of these; `fallback` or the first replaces others. */
export type RequirementRule =
  | { readonly set: unknown }
  | { readonly allow: readonly unknown[]; readonly fallback?: unknown };

export interface ConversationModeRule {
  readonly allowed?: readonly ConversationMode[];
  readonly default?: ConversationMode;
}

/** Paths that agents may only read. */
export interface ReadOnlySubpaths {
  readonly patterns: readonly string[];
  readonly onMatch: 'ask' | 'deny';
}

export type IssueKind =
  /** The whole file can't be used: the strictest requirements stand in for it. */
  | 'too-large'
  | 'unreadable'
  /** A field is miswritten. */
  | 'invalid-rule'
  | 'invalid-field'
  | 'invalid-read-only-path'
  | 'invalid-computer-use'
  /** The file holds as it is written. */
  | 'writable-by-user'
  | 'overridden'
  | 'not-allowed'
  | 'conflict';

export interface RequirementIssue {
  readonly kind: IssueKind;
  readonly source: string;
  readonly path?: string;
  readonly detail?: string;
  /** The entry was left out. */
  readonly ignored?: true;
}

/** Takes an issue; whoever reads the file knows its source. */
export type Note = (kind: IssueKind, path: string, more?: Pick<RequirementIssue, 'detail' | 'ignored'>) => void;

const RO_MAX_PATTERNS = 500;
const RO_MAX_PATTERN_LEN = 512;
const MAX_SHOWN = 64;
export const MAX_ENTERPRISE_INSTRUCTIONS_CHARS = 16_000;

export const shown = (value: unknown): string => String(value).slice(0, MAX_SHOWN);
const controlCharacter = /[\u0000-\u001f]/;
const unprintable = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g;

export function parseConversationModes(value: unknown, note: Note): ConversationModeRule | undefined {
  if (value === undefined) return undefined;
  const { allowed, default: usual } = record(value);
  const isMiswritten = !isRecord(value) || (allowed !== undefined && !Array.isArray(allowed));
  if (isMiswritten) note('invalid-field', 'conversationModes', { detail: 'strictest' });
  const known = (wanted: unknown) => ALL_CONVERSATION_MODES.find((mode) => mode === wanted);
  const modes = isMiswritten ? ['ask' as const] : allowed && list(allowed).flatMap((mode) => known(mode) ?? []);
  return present<ConversationModeRule>({ allowed: modes as ConversationModeRule['allowed'], default: known(usual) });
}

/** By the gate's id, however it was written; a known gate whose value is neither true nor false is closed. */
export function parseAdminGates(value: unknown, note: Note): Loose | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) {
    note('invalid-field', 'adminGates', { detail: 'not-object' });
    return Object.fromEntries(ADMIN_GATE_IDS.map((gate) => [gate, false]));
  }
  const gates = new Map<string, unknown>();
  // An id written out stands above its alias.
  const byAliasFirst = Object.entries(value).sort(([a], [b]) => Number(isGate(a)) - Number(isGate(b)));
  for (const [name, isOpen] of byAliasFirst) {
    const gate = adminGateOf(name);
    const isMiswritten = gate !== undefined && typeof isOpen !== 'boolean';
    if (isMiswritten) note('invalid-field', `adminGates.${name}`, { detail: 'not-boolean' });
    gates.set(gate ?? name, isMiswritten ? false : isOpen);
  }
  return Object.fromEntries(gates);
}

const isGate = (name: string): name is AdminGate => ADMIN_GATE_IDS.some((gate) => gate === name);

/** The gate that an id or its alias in snake case names. */
const adminGateOf = (name: string): AdminGate | undefined =>
  ADMIN_GATE_IDS.find((gate) => gate === name || aliasOf(gate) === name);

const aliasOf = (gate: AdminGate) => gate.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

export function parseReadOnlySubpaths(paths: unknown, answer: unknown, note: Note): ReadOnlySubpaths | undefined {
  const onMatch = onMatchOf(answer, note);
  if (paths === undefined) return undefined;
  if (!Array.isArray(paths)) {
    note('invalid-read-only-path', 'readOnlySubpaths', { detail: 'not-array', ignored: true });
    return undefined;
  }
  const patterns = new Set<string>();
  for (const path of paths) {
    const pattern = text(path).trim();
    if (pattern === '' || pattern.length > RO_MAX_PATTERN_LEN || controlCharacter.test(pattern)) {
      note('invalid-read-only-path', `readOnlySubpaths.${shown(path)}`, { ignored: true });
    } else if (patterns.size >= RO_MAX_PATTERNS && !patterns.has(pattern)) {
      note('invalid-read-only-path', 'readOnlySubpaths', { detail: 'too-many', ignored: true });
      break;
    } else patterns.add(pattern);
  }
  return patterns.size > 0 ? { patterns: [...patterns], onMatch } : undefined;
}

function onMatchOf(answer: unknown, note: Note): ReadOnlySubpaths['onMatch'] {
  const given = answer === undefined ? 'ask' : text(answer).trim().toLowerCase();
  if (given === 'ask' || given === 'deny') return given;
  note('invalid-read-only-path', 'readOnlyOnMatch', { detail: 'not-ask-or-deny' });
  return 'deny';
}

/** A text or several, as one text that fits into a prompt. */
export function normalizeInstructions(value: unknown): string {
  const texts = (typeof value === 'string' ? [value] : list(value)).map((one) =>
    text(one).replace(unprintable, '').trim(),
  );
  return texts.filter(Boolean).join('\n\n').slice(0, MAX_ENTERPRISE_INSTRUCTIONS_CHARS);
}
