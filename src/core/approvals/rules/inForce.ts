// All command rules together: the company's, the user's own, and those of a project that the user has trusted. Whoever judges
// commands asks here. A source that can't be read says so among the errors; its bans hold as far as they are known.

import { sha256Hex } from '../../../base/digest.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { audit } from '../../../base/log/auditTrail.ts';
import { isRecord, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type {
  ExecPolicyAppendPrefixResult,
  ExecPolicyState,
  ProjectExecPolicyDto,
} from '../../../bridge/requests/commandRules.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import type { Governance } from '../../governance/governance.ts';
import { BUILTIN_CONFIRM_RULES } from '../call/alwaysConfirm.ts';
import type { PrefixRuleRequest } from '../gate/effectiveDecision.ts';
import { type EnterpriseRules, readEnterprise } from './companyRules.ts';
import { ruleMatchesCommand } from './match.ts';
import { broadPrefixReason, normalizePrefix, prefixRule } from './prefixRule.ts';
import { ProjectRules, type TrustOutcome } from './projectRules.ts';
import { type ExecPolicyRule, EXEC_POLICY_LIMITS as LIMITS } from './rule.ts';
import { UserRules, waitIn } from './userRules.ts';
import { validateExecPolicyRules } from './validate.ts';

export interface ExecPolicyNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly governance: Pick<Governance, 'getGovernanceOverride' | 'onChange'>;
  /** The user's rules have mistakes: what is wrong, in sentences for people. */
  readonly onDamaged?: (errors: readonly string[]) => void;
}

/** A rule as an agent gets it that judges commands by itself. */
export interface SyncRule extends Pick<ExecPolicyRule, 'id' | 'pattern' | 'decision' | 'justification'> {
  readonly source: 'enterprise' | 'local';
}

const MAX_SCRIPTS = 32;
const MAX_READABLE_ID = 100;

export class ExecPolicy {
  readonly #needs: ExecPolicyNeeds;
  readonly #user: UserRules;
  readonly #projects: ProjectRules;
  readonly #listeners = new Set<(reason: string) => void>();
  /** All that ever came from the company: a rule may be asked about after the policy has changed. */
  readonly #companyRules = new WeakSet<ExecPolicyRule>();
  #company: EnterpriseRules | undefined;
  /** One list for the same rules, since whoever judges by it keeps an index of it. */
  readonly #joined = new WeakMap<
    readonly ExecPolicyRule[],
    WeakMap<readonly ExecPolicyRule[], readonly ExecPolicyRule[]>
  >();

  constructor(needs: ExecPolicyNeeds) {
    this.#needs = needs;
    this.#user = new UserRules(needs.scope, (errors) => needs.onDamaged?.(errors));
    this.#projects = new ProjectRules(needs.scope);
    needs.governance.onChange(() => {
      this.#company = undefined;
      this.#tell('company');
    });
  }

  readEnterprise(): EnterpriseRules {
    if (!this.#company) {
      this.#company = readEnterprise(this.#needs.governance);
      for (const rule of this.#company.rules) this.#companyRules.add(rule);
    }
    return this.#company;
  }

  /** In force in every folder: the company's come first. */
  rulesEverywhere(): readonly ExecPolicyRule[] {
    const { rules, ignoreLocalRules } = this.readEnterprise();
    return ignoreLocalRules ? rules : this.#join(rules, this.#user.readUserPolicy().rules);
  }

  /** With those of the folder's project, if it is trusted. */
  async getExecPolicyRules(workingDirectory?: string): Promise<readonly ExecPolicyRule[]> {
    const everywhere = this.rulesEverywhere();
    if (!workingDirectory || this.isIgnoringLocalExecRules()) return everywhere;
    const project = await this.#projects.readProjectExecPolicy(workingDirectory).catch(() => undefined);
    return project?.trusted && project.rules.length > 0 ? [...everywhere, ...project.rules] : everywhere;
  }

  getExecPolicyState(): ExecPolicyState {
    const user = this.#user.readUserPolicy();
    const company = this.readEnterprise();
    const { ignoreLocalRules, rulesLocked } = company;
    const seconds = this.getApprovalTimeoutSeconds();
    const isWaitLocked = this.#isDecided('approval.timeoutSeconds');
    const isCompanys = company.rules.length > 0 || ignoreLocalRules || rulesLocked;
    return {
      rules: this.rulesEverywhere(),
      errors: [...user.errors, ...company.errors],
      autoReview: this.isAutoReviewEnabled(),
      ...(this.#isDecided('approval.autoReview') && { autoReviewLocked: true as const }),
      ...(isCompanys && { localRules: user.rules, enterpriseRules: company.rules, ignoreLocalRules, rulesLocked }),
      ...((seconds !== undefined || isWaitLocked) && {
        approvalTimeoutSeconds: seconds,
        approvalTimeoutLocked: isWaitLocked,
      }),
      version: this.execPolicySyncVersion(),
    };
  }

  /** For an agent that judges by itself. What only holds for unchanged scripts it has to ask about. */
  getExecPolicySyncRules(): readonly SyncRule[] {
    const company = this.readEnterprise();
    const own = company.ignoreLocalRules ? [] : this.#user.readUserPolicy().rules;
    return [
      ...company.rules.map(syncRule('enterprise')),
      ...own.filter(({ scripts }) => scripts === undefined).map(syncRule('local')),
      // Nobody can spare these questions, so they don't count as the user's.
      ...BUILTIN_CONFIRM_RULES.map(syncRule('enterprise')),
    ];
  }

  /** Changes with the rules in force. */
  execPolicySyncVersion(): string {
    return sha256Hex(JSON.stringify(this.rulesEverywhere())).slice(0, 16);
  }

  isEnterpriseExecRule(rule: ExecPolicyRule): boolean {
    return this.#companyRules.has(rule);
  }

  /** Whether people may have rules of their own. */
  mayAddRules(): boolean {
    const { rulesLocked, ignoreLocalRules } = this.readEnterprise();
    return !rulesLocked && !ignoreLocalRules;
  }

  isIgnoringLocalExecRules(): boolean {
    return this.readEnterprise().ignoreLocalRules;
  }

  isAutoReviewEnabled(): boolean {
    const { value } = this.#needs.governance.getGovernanceOverride('approval.autoReview');
    return typeof value === 'boolean' ? value : this.#user.readUserPolicy().autoReview;
  }

  /** How long an agent waits for an answer; nothing when its own limit holds. */
  getApprovalTimeoutSeconds(): number | undefined {
    const { value } = this.#needs.governance.getGovernanceOverride('approval.timeoutSeconds');
    return waitIn(value) ?? this.#user.readUserPolicy().approvalTimeoutSeconds;
  }

  /** Saves the user's rules, or nothing: then the errors say why. */
  setExecPolicyState({ localRules, autoReview }: { localRules?: unknown; autoReview?: unknown }, actor: string) {
    const user = this.#user.readUserPolicy();
    const refused = (...errors: readonly string[]): ExecPolicyState => ({ ...this.getExecPolicyState(), errors });
    const { rules, errors } = validateExecPolicyRules(named(localRules ?? user.rules), { checkExamples: true });
    if (errors.length > 0) return refused(...errors);
    const isChanged = JSON.stringify(rules) !== JSON.stringify(user.rules);
    if (isChanged && this.readEnterprise().rulesLocked) return refused(this.#refuseLocked('execPolicy.save', actor));
    const isReviewed = this.#isDecided('approval.autoReview') ? user.autoReview : autoReview === true;
    try {
      this.#user.save(rules, isReviewed);
    } catch (error) {
      return refused(t('保存失败：{p0}', { p0: userFacingError(error, t('请检查磁盘空间或文件权限后重试')) }));
    }
    audit({ actor, action: 'execPolicy.save', result: 'ok', subject: String(rules.length) });
    this.#tell('save');
    return this.getExecPolicyState();
  }

  /** From now on commands that begin like this run unasked, as long as their scripts stay the same. */
  appendAllowPrefixRule(request: PrefixRuleRequest): ExecPolicyAppendPrefixResult {
    // Whoever didn't look at the scripts allows only commands that run none.
    const { prefix, command, actor, scripts = '' } = request;
    const refused = (code: string, message: string) => ({ ok: false, code, message });
    if (!this.mayAddRules()) return refused('locked', this.#refuseLocked('execPolicy.appendPrefix', actor));
    const pattern = normalizePrefix(prefix);
    if (!pattern) return refused('invalid-prefix', t('命令前缀缺失或超出长度限制'));
    const isTooBroad = broadPrefixReason(pattern);
    if (isTooBroad !== undefined) return refused('too-broad', isTooBroad);
    if (!ruleMatchesCommand(prefixRule(pattern, ''), command)) {
      return refused('no-match', t('「{p0}」不是这条命令的开头', { p0: pattern.join(' ') }));
    }
    const { rules, errors, autoReview } = this.#user.readUserPolicy();
    // What can't be read now may hold bans.
    if (errors[0] !== undefined) return refused('damaged', errors[0]);

    const same = rules.find((rule) => rule.decision === 'allow' && rule.pattern.join('\0') === pattern.join('\0'));
    const isKnown = same && (same.scripts === undefined || same.scripts.includes(scripts));
    if (isKnown) return { ok: true, duplicate: true, rule: same };
    if (!same && rules.length >= LIMITS.maxRules) {
      return refused('too-many', t('命令规则最多 {max} 条', { max: LIMITS.maxRules }));
    }
    const rule: ExecPolicyRule = {
      ...(same ?? prefixRule(pattern, freeId(pattern, new Set(rules.map(({ id }) => id))))),
      scripts: [...(same?.scripts ?? []), scripts].slice(-MAX_SCRIPTS),
    };
    this.#user.save(same ? rules.map((other) => (other === same ? rule : other)) : [...rules, rule], autoReview);
    audit({ actor, action: 'execPolicy.appendPrefix', result: 'ok', subject: pattern.join(' ') });
    this.#tell('append-prefix');
    return { ok: true, rule };
  }

  readProjectExecPolicy(workingDirectory: unknown): Promise<ProjectExecPolicyDto> {
    return this.#projects.readProjectExecPolicy(workingDirectory);
  }

  async trustProjectExecPolicy(filePath: unknown, contentHash: unknown, actor?: string): Promise<TrustOutcome> {
    const outcome = await this.#projects.trustProjectExecPolicy(filePath, contentHash, actor);
    if (outcome.ok) this.#tell('project-trust');
    return outcome;
  }

  /** Told why. Gives the function that ends it. */
  onExecPolicyChanged(listener: (reason: string) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #isDecided(key: string): boolean {
    const { locked, hasValue } = this.#needs.governance.getGovernanceOverride(key);
    return locked || hasValue;
  }

  #refuseLocked(action: string, actor: string): string {
    audit({ actor, action, result: 'deny', source: 'requirements' });
    return t('命令规则由企业策略管理，不能在本机修改');
  }

  #join(first: readonly ExecPolicyRule[], second: readonly ExecPolicyRule[]): readonly ExecPolicyRule[] {
    if (first.length === 0) return second;
    const lists = this.#joined.get(first) ?? new WeakMap();
    this.#joined.set(first, lists);
    const joined = lists.get(second) ?? [...first, ...second];
    lists.set(second, joined);
    return joined;
  }

  #tell(reason: string): void {
    for (const listener of [...this.#listeners]) listener(reason);
  }
}

const syncRule =
  (source: SyncRule['source']) =>
  ({ id, pattern, decision, justification }: ExecPolicyRule): SyncRule => ({
    id,
    pattern,
    decision,
    ...(justification && { justification }),
    source,
  });

/** New rules come without an id. */
function named(rules: unknown): unknown {
  if (!Array.isArray(rules)) return rules;
  const taken = new Set(rules.map((rule) => text(record(rule).id)));
  return rules.map((rule) => {
    if (!isRecord(rule) || text(rule.id)) return rule;
    const id = freeId(list(rule.pattern).map(String), taken);
    taken.add(id);
    return { ...rule, id };
  });
}

/** Readable, and without blanks, at which a sentence that names it would end. */
function freeId(pattern: readonly string[], taken: ReadonlySet<string>): string {
  const plain = pattern.join('-').replace(/\s+/g, '-').slice(0, MAX_READABLE_ID);
  let id = plain;
  for (let count = 2; taken.has(id); count++) id = `${plain}-${count}`;
  return id;
}
