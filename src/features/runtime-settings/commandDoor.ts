// What all commands about the runtime begin and end with: somebody is signed in, the service answers, and what was saved
// reaches the programs that read it when they start.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { type EnvPatch, updateAgentEnv } from '../../core/models/agentHome/envFile.ts';
import type { YelvoApiClient } from '../../core/runtime/client.ts';
import { ensureReadyOrThrow } from '../../core/runtime/ready.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';

export interface CommandDoorNeeds {
  readonly isSignedIn: () => boolean;
  readonly agentHome: () => string;
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly yelvoApiProc: Pick<YelvoApiProc, 'getStatus' | 'getBaseUrl' | 'getBearerToken' | 'restart'> | null;
  /** Absent until there is a messaging gateway. */
  readonly quorvaneGatewayProc?: { restart(): Promise<unknown> } | undefined;
  readonly log: Log;
}

const LOG_SOURCE = 'yelvo-api';

export class CommandDoor {
  readonly #needs: CommandDoorNeeds;

  constructor(needs: CommandDoorNeeds) {
    this.#needs = needs;
  }

  /** Fails for whoever isn't signed in. */
  readonly ensureAuth = (): void => {
    if (!this.#needs.isSignedIn()) throw new CodedError('NOT_SIGNED_IN', t('请先登录后再使用'));
  };

  /** A client of the service, or the sentence that says why there is none now. `command` names the caller in the log. */
  readonly ensureReady = (command: string): YelvoApiClient =>
    ensureReadyOrThrow(this.#needs.yelvoApiProc, command, this.#needs.log);

  readonly isServiceReady = (): boolean => this.#needs.yelvoApiProc?.getStatus() === 'ready';

  /** The agent's own copy of what was saved. Its failure leaves a line in the log: the service has the other copy. */
  readonly tellAgentHome = (patch: EnvPatch, failure: string): void => {
    try {
      updateAgentEnv(this.#needs.agentHome(), patch);
    } catch (error) {
      this.#needs.log.warn(LOG_SOURCE, failure, { error: messageOf(error) });
    }
  };

  /** True when the service has started anew. The gateway for chat programs follows, whether it can or not. */
  readonly restartRuntime = async (reason: string, failure: string): Promise<boolean> => {
    const { log, quorvaneGatewayProc, yelvoApiProc } = this.#needs;
    let restarted = false;
    try {
      await yelvoApiProc?.restart(reason);
      restarted = yelvoApiProc?.getStatus() === 'ready';
    } catch (error) {
      log.warn(LOG_SOURCE, failure, { error: messageOf(error) });
    }
    await quorvaneGatewayProc?.restart().catch(() => {}); // it reads the new values at its next start
    return restarted;
  };
}
