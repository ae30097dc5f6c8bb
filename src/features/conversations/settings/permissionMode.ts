// Which mode a conversation's turns run in: the one that the user chose, else that of the project, of the company, or the
// usual one. A mode that the company doesn't allow never counts.

import { present } from '../../../base/loose.ts';
import type { ConversationModeState } from '../../../bridge/requests/conversations.ts';
import type { CompanyDecision } from '../../../core/accounts/companyRules.ts';
import { allowedModes } from '../../../core/approvals/companyModes.ts';
import { ALL_CONVERSATION_MODES, type ConversationMode } from '../../../core/approvals/modes.ts';

/** What the configuration of a project folder says, and the files that say it. */
export interface ProjectSettings {
  readonly permissionMode?: string;
  readonly thinking?: string;
  readonly sources?: { readonly permissionMode?: string; readonly thinking?: string };
}

export type { ConversationModeState };

const USUAL_MODES = ['craft', 'plan', 'ask'] as const satisfies readonly ConversationMode[];

export interface ModeQuestion {
  readonly conversationId: string;
  /** "unreadable": there may be a choice, so the strictest mode holds. */
  readonly chosen: ConversationMode | 'unreadable' | undefined;
  readonly project: ProjectSettings | undefined;
  /** An empty list of allowed modes leaves the strictest. */
  readonly company: CompanyDecision;
}

export function conversationModeState({ conversationId, chosen, project, company }: ModeQuestion) {
  const allowed = allowedModes(company);
  const isLimited = allowed.length < ALL_CONVERSATION_MODES.length;
  const state = { conversationId, allowed, lockedBy: (isLimited && company.policy) || undefined };
  const strictest = { ...state, mode: allowed[0] ?? 'ask', source: 'default' } as const;
  if (chosen === 'unreadable') return present<ConversationModeState>(strictest);
  // Whoever wrote the project's files must not decide that everything runs unasked.
  const projectMode = project?.permissionMode === 'expert' ? undefined : project?.permissionMode;
  const candidates: readonly (readonly [ConversationModeState['source'], unknown])[] = [
    ['user', chosen],
    ['project', projectMode],
    ['enterprise', company.usual],
    ...USUAL_MODES.map((mode) => ['default', mode] as const),
  ];
  for (const [source, candidate] of candidates) {
    const mode = allowed.find((one) => one === candidate);
    if (!mode) continue;
    const projectConfigPath = source === 'project' ? project?.sources?.permissionMode : undefined;
    return present<ConversationModeState>({ ...state, mode, source, projectConfigPath, chosenMode: chosen });
  }
  return present<ConversationModeState>({ ...strictest, chosenMode: chosen });
}
