// What each mode lets an agent do in a turn, and how the agent is told.

import { type ConversationMode, MODE_TO_AGENT } from '../../../core/approvals/modes.ts';
import { ACTING_TOOLS } from '../../../core/approvals/toolNames.ts';
import type { TurnOptions } from '../../../core/engines/protocol/turnFields.ts';

/**
 * Both ways of holding an agent back, blocked capabilities and disabled tools, ask this one
 * question, so they can't disagree about a mode.
 */
const isReadOnly = (mode: ConversationMode): boolean => MODE_TO_AGENT[mode] === 'read_only';

/**
 * In a mode that isn't read-only the spread adds nothing: `blockedCapabilities` is then absent,
 * not an empty list.
 */
export const approvalPolicyForMode = (
  mode: ConversationMode,
): Pick<TurnOptions, 'approvalPolicy' | 'blockedCapabilities'> => ({
  approvalPolicy: { mode: MODE_TO_AGENT[mode] },
  ...(isReadOnly(mode) && { blockedCapabilities: ['write', 'exec'] }),
});

/** By name, for agents that know no blocked capabilities. */
export const disabledToolsForMode = (mode: ConversationMode): readonly string[] =>
  isReadOnly(mode) ? ACTING_TOOLS : [];

/**
 * These texts only tell the agent; they hold nothing back themselves. `ask` and `plan` say that
 * the tools for changes are withheld, which is true only as long as `MODE_TO_AGENT` maps both to
 * read_only, so a change to that mapping needs a look at the wording here. The record's type
 * demands a text for each mode, so a new mode without one doesn't compile.
 */
const directives: Readonly<Record<ConversationMode, string>> = {
  ask: `Permission mode: read-only. Read, search and analyse as much as the question needs, and answer in the conversation. Do not create, change or delete files, run commands or act on other systems; the tools for that are withheld. If the task needs a change, say exactly what you would do, and that the user can allow it by switching this conversation's permission mode.`,
  plan: `Permission mode: planning. Look into the matter with reading tools, then present a plan: the steps in their order, what each one changes, what could go wrong, and what you need to know from the user. Change nothing yet; the tools for that are withheld. The user starts the work by switching this conversation's permission mode.`,
  craft: `Permission mode: standard. Carry the task out. Calls that change something may wait for the user's permission, so make only those that the task needs and let each one show its purpose. When a call is refused, go on without it or ask how to proceed; do not try the same thing another way.`,
  expert: `Permission mode: automatic. The user lets you act without asking, so nobody checks a call before it runs: check it yourself. Stay within the task, prefer what can be undone, and delete, send, publish or pay for nothing that the task does not clearly call for.`,
};

export const modeConstraintDirective = (mode: ConversationMode): string => directives[mode];
