// Answers for a tool call whether it runs at once, a person must confirm it, or it is refused. Command rules come first,
// then the dangerous actions that no setting can spare, then the automation level, then a small table of rules.
// It also keeps the queue of permission requests that wait for a person, in memory only.

import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { resolve } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { isPathInside } from '../../base/files/insideRoot.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { EngineApproval } from '../../bridge/requests/approvals.ts';
import type { ReadOnlySubpaths } from '../governance/requirementFields.ts';
import { assessToolCall, type ToolCallAssessment } from './call/assess.ts';
import { globMatch } from './call/descriptors.ts';
import { namesOwnData, USES_OWN_DATA, wordsOf } from './call/ownData.ts';
import { hasUnsafeShellSyntax } from './command/fragments.ts';
import { MAY_ONLY_READ, readOnlyPatternFor, readOnlyReason } from './gate/readOnlyPaths.ts';
import { type ApprovalLevel, maxLevel } from './levels.ts';
import { type AutomationLevel, automationOfMode, type ConversationMode } from './modes.ts';
import type { ExecPolicyDecision, ExecPolicyRule } from './rules/rule.ts';
import { isFileEdit, mayRunInReadOnlyChat } from './toolNames.ts';
import { editsOnlyInside, folderNamedBy } from './workingFolder.ts';

/**
 * One row of the table that decides when neither a command rule nor a danger has settled the call.
 * The first row that matches wins, so position matters as much as content.
 */
export interface ApprovalRule {
  readonly id: string;
  /** Matched against descriptors such as "Bash(rm -rf build)"; "*" stands for any text. */
  readonly pattern: string;
  /**
   * A rule with "auto" is matched against a separate set of descriptors, see `#tableLevel`.
   */
  readonly level: ApprovalLevel;
  /**
   * A text key or plain text; `getRules` translates it on the way out.
   */
  readonly description: string;
}

/**
 * Inclusive: 512 characters pass, 513 throw.
 */
const MAX_PATTERN_LENGTH = 512;
/** They hold whole tool inputs. */
const MAX_SETTLED = 200;

/**
 * Narrow patterns must stand before broad ones. "git push origin" meets r2 and is "elevated"; were
 * r6 first, it would be "normal". In the same way r5 has to precede r7, or edits under /etc would
 * run unasked.
 */
const DEFAULT_RULES: readonly ApprovalRule[] = [
  { id: 'r1', pattern: 'Bash(rm *)', level: 'elevated', description: i18nKey('删除文件操作') },
  { id: 'r2', pattern: 'Bash(git push *)', level: 'elevated', description: i18nKey('Git 推送') },
  { id: 'r3', pattern: 'Bash(git reset *)', level: 'elevated', description: i18nKey('Git 重置') },
  { id: 'r4', pattern: 'Bash(npm publish *)', level: 'elevated', description: i18nKey('发布包') },
  { id: 'r5', pattern: 'Edit(/etc/*)', level: 'elevated', description: i18nKey('修改系统文件') },
  { id: 'r6', pattern: 'Bash(*)', level: 'normal', description: i18nKey('Shell 命令') },
  { id: 'r7', pattern: 'Edit(*)', level: 'auto', description: i18nKey('编辑文件') },
  { id: 'r8', pattern: 'terminal(*)', level: 'normal', description: i18nKey('终端命令') },
  { id: 'r9', pattern: 'execute_command(*)', level: 'normal', description: i18nKey('执行命令') },
  { id: 'r10', pattern: 'run_command(*)', level: 'normal', description: i18nKey('运行命令') },
];

/**
 * The full verdict on one call. `level` is filled in for denied calls too, so a caller that may
 * run things has to look at `denied` first.
 */
export interface ApprovalEvaluation {
  readonly level: ApprovalLevel;
  /** The call must not run at all. */
  readonly denied: boolean;
  /**
   * Already translated, unlike `alwaysConfirmReasons`.
   */
  readonly reason: string;
  /**
   * Left out rather than set to false. It can accompany a call that a command rule forbids, so it
   * doesn't imply that a confirmation would help.
   */
  readonly alwaysConfirm?: true;
  /** Source texts. */
  readonly alwaysConfirmReasons: readonly string[];
  readonly subjects: ToolCallAssessment['subjects'];
  /** The command rule that decided. */
  readonly policy?: {
    readonly ruleId: string;
    readonly decision: ExecPolicyDecision;
    readonly justification?: string;
    readonly segment?: string;
  };
}

/**
 * Without `cwd`, edits aren't tested for leaving a folder, and relative paths are taken from "/"
 * when protected places are looked for.
 */
export interface EvaluationOptions {
  /** In place of the level for the whole application. */
  readonly level?: AutomationLevel;
  /** The folder that the call works in: edits outside it are asked about. */
  readonly cwd?: string;
}

/**
 * What remains once mode and attendance are applied; the subjects and the deciding command rule
 * are dropped.
 */
export type ModeEvaluation = Pick<ApprovalEvaluation, 'level' | 'denied' | 'reason' | 'alwaysConfirm'>;

/** The engine adds the rest. */
type EngineApprovalParams = Omit<EngineApproval, 'id' | 'status' | 'createdAt' | 'resolvedAt' | 'resolvedBy'>;

export interface ApprovalEngineEvents {
  'approval:pending': [EngineApproval];
  'approval:approved': [EngineApproval];
  'approval:rejected': [EngineApproval];
  'automation-level-changed': [AutomationLevel];
}

/**
 * Judging and queueing are independent: `evaluate` queues nothing and `submit` judges nothing, so
 * the caller links the two. Rules and queue are replaced by new arrays on each change, not altered
 * in place, so the array passed to the constructor stays as it was.
 */
export class ApprovalEngine extends EventEmitter<ApprovalEngineEvents> {
  /**
   * When undefined, the check for the application's own data is skipped.
   */
  readonly #ownFolder: string | undefined;
  #rules: readonly ApprovalRule[];
  /**
   * In order of submission; settling a request keeps its place.
   */
  #queue: readonly EngineApproval[] = [];
  /**
   * Used when an evaluation brings no level of its own.
   */
  #automationLevel: AutomationLevel = 'full-auto';
  #execPolicyProvider: () => readonly ExecPolicyRule[] = () => [];
  #readOnlyPaths: () => ReadOnlySubpaths | undefined = () => undefined;

  /** `ownFolder` holds the application's own data. */
  constructor(rules: readonly ApprovalRule[] = DEFAULT_RULES, ownFolder?: string) {
    super();
    this.#rules = rules;
    this.#ownFolder = ownFolder;
  }

  /**
   * The event fires even when the level stays the same. It comes after the assignment, so a
   * listener that reads the level gets the new one.
   */
  setAutomationLevel(level: AutomationLevel): void {
    this.#automationLevel = level;
    this.emit('automation-level-changed', level);
  }

  getAutomationLevel(): AutomationLevel {
    return this.#automationLevel;
  }

  /** Asked at every evaluation. */
  setExecPolicyProvider(provider: () => readonly ExecPolicyRule[]): void {
    this.#execPolicyProvider = provider;
  }

  /** Where agents may only read. Asked at every evaluation. */
  setReadOnlyPathsProvider(provider: () => ReadOnlySubpaths | undefined): void {
    this.#readOnlyPaths = provider;
  }

  /**
   * The order of the returns is the ranking: the first judgement that applies ends the method, and
   * later ones can't soften it. A dangerous command that an allowing rule names is therefore still
   * confirmed by a person.
   */
  evaluate(toolName: string, toolInput: unknown, options: EvaluationOptions = {}): ApprovalEvaluation {
    const level = options.level ?? this.#automationLevel;
    const { untouchable, ...call } = this.#assess(toolName, toolInput, options.cwd);
    const { decision, rule, segment } = call.policy;
    const isDangerous = call.highRisk.length > 0;
    // Filled whenever a command rule matched, even if a danger or a read-only place then settles
    // the call.
    const policy = rule && decision && { ruleId: rule.id, decision, justification: rule.justification, segment };
    const found = { subjects: call.subjects, alwaysConfirmReasons: call.highRisk, ...(policy && { policy }) };
    const asked = (needed: ApprovalLevel, reason: string) => ({ ...found, level: needed, denied: false, reason });

    // Comes before the danger check, which would turn the refusal into a question that a person
    // could answer with yes.
    if (decision === 'forbidden') {
      const alwaysConfirm = isDangerous && { alwaysConfirm: true as const };
      return { ...found, ...alwaysConfirm, level: 'elevated', denied: true, reason: forbiddenReason(rule) };
    }
    // A place that refuses writes also adds an entry to `highRisk`, so this has to precede the
    // danger check; otherwise the call would merely be asked about.
    if (untouchable !== undefined) {
      return { ...found, level: 'elevated', denied: true, reason: readOnlyReason(untouchable) };
    }
    if (isDangerous) return { ...asked('elevated', dangerReason(call.highRisk)), alwaysConfirm: true };
    // Concerns file edits with a known working folder; commands are left to the other judgements.
    const leavesFolder =
      options.cwd !== undefined &&
      isFileEdit(toolName) &&
      !editsOnlyInside(options.cwd, { toolName, toolInput, subjects: call.subjects });
    // "full-auto" skips the table and with it `leavesFolder`, so an edit outside the folder isn't
    // asked about there.
    const tableLevel = level === 'full-auto' ? 'auto' : this.#tableLevel(call, level, leavesFolder);
    // A prompting rule can raise but not lower: "auto" becomes "normal", "elevated" stays.
    if (decision === 'prompt') return asked(maxLevel(tableLevel, 'normal'), promptReason(rule));
    // Overrides the table, so a command that "Bash(*)" would ask about runs. Under "strict" the
    // rule is passed over and the table's level stands.
    if (decision === 'allow' && level !== 'strict') return asked('auto', t('命令策略已允许'));
    if (tableLevel === 'auto') return asked('auto', t('当前模式下无需确认'));
    return asked(tableLevel, t('按规则需要确认（{p0}）', { p0: tableLevel }));
  }

  /** A forbidden call gives "elevated": whoever must tell it apart asks `evaluate`. */
  check(toolName: string, toolInput: unknown, options: EvaluationOptions = {}): ApprovalLevel {
    return this.evaluate(toolName, toolInput, options).level;
  }

  /** Unattended, nobody can be asked: only what the patterns name runs, all else is skipped. */
  checkForMode(
    mode: ConversationMode,
    toolName: string,
    toolInput: unknown,
    { unattended, cwd }: { unattended?: { preauthorized: readonly string[] }; cwd?: string } = {},
  ): ModeEvaluation {
    // The mode fixes the level, so the one set for the whole application doesn't count here.
    const evaluation = this.evaluate(toolName, toolInput, { level: automationOfMode(mode), cwd });
    const { level, denied, reason, alwaysConfirm, alwaysConfirmReasons } = evaluation;
    // "elevated" keeps a caller that looks at nothing but the level from running a refused call.
    const refused = (why: string): ModeEvaluation => ({ level: 'elevated', denied: true, reason: why });

    if (denied) return { level, denied, reason, alwaysConfirm };
    // Stands before the list, so "Bash(rm *)" on it doesn't let "rm -rf /" run unattended.
    if (alwaysConfirm) {
      const judged = unattended ? refused(unattendedDangerReason(alwaysConfirmReasons)) : { level, denied, reason };
      return { ...judged, alwaysConfirm };
    }
    // Both outcomes are final, "auto" or refused, so an unattended run can't end up waiting for an
    // answer.
    if (unattended) {
      return isPreauthorized(toolName, toolInput, unattended.preauthorized, cwd)
        ? { level: 'auto', denied: false, reason: t('已在无人值守预授权清单内') }
        : refused(t('无人值守任务只执行预授权动作；这一条不在清单里，已跳过（不是失败）'));
    }
    // The tool's name decides and the computed level is ignored: a reading tool runs even if the
    // table would ask.
    if (mode === 'ask') {
      return mayRunInReadOnlyChat(toolName)
        ? { level: 'auto', denied: false, reason: t('只读模式：读取类操作放行') }
        : refused(t('只读模式：不执行任何写入或命令'));
    }
    return { level, denied, reason };
  }

  submit(params: EngineApprovalParams): EngineApproval {
    const id = `approval_${randomUUID().slice(0, 12)}`;
    // The engine's own fields come after the spread, so they win over whatever the caller's object
    // holds.
    const request: EngineApproval = { ...params, id, status: 'pending', createdAt: Date.now() };
    const settled = this.#queue.filter(({ status }) => status !== 'pending');
    // Everything but the last 200 settled requests: with 201 the oldest goes, with 200 or fewer
    // nothing does. Pending ones aren't in this list and so survive however old they are.
    const outdated = new Set(settled.slice(0, -MAX_SETTLED));
    this.#queue = [...this.#queue.filter((entry) => !outdated.has(entry)), request];
    // The request is queued by now, so a listener may settle it at once. The object returned below
    // then still says "pending", because settling creates a new one.
    this.emit('approval:pending', request);
    return request;
  }

  /** Nothing when no pending request has the id. */
  approve(id: string, by: string): EngineApproval | undefined {
    return this.#resolve(id, by, 'approved');
  }

  reject(id: string, by: string): EngineApproval | undefined {
    return this.#resolve(id, by, 'rejected');
  }

  getPending(): readonly EngineApproval[] {
    return this.#queue.filter(({ status }) => status === 'pending');
  }

  /**
   * A copy, so changing the returned array doesn't disturb the queue.
   */
  getAll(): readonly EngineApproval[] {
    return [...this.#queue];
  }

  /**
   * Translates at each call and returns copies; the stored rules keep their keys.
   */
  getRules(): readonly ApprovalRule[] {
    return this.#rules.map((rule) => ({ ...rule, description: t(rule.description) }));
  }

  /** Wins over the rules that are there. */
  addRule(rule: ApprovalRule): void {
    // Checked first, so a refused pattern leaves the table as it was.
    requirePattern(rule.pattern);
    this.#rules = [rule, ...this.#rules];
  }

  /**
   * Searches among pending requests alone, so a request gets one outcome and one event; a second
   * answer or an unknown id yields undefined.
   */
  #resolve(id: string, by: string, status: 'approved' | 'rejected'): EngineApproval | undefined {
    const pending = this.getPending().find((request) => request.id === id);
    if (!pending) return undefined;
    const resolved: EngineApproval = { ...pending, status, resolvedAt: Date.now(), resolvedBy: by };
    // Swapped by identity at the same position, so trimming in `submit` goes by order of
    // submission, not by time of answer.
    this.#queue = this.#queue.map((request) => (request === pending ? resolved : request));
    this.emit(`approval:${status}`, resolved);
    return resolved;
  }

  /**
   * Adds to the general assessment what depends on this engine's setup: use of the application's
   * own data and writes to read-only places.
   */
  #assess(toolName: string, toolInput: unknown, cwd = '/'): ToolCallAssessment & { readonly untouchable?: string } {
    const call = assessToolCall(toolName, toolInput, this.#execRules());
    const { highRisk, subjects } = call;
    const usesOwnData = this.#ownFolder !== undefined && namesOwnData(wordsOf(subjects), cwd, this.#ownFolder);
    // Asked once per call, so the patterns and `onMatch` come from the same answer.
    const readOnly = this.#readOnlyPaths();
    // A call may name its own folder, so relative paths are tried from both: with `cwd` "/work"
    // and a named "sub" these are "/work" and "/work/sub". Without a named folder both are `cwd`.
    const naming = { toolName, subjects, targets: [], folders: [cwd, resolve(cwd, folderNamedBy(toolInput) ?? '.')] };
    const place = readOnly && readOnlyPatternFor(naming, readOnly);
    // A read-only place makes the call high risk in either case; `untouchable` is added just for
    // "deny" and turns the question into a refusal.
    return {
      ...call,
      highRisk: [...highRisk, ...(usesOwnData ? [USES_OWN_DATA] : []), ...(place === undefined ? [] : [MAY_ONLY_READ])],
      ...(place !== undefined && readOnly?.onMatch === 'deny' && { untouchable: place }),
    };
  }

  /** Rules that can't be read count as none: the other judgements remain. */
  #execRules(): readonly ExecPolicyRule[] {
    try {
      const rules = this.#execPolicyProvider();
      // A provider that returns something other than an array, such as a promise, counts as having
      // no rules.
      return Array.isArray(rules) ? rules : [];
    } catch {
      return [];
    }
  }

  /** The highest level of all that the call does. */
  #tableLevel(call: ToolCallAssessment, level: AutomationLevel, leavesFolder: boolean): ApprovalLevel {
    // Judges one part of the call. `at` finds the group in `allowGroups` that belongs to the same
    // part; where there is none, the empty list keeps a rule with "auto" from matching.
    const levelOf = (descriptors: readonly string[], at: number): ApprovalLevel => {
      const rule = this.#rules.find((one) =>
        matchesAny(one.pattern, one.level === 'auto' ? (call.allowGroups[at] ?? []) : descriptors),
      );
      // Outside "strict", a part that no rule names needs no confirmation.
      if (level !== 'strict') return rule?.level ?? 'auto';
      // "strict" moves each answer up a step except an explicit "auto": no rule gives "normal",
      // and a rule with "normal" gives "elevated".
      if (!rule) return 'normal';
      return rule.level === 'auto' ? 'auto' : 'elevated';
    };
    // Starting at "normal" for an edit that leaves the folder makes that the least result. For "ls
    // && git reset HEAD~1" the parts give "normal" and "elevated", so the call is "elevated".
    return call.descGroups.map(levelOf).reduce(maxLevel, leavesFolder ? 'normal' : 'auto');
  }
}

const matchesAny = (pattern: string, descriptors: readonly string[]): boolean =>
  descriptors.some((descriptor) => globMatch(pattern, descriptor));

/**
 * Each part of the call must be covered by some pattern, though different parts may be covered by
 * different ones. "npm test && curl x.example" fails on its second part if just "Bash(npm test*)"
 * is listed.
 */
function isPreauthorized(
  toolName: string,
  toolInput: unknown,
  preauthorized: readonly string[],
  folder: string | undefined,
): boolean {
  // Blank entries are dropped and so authorize nothing.
  const patterns = preauthorized.filter((pattern) => pattern.trim() !== '');
  const { allowGroups, subjects } = assessToolCall(toolName, toolInput);
  // The same words mean something else in another folder.
  const start = folderNamedBy(toolInput);
  // A folder named by the call must lie inside the task's folder. If that one isn't known, naming
  // any folder is enough to refuse.
  if (start !== undefined && (folder === undefined || !isPathInside(folder, resolve(folder, start)))) return false;
  // A star for further words lets no output be written anywhere.
  const redirects = subjects.some(({ category, text }) => category === 'command' && hasUnsafeShellSyntax(text));
  // Once a command redirects, a pattern has to contain < or > itself to count. "Bash(npm test*)"
  // thus doesn't cover "npm test > a.sh", though the star would match it.
  const speaksFor = (pattern: string, group: readonly string[]) =>
    matchesAny(pattern, group) && (!redirects || /[<>]/.test(pattern));
  // `every` is true for an empty list, so without the length check a call that yields no groups
  // would run.
  return allowGroups.length > 0 && allowGroups.every((group) => patterns.some((pattern) => speaksFor(pattern, group)));
}

/** Throws unless it can be a rule's pattern. */
export function requirePattern(pattern: unknown): asserts pattern is string {
  if (typeof pattern === 'string' && pattern.trim() !== '' && pattern.length <= MAX_PATTERN_LENGTH) return;
  throw new CodedError('INVALID_APPROVAL_RULE', t('审批规则 pattern 无效: {p0}', { p0: String(pattern) }));
}

type DecidingRule = Pick<ExecPolicyRule, 'id' | 'justification'> | undefined;

/**
 * An empty justification counts as none, and the rule's id is shown in its place.
 */
export const forbiddenReason = (rule: DecidingRule): string =>
  rule?.justification
    ? t('命令策略禁止执行：{p0}', { p0: rule.justification })
    : t('命令策略禁止执行（规则 {p0}）', { p0: rule?.id });

const promptReason = (rule: DecidingRule): string =>
  rule?.justification
    ? t('命令策略要求确认：{p0}', { p0: rule.justification })
    : t('命令策略要求确认（规则 {p0}）', { p0: rule?.id });

/**
 * Reasons arrive as source texts and are translated one by one; the separator is translated too.
 */
const joined = (reasons: readonly string[]) => reasons.map((reason) => t(reason)).join(t('、'));

export const dangerReason = (reasons: readonly string[]): string =>
  t('高危动作（{p0}）任何模式下都需要人工确认', { p0: joined(reasons) });

const unattendedDangerReason = (reasons: readonly string[]): string =>
  t('高危动作（{p0}）在无人值守时不执行，需人工在场确认', { p0: joined(reasons) });
