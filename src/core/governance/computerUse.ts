// Which applications agents may operate on this computer: how the policy says it, and what follows.

import { isRecord, list, present, record, text } from '../../base/loose.ts';
import { setByPath } from './configPaths.ts';
import type { GovernanceOverride } from './governance.ts';
import { type Note, type RequirementIssue, shown } from './requirementFields.ts';

/** From the strictest on. */
export const CU_ACCESS = ['deny', 'ask', 'allow'] as const;
export type AppAccess = (typeof CU_ACCESS)[number];
/** By the application's id, in lower case. */
export type AccessByApp = ReadonlyMap<string, AppAccess>;

/**
 * The names are stored as appName leaves them, so whoever compares must bring the other side into
 * the same form first.
 */
export interface ExecutableRule {
  readonly publisherName: string;
  readonly productName: string;
  readonly binaryName?: string;
  readonly access: AppAccess;
}

/** Which applications agents may operate. */
export interface ComputerUseRules {
  /** For applications that no rule names. */
  readonly defaultAppAccess?: AppAccess;
  /**
   * Left out, it means yes: computerUsePolicy turns off persistent approval only for an explicit
   * false.
   */
  readonly allowPersistentApproval?: boolean;
  /**
   * Left out, it means no: only an explicit true allows it.
   */
  readonly allowLockedComputerUse?: boolean;
  readonly macos?: { readonly bundleIds: AccessByApp };
  readonly windows?: {
    readonly aumids?: AccessByApp;
    readonly exes?: readonly ExecutableRule[];
  };
}

/**
 * The rules with their gaps filled: the maps and the list are there even when empty, and both
 * permissions are plain booleans. Only the default access may stay open.
 */
export interface ComputerUsePolicy {
  readonly present: boolean;
  /**
   * Tells of the lock on the whole section; a lock on a single setting below it doesn't show here.
   */
  readonly locked: boolean;
  readonly source?: string;
  readonly defaultAppAccess?: AppAccess;
  readonly allowPersistentApproval: boolean;
  readonly allowLockedComputerUse: boolean;
  readonly bundleIds: AccessByApp;
  readonly aumids: AccessByApp;
  readonly exes: readonly ExecutableRule[];
}

/**
 * Both the path of the whole section and the start of each single setting's path, as in
 * computerUse.macos.bundleIds.
 */
export const COMPUTER_USE_LOCK_KEY = 'computerUse';
/**
 * Holds for each map and for the list separately, not for their sum.
 */
const CU_MAX_ENTRIES = 500;
const CU_MAX_KEY = 256;
const computerUseLeaves = [
  ...['defaultAppAccess', 'allowPersistentApproval', 'allowLockedComputerUse'],
  ...['macos.bundleIds', 'windows.aumids', 'windows.exes'],
];

interface PolicyAround {
  readonly override: (path: string) => GovernanceOverride;
  readonly complain: (issue: RequirementIssue) => void;
}

/** Settings that are forced one by one stand above the policy's own section. */
export function computerUsePolicy(
  section: ComputerUseRules | undefined,
  source: string,
  around: PolicyAround,
): ComputerUsePolicy {
  const forced = forcedRules(source, around);
  const isPresent = section !== undefined || forced !== undefined;
  const { locked } = around.override(COMPUTER_USE_LOCK_KEY);
  // Good for the plain fields only: the spread would replace `macos` and `windows` whole, so the
  // maps and the list are joined from both sides below. In a Map the later entry wins, so the
  // forced ones come last: 'ask' in the section and a forced 'deny' for the same id give 'deny'.
  // In the list the forced rules come first.
  const chosen = { ...section, ...forced };
  return present<ComputerUsePolicy>({
    present: isPresent,
    locked,
    source: isPresent || locked ? source : undefined,
    defaultAppAccess: chosen.defaultAppAccess,
    allowPersistentApproval: chosen.allowPersistentApproval !== false,
    allowLockedComputerUse: chosen.allowLockedComputerUse === true,
    bundleIds: new Map([...(section?.macos?.bundleIds ?? []), ...(forced?.macos?.bundleIds ?? [])]),
    aumids: new Map([...(section?.windows?.aumids ?? []), ...(forced?.windows?.aumids ?? [])]),
    exes: [...(forced?.windows?.exes ?? []), ...(section?.windows?.exes ?? [])],
  });
}

/**
 * Builds one section out of the forced whole and the forced single settings, then has it parsed
 * like any other, so both go through the same checks and complaints.
 */
function forcedRules(source: string, { override, complain }: PolicyAround): ComputerUseRules | undefined {
  const whole = override(COMPUTER_USE_LOCK_KEY);
  const leaves = computerUseLeaves.map((leaf) => ({ leaf, ...override(`${COMPUTER_USE_LOCK_KEY}.${leaf}`) }));
  // Undefined, not an empty section: otherwise the policy would count as present with nothing
  // forced.
  if (!whole.hasValue && !leaves.some(({ hasValue }) => hasValue)) return undefined;
  const policy = isRecord(whole.value) ? whole.value : {};
  // Written after the whole, so a single setting wins over the same field in it.
  for (const { leaf, hasValue, value } of leaves) if (hasValue) setByPath(policy, leaf.split('.'), value);
  // A whole value such as a text goes to the parser as it is, which answers with the strictest
  // rules; the single settings don't soften that.
  const isUnreadable = whole.hasValue && !isRecord(whole.value);
  return parseComputerUse(isUnreadable ? whole.value : policy, (kind, path, more) =>
    complain({ kind, source, path, ...more }),
  );
}

/** Where a rule can't tell which application it means, all that no other rule names are denied. */
export function parseComputerUse(value: unknown, note: Note): ComputerUseRules | undefined {
  if (value === undefined) return undefined;
  const noteField = (field: string, detail?: string) =>
    note('invalid-computer-use', field ? `computerUse.${field}` : 'computerUse', detail ? { detail } : {});
  if (!isRecord(value)) {
    noteField('', 'not-object');
    return strictestComputerUse;
  }
  // One object handed to all the parsers below, which set it when a target can't be made out. It
  // must be read only after they have run.
  const isUnclear = { target: false };
  const access = (field: string, given: unknown): AppAccess | undefined => {
    if (given === undefined || isAccess(given)) return given;
    // A value that can't be read becomes 'deny', while one left out stays open.
    noteField(field);
    return 'deny';
  };
  const permission = (field: string): boolean | undefined => {
    const given = value[field];
    if (given === undefined || typeof given === 'boolean') return given;
    noteField(field, 'not-boolean');
    return false;
  };
  const { macos, windows } = value;
  const bundleIds = cuIdMap(record(macos).bundleIds, 'macos.bundleIds', noteField, isUnclear);
  const aumids = cuIdMap(record(windows).aumids, 'windows.aumids', noteField, isUnclear);
  const exes = parseExecutables(record(windows).exes, noteField, isUnclear);
  for (const [field, part] of Object.entries({ macos, windows })) {
    if (part === undefined || isRecord(part)) continue;
    noteField(field, 'not-object');
    isUnclear.target = true;
  }
  // Read even if the result is overruled below, so that a wrong value is still noted. With 'allow'
  // here and one executable without a publisher, the default becomes 'deny', while the readable
  // rules keep their own access.
  const defaultAppAccess = access('defaultAppAccess', value.defaultAppAccess);
  return present<ComputerUseRules>({
    defaultAppAccess: isUnclear.target ? 'deny' : defaultAppAccess,
    allowPersistentApproval: permission('allowPersistentApproval'),
    allowLockedComputerUse: permission('allowLockedComputerUse'),
    macos: bundleIds && { bundleIds },
    windows: (aumids || exes) && present({ aumids, exes }),
  });
}

/**
 * Has no rules for single applications, so nothing is excepted from the denial.
 */
export const strictestComputerUse: ComputerUseRules = {
  defaultAppAccess: 'deny',
  allowPersistentApproval: false,
  allowLockedComputerUse: false,
};

type NoteField = (field: string, detail?: string) => void;
/** Whether a rule names an application that nobody can make out. */
interface Clarity {
  /**
   * True means unclear: some rule's target couldn't be made out.
   */
  target: boolean;
}

const isAccess = (value: unknown): value is AppAccess => CU_ACCESS.some((access) => access === value);

/** Names of applications are compared exactly, so case and blanks must not matter. */
const appName = (name: unknown): string => text(name).trim().replace(/\s+/g, ' ').toLowerCase();
/**
 * Measured after appName, so blanks at the ends don't count towards the length.
 */
const isAppName = (name: string) => name !== '' && name.length <= CU_MAX_KEY;

/**
 * A bad name and a bad access differ: the first makes the whole section unclear, the second denies
 * just that application.
 */
function cuIdMap(value: unknown, field: string, note: NoteField, isUnclear: Clarity): AccessByApp | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) {
    note(field, 'not-object');
    isUnclear.target = true;
    return undefined;
  }
  const apps = new Map<string, AppAccess>();
  for (const [name, access] of Object.entries(value)) {
    // Names that differ only in case or blanks share one id, and the later access replaces the
    // earlier.
    const id = appName(name);
    if (!isAppName(id)) {
      note(`${field}.${shown(name)}`);
      isUnclear.target = true;
    } else if (apps.size >= CU_MAX_ENTRIES) {
      note(field, 'too-many');
      isUnclear.target = true;
      // One note stands for all the remaining entries; those read so far stay.
      break;
    } else {
      if (!isAccess(access)) note(`${field}.${shown(name)}`);
      apps.set(id, isAccess(access) ? access : 'deny');
    }
  }
  return apps.size > 0 ? apps : undefined;
}

function parseExecutables(value: unknown, note: NoteField, isUnclear: Clarity): readonly ExecutableRule[] | undefined {
  if (value === undefined) return undefined;
  // Of a list that is too long the first 500 rules still hold; the unclear mark denies what they
  // don't name.
  if (!Array.isArray(value) || value.length > CU_MAX_ENTRIES) {
    note('windows.exes', Array.isArray(value) ? 'too-many' : 'not-array');
    isUnclear.target = true;
  }
  const rules = list(value)
    .slice(0, CU_MAX_ENTRIES)
    .flatMap((given, index) => {
      const { publisherName, productName, binaryName, access } = record(given);
      const names = [appName(publisherName), appName(productName)] as const;
      // The binary's name may be left out, but one that is given and blank makes the rule
      // unreadable, since dropping it would widen the rule to the whole product.
      const isNamed = names.every(isAppName) && (binaryName === undefined || isAppName(appName(binaryName)));
      // The index is the place in the list as it was sent, because rules are dropped only
      // afterwards.
      if (!isNamed || !isAccess(access)) note(`windows.exes.${index}`);
      if (!isNamed) {
        isUnclear.target = true;
        return [];
      }
      const rule: ExecutableRule = {
        publisherName: names[0],
        productName: names[1],
        ...(binaryName !== undefined && { binaryName: appName(binaryName) }),
        access: isAccess(access) ? access : 'deny',
      };
      return [rule];
    });
  return rules.length > 0 ? rules : undefined;
}
