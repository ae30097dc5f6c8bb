// Puts the standing rules of a place, a chat or a group, behind an employee's own system prompt. The result holds nothing
// that changes from turn to turn: a changed prompt would restart the agent.

import { t } from '../../../base/texts/translate.ts';
import {
  antiDistillProductRule,
  type ChatPlace,
  groupDiscussionHardRule,
  promptWorkshopHardRule,
  replyShapeDirective,
  singleChatSystemDirective,
  workFolderDirective,
} from './directives.ts';
import { buildPmConsultSystemPrompt, isPmRoleId, PM_DEFAULT_DISPLAY_NAME } from './projectManager.ts';

export interface PromptedRole {
  readonly id: string;
  readonly name?: string;
  readonly systemPrompt?: string;
}

/**
 * A copy of the role with the prompt for a chat between it and one person. The media rule says when it may make pictures,
 * videos and speech, and with what.
 */
export function wrapRoleForSingleChat<Role extends PromptedRole>(
  role: Role,
  workingDirectory?: string,
  place: ChatPlace = {},
  mediaRule = '',
): Role & { readonly systemPrompt: string } {
  const own = isPmRoleId(role.id)
    ? buildPmConsultSystemPrompt(role.name || t(PM_DEFAULT_DISPLAY_NAME))
    : (role.systemPrompt ?? '');
  return withPrompt(role, [
    own,
    singleChatSystemDirective(place),
    mediaRule,
    replyShapeDirective(),
    workFolderDirective(workingDirectory),
  ]);
}

/** A copy of the role with the prompt for a member of a task group; `purpose` "prompt" is a workshop for prompts. */
export function wrapRoleForGroupDiscussion<Role extends PromptedRole>(
  role: Role,
  purpose?: string,
  currentDraftText?: string,
  workingDirectory?: string,
  mediaRule = '',
): Role & { readonly systemPrompt: string } {
  const rules = purpose === 'prompt' ? workshopRules(currentDraftText) : groupDiscussionHardRule();
  return withPrompt(role, [role.systemPrompt ?? '', rules, mediaRule, workFolderDirective(workingDirectory)]);
}

/** The ban comes first: the draft leaves the application, and a member could copy its own prompt into it. */
function workshopRules(currentDraftText: string | undefined): string {
  const draft = currentDraftText
    ? t('\n── 当前草稿（在它基础上改）──\n{currentDraftText}', { currentDraftText })
    : t('\n（还没有草稿，你是第一棒：把用户那句需求扩写成第一版完整提示词。）');
  return [antiDistillProductRule(), promptWorkshopHardRule(), draft].join('\n');
}

function withPrompt<Role extends PromptedRole>(role: Role, blocks: readonly string[]) {
  const systemPrompt = blocks
    .map((block) => block.trim())
    .filter(Boolean)
    .join('\n\n');
  return { ...role, systemPrompt };
}
