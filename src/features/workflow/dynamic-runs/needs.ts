// What runs of helpers use of the application.

import type { Log } from '../../../base/log/log.ts';
import type { QuorvaneAgentEngine } from '../../../core/engines/own/ownEngine.ts';
import type { TurnContext } from '../../../core/engines/turnAssembly.ts';
import type { ResolvedBrain } from '../../../core/models/settings/brain.ts';
import type { YelvoApiProc } from '../../../core/runtime/service.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { RuntimeState } from '../../conversations/settings/runtimeState.ts';
import type { HelperRuns } from './inFlight.ts';

export interface DynamicRunNeeds {
  readonly service: () => Pick<YelvoApiProc, 'getStatus' | 'getBaseUrl' | 'getBearerToken' | 'restart'> | null;
  /** One for the whole application. */
  readonly helperRuns: HelperRuns;
  readonly ownEngine: Pick<QuorvaneAgentEngine, 'helperStart'>;
  readonly resolveBrainForRole: (roleId: string) => ResolvedBrain;
  /** The same brain with the model that somebody named. */
  readonly applyModelOverride: (brain: ResolvedBrain, model: string) => ResolvedBrain;
  readonly runtimeState: Pick<RuntimeState, 'getConversationModeState'>;
  /** What the turns of employees carry beside the message. */
  readonly buildTurnFields: TurnContext['buildTurnFields'];
  readonly runTraces: () => Pick<RunTraceRecorder, 'lateScaleOutUsage'>;
  /** Whether nobody works on the service but the helpers of this run: only then may it be restarted because of them. */
  readonly isServiceFree: (runId: string) => boolean;
  readonly log: Pick<Log, 'debug' | 'info' | 'warn'>;
}
