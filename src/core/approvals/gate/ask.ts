// What a caller asks the approval gate, made fit to be judged, shown and kept: bounded, and with known words only.

import { isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import type { ConnectorCall, FileChange } from '../../../bridge/requests/approvals.ts';
import { type ConsequenceClass, isConsequenceClass } from '../call/consequence.ts';
import { APPROVAL_DECISIONS, type ApprovalDecision } from '../decisions.ts';
import { type ApprovalLevel, isApprovalLevel } from '../levels.ts';
import { workflowScopeOf } from '../workflowScope.ts';

const APPROVAL_SOURCES = [
  'tool-call',
  'connector-ask',
  'site-ask',
  'exec-policy-prompt',
  'computer-use-confirm',
  'other',
] as const;
export type ApprovalSource = (typeof APPROVAL_SOURCES)[number];

/** "decide": the model's consent settles the request. "advisory": its verdict is only shown. */
const REVIEW_MODES = ['decide', 'advisory', 'off'] as const;
export type ReviewMode = (typeof REVIEW_MODES)[number];

/** Why a call is put to a person whatever its level. */
const CONSEQUENCE_NOTES = ['catastrophic', 'external_unintended', 'external_confirm'] as const;
export type ConsequenceNote = (typeof CONSEQUENCE_NOTES)[number];

export type { ConnectorCall, FileChange };

export interface ApprovalAsk {
  readonly toolName: string;
  /** What the call acts on: the whole command, path or address. */
  readonly subject: string;
  readonly level: ApprovalLevel;
  readonly reason: string;
  readonly runId?: string;
  readonly conversationId?: string;
  readonly sessionId?: string;
  readonly source?: ApprovalSource;
  readonly autoReview?: ReviewMode;
  readonly cwd?: string;
  /** The tool's arguments, by which the call is judged. */
  readonly callInput?: Loose;
  readonly subagentId?: string;
  readonly networkHost?: string;
  /** The agent's own words. */
  readonly justification?: string;
  /** When the caller settles the request by itself, in milliseconds since 1970, and what it will do then. */
  readonly autoReleaseAt?: number;
  readonly autoReleaseLabel?: string;
  /** The command words that the agent proposes to allow from now on. */
  readonly suggestedPrefix?: readonly string[];
  readonly availableDecisions?: readonly string[];
  readonly consequence?: { readonly cls: ConsequenceClass; readonly note?: string };
  readonly connector?: { readonly id: string; readonly name?: string; readonly tool: string };
  readonly fileChanges?: readonly FileChange[];
}

export interface CheckedAsk extends ApprovalAsk {
  readonly availableDecisions?: readonly ApprovalDecision[];
  readonly consequence?: { readonly cls: ConsequenceClass; readonly note?: ConsequenceNote };
  readonly connector?: ConnectorCall;
  /** What a person decided about the connector's tool. */
  readonly connectorLevel?: 'auto' | 'ask' | 'deny';
}

/** Further ones are left out. */
export const MAX_FILE_CHANGES = 20;
const MAX_DIFF = 65_536;
const MAX_PREFIX_WORDS = 16;

export function normalizeAsk(ask: ApprovalAsk): CheckedAsk {
  const autoReleaseAt = Number.isFinite(ask.autoReleaseAt) ? ask.autoReleaseAt : undefined;
  return {
    toolName: String(ask.toolName ?? 'unknown').slice(0, 128),
    subject: String(ask.subject ?? ''),
    level: isApprovalLevel(ask.level) ? ask.level : 'normal',
    reason: String(ask.reason ?? '').slice(0, 2000),
    runId: workflowScopeOf(ask.sessionId)?.runId ?? filled(ask.runId),
    conversationId: filled(ask.conversationId),
    sessionId: filled(ask.sessionId),
    source: ask.source && (oneOf(APPROVAL_SOURCES, ask.source) ?? 'other'),
    // A word that nobody knows must not let a model decide.
    autoReview: ask.autoReview && (oneOf(REVIEW_MODES, ask.autoReview) ?? 'advisory'),
    cwd: filled(ask.cwd, 4096),
    callInput: isRecord(ask.callInput) ? ask.callInput : undefined,
    subagentId: matching(/^[\w.:-]{1,128}$/, ask.subagentId),
    networkHost: matching(/^[\w.:[\]-]{1,255}$/, ask.networkHost),
    justification: filled(ask.justification, 2000),
    autoReleaseAt,
    autoReleaseLabel: autoReleaseAt === undefined ? undefined : filled(ask.autoReleaseLabel, 200),
    suggestedPrefix: some(list(ask.suggestedPrefix).filter(isPrefixWord).slice(0, MAX_PREFIX_WORDS)),
    availableDecisions: some(namedDecisions(ask.availableDecisions)),
    consequence: consequenceOf(ask.consequence),
    connector: connectorOf(ask.connector),
    fileChanges: some(fileChangesOf(ask.fileChanges)),
  };
}

/** The trimmed text, cut; nothing when it is blank. */
const filled = (value: unknown, longest?: number): string | undefined =>
  text(value).trim().slice(0, longest) || undefined;

const some = <Entry>(entries: readonly Entry[]): readonly Entry[] | undefined =>
  entries.length > 0 ? entries : undefined;

const oneOf = <Word extends string>(words: readonly Word[], value: unknown): Word | undefined =>
  words.find((word) => word === value);

const matching = (form: RegExp, value: unknown): string | undefined =>
  form.test(text(value)) ? text(value) : undefined;

const isPrefixWord = (word: unknown): word is string =>
  typeof word === 'string' && word.trim() !== '' && word.length <= 256;

function namedDecisions(named: unknown): readonly ApprovalDecision[] {
  const words = list(named).map((word) => text(word).toLowerCase());
  return APPROVAL_DECISIONS.filter((decision) => words.includes(decision));
}

function consequenceOf(consequence: unknown): CheckedAsk['consequence'] {
  const { cls, note } = record(consequence);
  return isConsequenceClass(cls) ? { cls, note: oneOf(CONSEQUENCE_NOTES, note) } : undefined;
}

function connectorOf(connector: unknown): ConnectorCall | undefined {
  const { id, name, tool } = record(connector);
  const [connectorId, toolName] = [filled(id, 64), filled(tool, 256)];
  return connectorId && toolName
    ? { id: connectorId, name: filled(name, 128) ?? connectorId, tool: toolName }
    : undefined;
}

const fileChangesOf = (changes: unknown): readonly FileChange[] =>
  list(changes)
    .map(record)
    .map(({ path, diff }) => ({ path: text(path).trim().slice(0, 4096), diff: text(diff).slice(0, MAX_DIFF) }))
    .filter(({ path }) => path !== '')
    .slice(0, MAX_FILE_CHANGES);
