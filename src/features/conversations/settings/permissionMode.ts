// Which mode a conversation's turns run in: the one that the user chose, else that of the project, of the company, or the
// usual one. A mode that the company doesn't allow never counts.

import { present } from '../../../base/loose.ts';
import { ALL_CONVERSATION_MODES, type ConversationMode } from '../../../core/approvals/modes.ts';

/** What the company says about modes. */
export interface ModeGovernance {
  /** All of them when absent. An empty list leaves the strictest. */
  readonly allowed?: readonly string[];
  readonly defaultMode?: string;
  /** The policy that leaves no choice. */
  readonly lockedBy?: string;
}

/** What the configuration of a project folder says, and the files that say it. */
export interface ProjectSettings {
  readonly permissionMode?: string;
  readonly thinking?: string;
  readonly sources?: { readonly permissionMode?: string; readonly thinking?: string };
}

export interface ConversationModeState {
  /** Empty when the question was for the whole computer. */
  readonly conversationId: string;
  readonly mode: ConversationMode;
  /** Strictest first. */
  readonly allowed: readonly ConversationMode[];
  readonly lockedBy?: string;
  readonly source: 'user' | 'project' | 'enterprise' | 'default';
  /** The file that set the mode. */
  readonly projectConfigPath?: string;
  /** What the user chose, even where it doesn't count. */
  readonly chosenMode?: ConversationMode;
}

const USUAL_MODES = ['craft', 'plan', 'ask'] as const satisfies readonly ConversationMode[];
const STRICTEST_MODE = 'ask' satisfies ConversationMode;

export interface ModeQuestion {
  readonly conversationId: string;
  /** "unreadable": there may be a choice, so the strictest mode holds. */
  readonly chosen: ConversationMode | 'unreadable' | undefined;
  readonly project: ProjectSettings | undefined;
  readonly governance: ModeGovernance;
}

export function conversationModeState({ conversationId, chosen, project, governance }: ModeQuestion) {
  const allowed = allowedModes(governance);
  const state = { conversationId, allowed, lockedBy: governance.lockedBy || undefined };
  const strictest = { ...state, mode: allowed[0] ?? STRICTEST_MODE, source: 'default' } as const;
  if (chosen === 'unreadable') return present<ConversationModeState>(strictest);
  // Whoever wrote the project's files must not decide that everything runs unasked.
  const projectMode = project?.permissionMode === 'expert' ? undefined : project?.permissionMode;
  const candidates: readonly (readonly [ConversationModeState['source'], string | undefined])[] = [
    ['user', chosen],
    ['project', projectMode],
    ['enterprise', governance.defaultMode],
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

function allowedModes({ allowed }: ModeGovernance): readonly ConversationMode[] {
  const modes = ALL_CONVERSATION_MODES.filter((mode) => allowed?.includes(mode) ?? true);
  return modes.length > 0 ? modes : [STRICTEST_MODE];
}
