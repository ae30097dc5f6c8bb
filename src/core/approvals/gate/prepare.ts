// Whether an ask is settled without a person, and if not, what its card may offer. The first thing that applies counts:
// a forbidding rule, a permission given a moment ago for the same call, what must be confirmed every time, and only then
// whatever spares the question.

import { resolve } from 'node:path';
import { type Loose, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ReadOnlySubpaths } from '../../governance/requirementFields.ts';
import { OPAQUE_COMMAND_REASON } from '../call/alwaysConfirm.ts';
import { assessToolCall, type ToolCallAssessment } from '../call/assess.ts';
import { approvalKindKey } from '../call/grantKey.ts';
import { USES_OWN_DATA } from '../call/ownData.ts';
import { analyzeCommand } from '../command/analyze.ts';
import { type ApprovalLevel, maxLevel } from '../levels.ts';
import { automationOfMode, type ConversationMode } from '../modes.ts';
import { forbiddenReason } from '../ruleEngine.ts';
import { ruleMatchesCommand } from '../rules/match.ts';
import { broadPrefixReason, normalizePrefix, prefixFor, prefixRule } from '../rules/prefixRule.ts';
import type { ExecPolicyRule } from '../rules/rule.ts';
import { isReadOnlyToolName, isShellTool } from '../toolNames.ts';
import { workflowScopeOf } from '../workflowScope.ts';
import { editsOnlyInside, folderNamedBy } from '../workingFolder.ts';
import { type ApprovalSource, type CheckedAsk, MAX_FILE_CHANGES, type ReviewMode } from './ask.ts';
import type { SessionMemory } from './grants.ts';
import { inputTextOf, type JustApprovedCalls, type Road } from './justApproved.ts';
import { namedFiles } from './namedFiles.ts';
import { MAY_ONLY_READ, readOnlyPatternFor, readOnlyReason } from './readOnlyPaths.ts';
import { reviewedSubject, SUBJECT_MAX } from './reviewPrompt.ts';
import type { FoundScripts } from './scripts.ts';

export interface Preparation {
  readonly road: Road;
  readonly level: ApprovalLevel;
  /** Under which a grant is remembered, and for whom: the conversation, else the session. */
  readonly grantKey: string;
  readonly sessionKey?: string;
  readonly rememberable: boolean;
  /** The call is dangerous: no grant, no rule and no model spares the question. */
  readonly alwaysConfirm: boolean;
  /** Source texts. */
  readonly alwaysConfirmReasons: readonly string[];
  /** The files behind the links that the call names. */
  readonly linkTargets: readonly string[];
  /** The user or a rule wants to be asked about such calls. */
  readonly userRequired: boolean;
  readonly askingRule?: ExecPolicyRule;
  /** Of a shell call that runs a single command. */
  readonly command?: string;
  /** The beginning of it that could be allowed from now on. */
  readonly suggestedPrefix?: readonly string[];
  /** The digest of the scripts that the call runs. */
  readonly scripts: string;
  readonly reviewMode: ReviewMode;
  readonly cwd?: string;
  /** The arguments as they were judged. */
  readonly toolInput?: Loose;
  /** One text for the same arguments. */
  readonly inputText?: string;
}

export interface Outcome {
  readonly approved: boolean;
  readonly reason: string;
  /** "requirements" when the company's policy decided. */
  readonly source?: string;
}

export interface Asker {
  readonly conversationId?: string;
  readonly sessionId?: string;
}

export interface PreparationOptions {
  /** The command rules in force for a working folder. */
  readonly getRules: (cwd?: string) => readonly ExecPolicyRule[] | Promise<readonly ExecPolicyRule[]>;
  readonly isEnterpriseRule: (rule: ExecPolicyRule) => boolean;
  /** Whether people may have rules of their own; true unless it says otherwise. */
  readonly mayAddRules?: () => boolean;
  /** The mode that a person chose for the conversation or session. */
  readonly conversationMode: (asker: Asker) => ConversationMode | undefined;
  /** Files that the user gave the employee: it reads them unasked. */
  readonly givenFiles?: (asker: Asker) => readonly string[];
  /** Where agents may only read. */
  readonly readOnlyPaths?: () => ReadOnlySubpaths | undefined;
  /** The application's own data: a person is always asked before a call uses it. */
  readonly ownFolder?: string;
  readonly now: () => number;
}

interface PreparationNeeds extends PreparationOptions {
  readonly memory: SessionMemory;
  readonly justApproved: JustApprovedCalls;
}

const USER_REQUIRED_SOURCES: readonly (ApprovalSource | undefined)[] = [
  'connector-ask',
  'site-ask',
  'exec-policy-prompt',
  'computer-use-confirm',
];

/** Without an outcome a person is asked. */
export async function prepare(
  ask: CheckedAsk,
  road: Road,
  toolInput: Loose | undefined,
  needs: PreparationNeeds,
): Promise<{ readonly preparation: Preparation; readonly outcome?: Outcome }> {
  const { toolName, subject, consequence } = ask;
  const namedFolder = folderNamedBy(toolInput);
  const cwd = ask.cwd ?? namedFolder;
  const input = toolInput ?? (isShellTool(toolName) ? { command: subject } : { subject });
  const rules = await needs.getRules(cwd);
  const named = assessToolCall(toolName, input, rules);
  // What the agent says that it will change counts like what the arguments name.
  const changed = assessToolCall(toolName, { paths: (ask.fileChanges ?? []).map(({ path }) => path) });
  const start = cwd !== undefined && namedFolder !== undefined ? [{ category: 'path', text: cwd } as const] : [];
  const subjects = [...named.subjects, ...changed.subjects, ...start];
  const files = await namedFiles({ toolName, subjects, folder: cwd, ownFolder: needs.ownFolder });
  const scripts = files.scripts.digest;
  // Some rules only allow what ran when a person said yes.
  const known = named.policy.decision ? named : assessToolCall(toolName, input, rules, scripts);
  const call = withScripts(known, files.scripts, (command) => assessToolCall(toolName, { command }, rules));
  const readOnly = needs.readOnlyPaths?.();
  const naming = {
    toolName,
    // Where a command starts is no file that it changes.
    subjects: [...named.subjects, ...changed.subjects],
    scripts: files.scripts.commands.map(({ text }) => text),
    targets: files.targets,
    folders: [cwd ?? '/', resolve(cwd ?? '/', namedFolder ?? '.')],
  };
  const untouchable = readOnly && readOnlyPatternFor(naming, readOnly);
  const ofCompany = untouchable === undefined ? [] : [MAY_ONLY_READ];
  const highRisk = [...new Set([...ofCompany, ...call.highRisk, ...changed.highRisk, ...files.highRisk])];
  const alwaysConfirm = highRisk.length > 0 || consequence?.note !== undefined;
  const userRequired = USER_REQUIRED_SOURCES.includes(ask.source) || call.policy.decision === 'prompt';
  const isAsked = alwaysConfirm || userRequired;
  const sessionKey = ask.conversationId ?? ask.sessionId;
  const command = isShellTool(toolName) ? singleCommand(call) : undefined;
  const preparation: Preparation = {
    road,
    level: maxLevel(ask.level, alwaysConfirm ? 'elevated' : userRequired ? 'normal' : 'auto'),
    // The same words mean something else in another folder, outside the sandbox, and once a link or a script has changed.
    grantKey: JSON.stringify([
      approvalKindKey(toolName, subject, { cwd }),
      namedFolder,
      isShellTool(toolName) ? Object.keys(input).filter((name) => record(input)[name] === true) : [],
      scripts,
      ...files.targets,
    ]),
    sessionKey,
    rememberable: !isAsked && sessionKey !== undefined,
    alwaysConfirm,
    alwaysConfirmReasons: highRisk,
    linkTargets: files.targets,
    userRequired,
    askingRule: call.policy.decision === 'prompt' ? call.policy.rule : undefined,
    command,
    suggestedPrefix: command === undefined || needs.mayAddRules?.() === false ? undefined : prefixOf(ask, command),
    scripts,
    reviewMode: reviewModeOf(ask, isAsked),
    cwd,
    toolInput,
    inputText: toolInput && inputTextOf(toolInput),
  };
  const denied =
    untouchable !== undefined && readOnly?.onMatch === 'deny'
      ? { approved: false, reason: readOnlyReason(untouchable), source: 'requirements' }
      : undefined;
  const isGiven =
    !userRequired && files.targets.length === 0 && readsOnly(needs.givenFiles?.(ask) ?? [], toolName, named, highRisk);
  const outcome =
    denied ??
    refusal(call, needs) ??
    refusalOfTool(ask) ??
    (isGiven ? { approved: true, reason: t('这是你发给它的文件') } : undefined) ??
    sparedQuestion(ask, toolInput, preparation, call, needs);
  return { preparation, outcome };
}

/** The application itself may keep a given file, such as a pasted picture. */
function readsOnly(
  given: readonly string[],
  toolName: string,
  { subjects }: ToolCallAssessment,
  highRisk: readonly string[],
): boolean {
  const named = subjects.filter(({ category }) => category !== 'other');
  return (
    isReadOnlyToolName(toolName) &&
    named.length > 0 &&
    named.every(({ category, text }) => category === 'path' && given.includes(text)) &&
    highRisk.every((reason) => reason === USES_OWN_DATA)
  );
}

/** A model decides nothing that a person wants to be asked about, and nothing that it can't see in full. */
function reviewModeOf(ask: CheckedAsk, isAsked: boolean): ReviewMode {
  if (ask.autoReview === 'off') return 'off';
  return isAsked || reviewedSubject(ask).length > SUBJECT_MAX ? 'advisory' : (ask.autoReview ?? 'decide');
}

/** What could be allowed from now on: as the agent proposes, if such a rule can be written. */
function prefixOf({ suggestedPrefix }: CheckedAsk, command: string): readonly string[] | undefined {
  const prefix = normalizePrefix(suggestedPrefix);
  const isUsable =
    prefix && broadPrefixReason(prefix) === undefined && ruleMatchesCommand(prefixRule(prefix, ''), command);
  return isUsable ? prefix : prefixFor(command);
}

/** Scripts are judged like the command that runs them, but can't make rules allow it. */
function withScripts(
  call: ToolCallAssessment,
  { commands, isUnreadable }: FoundScripts,
  assess: (command: string) => ToolCallAssessment,
): ToolCallAssessment {
  // Rules hold for whatever runs, but nobody need confirm that a task cleans up.
  const within = commands.map(({ text, rest }) => {
    const whole = assess(text);
    return rest === text ? whole : { ...whole, highRisk: assess(rest).highRisk };
  });
  const policies = [call, ...within].map(({ policy }) => policy);
  const strictest =
    policies.find(({ decision }) => decision === 'forbidden') ?? policies.find(({ decision }) => decision === 'prompt');
  const highRisk = [...call.highRisk, ...within.flatMap((script) => script.highRisk)];
  if (isUnreadable) highRisk.push(OPAQUE_COMMAND_REASON);
  return { ...call, highRisk, policy: strictest ?? call.policy };
}

function refusal({ policy }: ToolCallAssessment, { isEnterpriseRule }: PreparationNeeds): Outcome | undefined {
  if (policy.decision !== 'forbidden') return undefined;
  const isCompanys = policy.rule !== undefined && isEnterpriseRule(policy.rule);
  return { approved: false, reason: forbiddenReason(policy.rule), ...(isCompanys && { source: 'requirements' }) };
}

function sparedQuestion(
  ask: CheckedAsk,
  toolInput: Loose | undefined,
  preparation: Preparation,
  { policy, subjects }: ToolCallAssessment,
  needs: PreparationNeeds,
): Outcome | undefined {
  const { level, sessionKey, grantKey, inputText, road, cwd } = preparation;
  const allowed = (reason: string): Outcome => ({ approved: true, reason });
  if (sessionKey !== undefined && inputText !== undefined) {
    const call = { sessionKey, toolName: ask.toolName, inputText, road, cwd };
    if (needs.justApproved.consume(call, needs.now())) return allowed(t('刚刚已经允许过这次操作'));
  }
  if (preparation.alwaysConfirm || preparation.userRequired) return undefined;

  if (ask.connectorLevel === 'auto') return allowed(t('这个连接器工具已设为无需确认'));
  const mode = workflowScopeOf(ask.sessionId)?.permissionMode ?? needs.conversationMode(ask);
  if (level === 'auto' || mode === 'expert') return allowed(t('当前模式下无需确认'));
  const isStrict = mode !== undefined && automationOfMode(mode) === 'strict';
  if (policy.decision === 'allow' && !isStrict) return allowed(t('命令策略已允许'));
  const isPlainEdit = level === 'normal' && (ask.fileChanges?.length ?? 0) < MAX_FILE_CHANGES;
  if (mode === 'craft' && isPlainEdit && ask.cwd && editsOnlyInside(ask.cwd, { ...ask, toolInput, subjects })) {
    return allowed(t('修改工作文件夹内的文件无需确认'));
  }
  const isGranted = sessionKey !== undefined && needs.memory.allows(sessionKey, grantKey, level);
  return isGranted ? allowed(t('本次会话已允许过同样的操作')) : undefined;
}

const refusalOfTool = ({ connector, connectorLevel }: CheckedAsk): Outcome | undefined =>
  connectorLevel === 'deny'
    ? { approved: false, reason: t('连接器「{name}」的这个工具不允许使用', { name: connector?.name ?? '' }) }
    : undefined;

/** Only a command that stands alone and can be read in full may be allowed from now on. */
function singleCommand({ subjects }: ToolCallAssessment): string | undefined {
  const [command, ...others] = subjects.filter(({ category }) => category === 'command');
  if (!command || others.length > 0) return undefined;
  const { segments, opaque } = analyzeCommand(command.text);
  return segments.length === 1 && opaque.length === 0 ? command.text : undefined;
}
