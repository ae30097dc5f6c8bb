// The words for how much an AI employee may do unasked, and how they translate into each other: the mode that a person
// picks for a conversation, the automation level of the approval rules, and the mode that the agent is told.

import {
  ALL_CONVERSATION_MODES,
  AUTOMATION_LEVELS,
  type AutomationLevel,
  type ConversationMode,
} from '../../bridge/vocabulary/approvals.ts';

export { ALL_CONVERSATION_MODES, type AutomationLevel, type ConversationMode };

export type AgentMode = 'read_only' | 'rule_based' | 'full_auto';

export const MODE_TO_AUTOMATION: Readonly<Record<ConversationMode, AutomationLevel>> = {
  ask: 'strict',
  plan: 'strict',
  craft: 'rule-based',
  expert: 'full-auto',
};

export const MODE_TO_AGENT: Readonly<Record<ConversationMode, AgentMode>> = {
  ask: 'read_only',
  plan: 'read_only',
  craft: 'rule_based',
  expert: 'full_auto',
};

export const isConversationMode = (value: unknown): value is ConversationMode =>
  ALL_CONVERSATION_MODES.some((mode) => mode === value);

export const isAutomationLevel = (value: unknown): value is AutomationLevel =>
  AUTOMATION_LEVELS.some((level) => level === value);

/** Whatever is not a mode counts as the strictest. */
export const automationOfMode = (mode: unknown): AutomationLevel =>
  isConversationMode(mode) ? MODE_TO_AUTOMATION[mode] : 'strict';

/** The mode that pages show for a level that was set for the whole application. */
export const modeOfAutomation = (level: AutomationLevel): ConversationMode =>
  level === 'full-auto' ? 'expert' : 'craft';
