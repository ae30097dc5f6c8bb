// The one place that knows what the company demands and answers every question about it. A bad policy never makes it fail:
// each question gets the strictest reading.

import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '../../base/errors/messageOf.ts';
import { present } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import type { PutBack } from '../accounts/companyRules.ts';
import { COMPUTER_USE_LOCK_KEY, type ComputerUsePolicy, computerUsePolicy } from './computerUse.ts';
import { covers, getByPath, isPattern } from './configPaths.ts';
import { applyRequirements, findWriteViolations, restoreBaseline, type WriteViolation } from './enforce.ts';
import type { Origins } from './layers.ts';
import { mergeRequirements } from './mergeLayers.ts';
import { describePolicyFileProblem, formatRequirementIssue, policyName } from './problems.ts';
import {
  ADMIN_GATE_IDS,
  type AdminGate,
  ALL_CONVERSATION_MODES,
  type ConversationMode,
  type ConversationModeRule,
  type ReadOnlySubpaths,
  type RequirementIssue,
  type RequirementRule,
} from './requirementFields.ts';
import { GOVERNANCE_SETTING_ROOTS, type Requirements } from './requirements.ts';

export interface GovernanceOverride {
  readonly locked: boolean;
  readonly hasValue: boolean;
  /** A copy. */
  readonly value?: unknown;
}

export interface AllowedConversationModes {
  readonly allowed: readonly ConversationMode[];
  readonly defaultMode?: ConversationMode;
  /** The policy, when it leaves a single mode. */
  readonly lockedBy?: string;
  readonly policySource?: string;
}

export type AdminGates = Readonly<Partial<Record<AdminGate, boolean>>>;

/** What the settings page shows of the policy. */
export interface GovernanceSnapshot {
  /** By dotted path: who set the value. */
  readonly origins: Readonly<Record<string, string>>;
  readonly locked: readonly string[];
  readonly violations: readonly string[];
  readonly unlistedUserKeys: readonly string[];
  readonly requirementsSource?: string;
  readonly adminGates: AdminGates;
  /** A sentence for people when a policy file is damaged. */
  readonly policyProblem?: string;
}

export interface GovernanceOptions {
  /** Of the configuration in force; it goes on being written by whoever changes that. */
  readonly origins?: Origins;
  /** The machine's. */
  readonly requirements?: Requirements | undefined;
  readonly issues?: readonly RequirementIssue[];
  /** As shipped: locked settings return to it. */
  readonly baselineConfig?: AppConfig;
}

const MAX_VIOLATIONS = 100;
/** Tried in this order where the policy's own default isn't allowed. */
const usualModes: readonly ConversationMode[] = ['craft', 'plan', 'ask'];

const isGovernancePath = (path: string) => GOVERNANCE_SETTING_ROOTS.includes(path.split('.')[0] ?? '');

export class Governance {
  readonly origins: Origins;
  readonly #machine: Required<Pick<GovernanceOptions, 'issues'>> & { readonly requirements: Requirements | undefined };
  readonly #baseline: AppConfig;
  readonly #listeners = new Set<() => void>();
  #requirements: Requirements | undefined;
  #cloudSource: string | undefined;
  #issues: readonly RequirementIssue[] = [];
  #unlistedUserKeys: readonly string[] = [];
  readonly #locked = new Set<string>();
  readonly #violations = new Set<string>();
  /** What the policy forces on settings outside of the configuration. */
  readonly #governanceRules = new Map<string, unknown>();
  readonly #configRules = new Map<string, RequirementRule>();
  #lockOnlyPatterns: readonly string[] = [];

  constructor({ origins = new Map(), requirements, issues = [], baselineConfig = {} }: GovernanceOptions = {}) {
    this.origins = origins;
    this.#machine = { requirements, issues };
    this.#baseline = structuredClone(baselineConfig);
    this.#take(requirements, issues);
  }

  /** Those of the machine and the cloud together; nothing where no company decides. */
  get requirements(): Requirements | undefined {
    return this.#requirements;
  }

  /**
   * Lays the cloud's policy beside the machine's, which it can't loosen. Without one, the machine's alone holds. Listeners
   * hear only of a policy that differs.
   */
  applyCloudRequirements(requirements: Requirements | undefined, issues: readonly RequirementIssue[] = []): void {
    const merged = mergeRequirements(this.#machine.requirements, requirements);
    const allIssues = [...this.#machine.issues, ...issues];
    this.#cloudSource = requirements?.source;
    if (isDeepStrictEqual([merged, allIssues], [this.#requirements, this.#issues])) return;
    this.#take(merged, allIssues);
    for (const listener of [...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        process.emitWarning(`A listener for company policy failed: ${messageOf(error)}`, 'GovernanceWarning');
      }
    }
  }

  /** Told when the policy may have changed. Gives the function that ends it. */
  onChange(listener: () => void): () => void {
    const registered = () => listener();
    this.#listeners.add(registered);
    return () => void this.#listeners.delete(registered);
  }

  /** Puts back what people can't change, in place. */
  enforceRequirements(configuration: AppConfig): readonly PutBack[] {
    const source = this.#requirements?.source ?? '';
    const { locked, replaced } = applyRequirements(configuration, { source, rules: this.#configRules }, this.origins);
    for (const path of locked) this.#locked.add(path);
    const baseline = { source, patterns: this.#lockOnlyPatterns, configuration: this.#baseline };
    const restored = restoreBaseline(configuration, baseline, this.#configRules);
    return [...replaced, ...restored].map(({ issue, ...change }) => {
      if (!issue) return change;
      const message = formatRequirementIssue(issue);
      this.#complain(message);
      return { ...change, message };
    });
  }

  /** What a change of the configuration would do against the policy. */
  findConfigWriteViolations(before: AppConfig, after: AppConfig): readonly WriteViolation[] {
    const forced = [...this.#configRules].flatMap(([pattern, rule]) => ('set' in rule ? [pattern] : []));
    return findWriteViolations([before, after], [...this.#lockOnlyPatterns, ...forced], this.#configRules);
  }

  /** What the policy says of a setting outside of the configuration, such as "approval.autoReview". */
  getGovernanceOverride(path: string): GovernanceOverride {
    const locked = this.isConfigKeyLocked(path);
    const segments = path.split('.');
    for (let length = segments.length; length > 0; length--) {
      const prefix = segments.slice(0, length).join('.');
      if (!this.#governanceRules.has(prefix)) continue;
      const value = getByPath(this.#governanceRules.get(prefix), segments.slice(length));
      return value === undefined
        ? { locked, hasValue: false }
        : { locked, hasValue: true, value: structuredClone(value) };
    }
    return { locked, hasValue: false };
  }

  /** Also when something that it belongs to is locked. */
  isConfigKeyLocked(path: string): boolean {
    return this.#locked.has(path) || [...this.#locked].some((pattern) => covers(pattern, path));
  }

  getAllowedConversationModes(): AllowedConversationModes {
    const { conversationModes, source = '' } = this.#requirements ?? {};
    if (!conversationModes) return { allowed: ALL_CONVERSATION_MODES };
    const allowed = modesOf(conversationModes);
    const isLimited = conversationModes.default !== undefined || allowed.length < ALL_CONVERSATION_MODES.length;
    return {
      allowed,
      ...(isLimited && { defaultMode: defaultOf(conversationModes) }),
      ...(allowed.length === 1 && { lockedBy: policyName(source) }),
      policySource: policyName(source),
    };
  }

  /** Those that the policy speaks of; false is closed. */
  getAdminGates(): AdminGates {
    const gates = this.#requirements?.adminGates ?? {};
    const decided = ADMIN_GATE_IDS.filter((gate) => typeof gates[gate] === 'boolean');
    return Object.fromEntries(decided.map((gate) => [gate, gates[gate]]));
  }

  getReadOnlySubpaths(): ReadOnlySubpaths | undefined {
    return this.#requirements?.readOnlySubpaths;
  }

  getCloudRequirementsSource(): string | undefined {
    return this.#cloudSource;
  }

  getComputerUsePolicy(): ComputerUsePolicy {
    const { computerUse, source = '' } = this.#requirements ?? {};
    return computerUsePolicy(computerUse, source, {
      override: (path) => this.getGovernanceOverride(path),
      complain: (issue) => this.#complain(formatRequirementIssue(issue)),
    });
  }

  getConfigGovernanceSnapshot(): GovernanceSnapshot {
    return present<GovernanceSnapshot>({
      origins: Object.fromEntries(this.origins),
      locked: [...this.#locked].sort(),
      violations: [...this.#violations],
      unlistedUserKeys: this.#unlistedUserKeys,
      requirementsSource: this.#requirements?.source,
      adminGates: this.getAdminGates(),
      policyProblem: describePolicyFileProblem(this.#issues),
    });
  }

  /** Settings in the user's own file that the application doesn't list. */
  setUnlistedUserKeys(keys: readonly string[]): void {
    this.#unlistedUserKeys = [...keys];
  }

  #take(requirements: Requirements | undefined, issues: readonly RequirementIssue[]): void {
    this.#requirements = requirements;
    this.#issues = issues;
    for (const known of [this.#locked, this.#violations, this.#governanceRules, this.#configRules]) known.clear();
    for (const issue of issues) this.#complain(formatRequirementIssue(issue));
    for (const [path, rule] of requirements?.rules ?? []) {
      if (isGovernancePath(path)) this.#takeGovernanceRule(path, rule);
      else this.#configRules.set(path, rule);
    }
    const { adminGates = {}, computerUse, conversationModes, locked = [] } = requirements ?? {};
    for (const pattern of locked) this.#locked.add(pattern);
    this.#lockOnlyPatterns = locked.filter((pattern) => !isGovernancePath(pattern));
    if (computerUse) this.#locked.add(COMPUTER_USE_LOCK_KEY);
    for (const name of Object.keys(adminGates)) {
      if (ADMIN_GATE_IDS.some((gate) => gate === name)) continue;
      this.#complain(t('企业策略里的能力开关「{p0}」无法识别，已忽略', { p0: name }));
    }
    const wanted = conversationModes?.default;
    const used = conversationModes && defaultOf(conversationModes);
    if (wanted && used && wanted !== used) {
      const modes = { p0: wanted, p1: used };
      this.#complain(t('企业策略的默认会话权限档「{p0}」不在允许范围内，已改用「{p1}」', modes));
    }
  }

  #takeGovernanceRule(path: string, rule: RequirementRule): void {
    if (isPattern(path)) {
      this.#complain(t('企业策略里的规则「{p0}」写法不对，已忽略', { p0: path }));
      return;
    }
    this.#locked.add(path);
    if ('set' in rule) this.#governanceRules.set(path, rule.set);
    else this.#complain(t('企业策略里的规则「{p0}」写法不对，这一项已锁定为当前值，本机不能修改', { p0: path }));
  }

  /** Said once; the newest are kept. */
  #complain(message: string): void {
    this.#violations.delete(message);
    this.#violations.add(message);
    const [oldest] = this.#violations;
    if (this.#violations.size > MAX_VIOLATIONS && oldest !== undefined) this.#violations.delete(oldest);
  }
}

/** Nothing allowed means that agents may only read. */
function modesOf({ allowed }: ConversationModeRule): readonly ConversationMode[] {
  const modes = ALL_CONVERSATION_MODES.filter((mode) => allowed?.includes(mode) ?? true);
  return modes.length > 0 ? modes : ['ask'];
}

function defaultOf(rule: ConversationModeRule): ConversationMode {
  const allowed = modesOf(rule);
  const usual = [rule.default, ...usualModes, ...allowed].find((mode) => mode && allowed.includes(mode));
  return usual ?? 'ask';
}
