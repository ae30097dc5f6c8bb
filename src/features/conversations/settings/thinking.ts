// How hard a conversation's turns think: as the user chose, else as the project says, else as the task needs; always
// fitted to what the model can do.

import { present } from '../../../base/loose.ts';
import type { ConversationThinkingState } from '../../../bridge/requests/conversations.ts';
import { ALL_THINKING_LEVELS, type ThinkingLevel } from '../../../bridge/vocabulary/thinking.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import type { ModelCapabilities } from '../../../core/models/catalog/registry.ts';
import { clampThinkingLevel, resolveTaskThinkingLevel } from '../../../core/models/settings/thinking.ts';
import type { ProjectSettings } from './permissionMode.ts';

export type ThinkingCapabilities = Pick<ModelCapabilities, 'reasoning' | 'reasoningLevels' | 'source'>;

/** For models of which nothing is known. */
const DEFAULT_THINKING_LEVEL: ThinkingLevel = 'medium';

/**
 * Anything that isn't exactly one of the listed levels gives undefined instead of an error, so a
 * project setting that is no level falls through to the next rule in requestedLevel.
 */
export const thinkingLevelOf = (value: unknown): ThinkingLevel | undefined =>
  ALL_THINKING_LEVELS.find((level) => level === value);

export interface ThinkingQuestion {
  readonly conversationId: string;
  readonly chosen: ThinkingLevel | undefined;
  readonly project: ProjectSettings | undefined;
  readonly capabilities: ThinkingCapabilities;
  readonly mode: ConversationMode;
}

/**
 * The wish and what the model can do with it stay apart: `requested` is the level as asked for,
 * `effective` the same level after clamping, and `source` tells which rule gave it.
 */
export function conversationThinkingState(question: ThinkingQuestion): ConversationThinkingState {
  const { conversationId, project, capabilities } = question;
  const { requested, source } = requestedLevel(question);
  const { reasoning, reasoningLevels } = capabilities;
  // Goes through ALL_THINKING_LEVELS rather than `reasoningLevels`, so the order is the shared
  // one, whatever order the model lists. When nothing is left, 'off' is the single level on offer.
  const supported = reasoning ? ALL_THINKING_LEVELS.filter((level) => reasoningLevels.includes(level)) : [];
  return present<ConversationThinkingState>({
    conversationId,
    requested,
    effective: clampThinkingLevel(requested, capabilities),
    supported: supported.length > 0 ? supported : ['off'],
    source,
    projectConfigPath: source === 'project' ? project?.sources?.thinking : undefined,
  });
}

/**
 * The first rule that gives a level wins. With nothing chosen, a project value that is no level
 * and capabilities whose source is 'default', the result is 'medium' from 'model-default'; the
 * mode counts only after these three rules have passed.
 */
function requestedLevel({
  chosen,
  project,
  capabilities,
  mode,
}: ThinkingQuestion): Pick<ConversationThinkingState, 'requested' | 'source'> {
  if (chosen) return { requested: chosen, source: 'user' };
  const projectLevel = thinkingLevelOf(project?.thinking);
  if (projectLevel) return { requested: projectLevel, source: 'project' };
  if (capabilities.source === 'default') return { requested: DEFAULT_THINKING_LEVEL, source: 'model-default' };
  const task = mode === 'plan' ? 'plan_mode' : 'single_chat';
  return { requested: resolveTaskThinkingLevel(task, capabilities), source: 'task-default' };
}
