// Two policies as one. Layers of managed preferences are equals: the stricter answer wins, and what they disagree on is an
// issue. The cloud's policy stands below the machine's, yet what either closes stays closed.

import { isDeepStrictEqual } from 'node:util';
import { type Loose, present } from '../../base/loose.ts';
import { type AccessByApp, type AppAccess, type ComputerUseRules, CU_ACCESS } from './computerUse.ts';
import type { ConversationModeRule, ReadOnlySubpaths, RequirementIssue, RequirementRule } from './requirementFields.ts';
import type { ParsedRequirements, Requirements } from './requirements.ts';

/**
 * The issues are just the contradictions between the two layers; the caller adds those found while
 * reading each one. The requirements are undefined when neither layer has any.
 */
export interface MergedLayers {
  readonly requirements: Requirements | undefined;
  readonly issues: readonly RequirementIssue[];
}

/** The earlier layer wins where both force a value. */
export function mergePolicyLayer(earlier: Requirements | undefined, later: Requirements | undefined): MergedLayers {
  // A lone layer passes through as the same object, with its source unchanged.
  if (!earlier || !later) return { requirements: earlier ?? later, issues: [] };
  const issues: RequirementIssue[] = [];
  // Names the later layer, since the earlier one may itself be a merge whose source already joins
  // several files.
  const conflict = (path: string) => void issues.push({ kind: 'conflict', source: later.source, path });
  const rules = new Map(earlier.rules);
  for (const [path, rule] of later.rules) {
    const before = earlier.rules.get(path);
    // A path that one layer alone mentions keeps its rule as it is.
    rules.set(path, before ? mergeRule(before, rule, () => conflict(path)) : rule);
  }
  const conversationModes = either(earlier.conversationModes, later.conversationModes, (a, b) => {
    const allowed = commonModes(a, b, () => conflict('conversationModes.allowed'));
    // The earlier default goes first, but it must be among the common modes. With ["ask", "plan"]
    // allowed and the defaults "craft" and "plan", the result is "plan". Without a list of allowed
    // modes, the first default given counts.
    const usual = [a.default, b.default].find((mode) => mode && (!allowed || allowed.includes(mode)));
    return present<ConversationModeRule>({ allowed, default: usual });
  });
  const computerUse = either(earlier.computerUse, later.computerUse, mergeComputerUse);
  return { requirements: merged(earlier, later, { rules, conversationModes, computerUse }), issues };
}

/** The machine's policy wins where both say something about one setting. */
export function mergeRequirements(
  machine: Requirements | undefined,
  cloud: Requirements | undefined,
): Requirements | undefined {
  if (!machine || !cloud) return machine ?? cloud;
  const conversationModes = either(machine.conversationModes, cloud.conversationModes, (a, b) =>
    present<ConversationModeRule>({ allowed: commonModes(a, b), default: a.default ?? b.default }),
  );
  // Later entries of a Map replace earlier ones, so the machine's rules must be spread last. A
  // rule is replaced whole, not intersected: [1, 2] from the machine stands even if the cloud
  // allows just [1]. The same goes for computerUse.
  return merged(machine, cloud, {
    rules: new Map([...cloud.rules, ...machine.rules]),
    conversationModes,
    computerUse: machine.computerUse ?? cloud.computerUse,
  });
}

/** What both merges do alike. */
function merged(a: Requirements, b: Requirements, own: Partial<ParsedRequirements['requirements']>): Requirements {
  // A lock from either side holds. An empty result becomes undefined, so that the field is left
  // out.
  const locked = [...new Set([...(a.locked ?? []), ...(b.locked ?? [])])];
  return present<Requirements>({
    source: `${a.source} + ${b.source}`,
    rules: new Map(),
    ...own,
    locked: locked.length > 0 ? locked : undefined,
    adminGates: either(a.adminGates, b.adminGates, mergeAdminGates),
    readOnlySubpaths: either(a.readOnlySubpaths, b.readOnlySubpaths, mergeReadOnlySubpaths),
    instructions: [a.instructions, b.instructions].filter(Boolean).join('\n\n') || undefined,
    agent: a.agent ?? b.agent,
  });
}

/**
 * A missing side means no opinion, not a refusal. It has to be ?? and not ||, because false is an
 * answer here: false and undefined give false.
 */
const either = <T>(a: T | undefined, b: T | undefined, both: (a: T, b: T) => T): T | undefined =>
  a === undefined || b === undefined ? (a ?? b) : both(a, b);

/** Nothing in common leaves the strictest mode. */
function commonModes(a: ConversationModeRule, b: ConversationModeRule, onNone = () => {}) {
  const allowed = either(a.allowed, b.allowed, (ofA, ofB) => ofA.filter((mode) => ofB.includes(mode)));
  // Just two lists without a common mode count as a contradiction. A list that comes from one side
  // alone is returned as it is, even when it is empty.
  if (allowed?.length !== 0 || !a.allowed || !b.allowed) return allowed;
  onNone();
  return ['ask'] as const;
}

/** A gate that either closes stays closed. */
const mergeAdminGates = (a: Loose, b: Loose): Loose => ({
  ...b,
  ...Object.fromEntries(Object.entries(a).map(([gate, isOpen]) => [gate, b[gate] === false ? false : isOpen])),
});

function mergeReadOnlySubpaths(a: ReadOnlySubpaths, b: ReadOnlySubpaths): ReadOnlySubpaths {
  // One "deny" is enough; "ask" remains when both sides say so.
  const onMatch = a.onMatch === 'deny' || b.onMatch === 'deny' ? 'deny' : 'ask';
  return { patterns: [...new Set([...a.patterns, ...b.patterns])], onMatch };
}

function mergeRule(a: RequirementRule, b: RequirementRule, onConflict: () => void): RequirementRule {
  // A forced value beats a list of allowed ones even when it isn't in that list: { allow: [1, 2] }
  // and { set: 3 } give { set: 3 } and a conflict. If both force a value, that of a wins.
  if ('set' in a || 'set' in b) {
    const [forcing, other] = 'set' in a ? [a, b] : [b as { readonly set: unknown }, a];
    const agrees = 'set' in other ? isDeepStrictEqual(other.set, forcing.set) : holds(other.allow, forcing.set);
    if (!agrees) onConflict();
    return forcing;
  }
  const allow = a.allow.filter((value) => holds(b.allow, value));
  // An empty list would leave no value to choose, so the rule of a stays whole and the conflict is
  // told.
  if (allow.length === 0) {
    onConflict();
    return a;
  }
  // A fallback outside the common values would break the rule itself, so the first one inside them
  // is taken, or none.
  const fallback = [a.fallback, b.fallback].find((value) => value !== undefined && holds(allow, value));
  return fallback === undefined ? { allow } : { allow, fallback };
}

/** Values that say the same are the same. */
export const holds = (values: readonly unknown[], wanted: unknown): boolean =>
  values.some((value) => isDeepStrictEqual(value, wanted));

/**
 * Relies on CU_ACCESS running from the strictest access to the most open; reordering that list
 * would turn every merge around.
 */
const stricter = (a: AppAccess, b: AppAccess): AppAccess => (CU_ACCESS.indexOf(a) <= CU_ACCESS.indexOf(b) ? a : b);
const bothAllow = (a: boolean, b: boolean): boolean => a && b;

function mergeComputerUse(a: ComputerUseRules, b: ComputerUseRules): ComputerUseRules {
  const bundleIds = either(a.macos?.bundleIds, b.macos?.bundleIds, stricterOfEach);
  const aumids = either(a.windows?.aumids, b.windows?.aumids, stricterOfEach);
  // Entries for programs are joined without comparing them, so both layers' entries for the same
  // program stay in the list.
  const exes = either(a.windows?.exes, b.windows?.exes, (ofA, ofB) => [...ofA, ...ofB]);
  return present<ComputerUseRules>({
    defaultAppAccess: either(a.defaultAppAccess, b.defaultAppAccess, stricter),
    allowPersistentApproval: either(a.allowPersistentApproval, b.allowPersistentApproval, bothAllow),
    allowLockedComputerUse: either(a.allowLockedComputerUse, b.allowLockedComputerUse, bothAllow),
    macos: bundleIds && { bundleIds },
    windows: (aumids || exes) && present({ aumids, exes }),
  });
}

function stricterOfEach(a: AccessByApp, b: AccessByApp): AccessByApp {
  const apps = new Map(a);
  // An app that just b names is compared with its own access and so keeps it. Apps named by both
  // get the stricter one: "allow" and "deny" give "deny".
  for (const [app, access] of b) apps.set(app, stricter(apps.get(app) ?? access, access));
  return apps;
}
