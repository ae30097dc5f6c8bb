// How much an AI employee may do unasked, and how people answer when it asks.

import { i18nKey } from '../../base/texts/translate.ts';

/** The modes that a person picks for a conversation, strictest first. */
export const ALL_CONVERSATION_MODES = ['ask', 'plan', 'craft', 'expert'] as const;
export type ConversationMode = (typeof ALL_CONVERSATION_MODES)[number];

/** The same for the rules of approvals, strictest first. */
export const AUTOMATION_LEVELS = ['strict', 'rule-based', 'full-auto'] as const;
export type AutomationLevel = (typeof AUTOMATION_LEVELS)[number];

/** How a tool call gets permission: "auto" runs at once, the others ask a person, "elevated" for dangerous actions. */
export const APPROVAL_LEVELS = ['auto', 'normal', 'elevated'] as const;
export type ApprovalLevel = (typeof APPROVAL_LEVELS)[number];

/** A person's answers to a request, in the order in which they are offered. */
export const APPROVAL_DECISIONS = [
  'allow_once',
  'allow_session',
  'allow_prefix',
  'allow_always',
  'deny_continue',
  'deny_always',
  'deny_abort',
] as const;
export type ApprovalDecision = (typeof APPROVAL_DECISIONS)[number];

/** How far a call reaches: it only reads, writes on this machine, acts on the outside world, or destroys. */
export const CONSEQUENCE_CLASSES = ['read', 'local_write', 'external', 'destructive'] as const;
export type ConsequenceClass = (typeof CONSEQUENCE_CLASSES)[number];

/** What a rule makes of a command, from the laxest on. */
export const COMMAND_DECISIONS = ['allow', 'prompt', 'forbidden'] as const;
export type CommandDecision = (typeof COMMAND_DECISIONS)[number];

/** What became of an action in the audit trail: source texts. */
export const AUDIT_RESULT_NAMES = {
  allow: i18nKey('允许'),
  deny: i18nKey('拒绝'),
  ok: i18nKey('成功'),
  fail: i18nKey('失败'),
} as const;
