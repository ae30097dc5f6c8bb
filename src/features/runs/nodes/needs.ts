// What the steps of a run use of the application.

import type { Log } from '../../../base/log/log.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import type { ResolvedBrain } from '../../../core/models/settings/brain.ts';
import type { ModelTiers } from '../../../core/models/tiers/tierState.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { ConnectorsService } from '../../connectors/connectorsService.ts';
import type { LoadedRole } from '../../conversations/roles/catalogue.ts';
import type { TranscriptStore } from '../../conversations/transcripts/transcriptStore.ts';
import type { ScaleOutMembers, SharingRun } from '../../workflow/dynamic-runs/members.ts';
import type { ToolStepNeeds } from '../../workflow/tools/register.ts';
import type { ConnectorDirectoryNeeds } from '../../workflow/turns/connectorDirectory.ts';
import type { OwnEngineWork } from '../../workflow/turns/ownEngineWork.ts';
import type { RoleTurnRequest, RoleTurnResult } from '../../workflow/turns/turn.ts';

/**
 * Most services are narrowed to the methods that steps call. A step that needs another one has to
 * widen the `Pick` here, and whoever supplies these needs must then provide it.
 */
export interface NodeNeeds extends ConnectorDirectoryNeeds, ToolStepNeeds {
  /**
   * It does one turn and says nothing in the group itself; `speakInGroup` does that with the
   * result. When it rejects, the live line is withdrawn and the error passed on.
   */
  readonly runRoleTurn: (request: RoleTurnRequest) => Promise<RoleTurnResult>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getTranscript' | 'getRunTranscript'>;
  readonly resolveRoleById: (roleId: string) => LoadedRole;
  /**
   * `fitPart` works out from this how much text fits. A model set for the step takes the place of
   * the role's own there, while the provider stays.
   */
  readonly resolveBrainForRole: (roleId: string) => Pick<ResolvedBrain, 'provider' | 'model'>;
  /**
   * The executors ask only after `isModelTier` has accepted the name.
   */
  readonly modelTiers: Pick<ModelTiers, 'tierModel' | 'tierFallbackModel'>;
  readonly connectors: Pick<ConnectorsService, 'list' | 'usableIds'>;
  readonly runTraces: Pick<RunTraceRecorder, 'load'>;
  /** How much the chat's employees may do unasked. */
  readonly modeOf: (conversationId: string) => ConversationMode;
  /** Collaborations and delegated work run on it. */
  readonly ownEngine: () => OwnEngineWork | undefined;
  /** Lets helpers of an employee share its step. Without it each works alone. */
  readonly shareWork?: ((run: SharingRun) => ScaleOutMembers) | undefined;
  /**
   * Warnings go here when a step can do without something, such as the file with its whole output.
   */
  readonly log: Pick<Log, 'info' | 'warn'>;
}
