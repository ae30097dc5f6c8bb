// Brings changed model settings to everything that runs: the agent's own settings, every engine, the messaging gateway,
// the windows. Changes come one after the other. What was saved before stays saved, whatever fails here.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import { workQueue } from '../../base/workQueue.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import type { RuntimeChangeOptions } from '../models/settings/modelChange.ts';
import { DEFAULT_PROFILE, defaultModelRef, readModelSettings } from '../models/settings/modelSettings.ts';
import { buildBrainConfigPatch } from '../models/settings/patch.ts';
import type { EngineRegistry } from './registry.ts';

const BRAIN_CHURN_DEBOUNCE_MS = 120;
const SOURCE = 'shared';

export interface ModelChangeNeeds {
  readonly appConfig: AppConfig;
  readonly engineRegistry: Pick<EngineRegistry, 'getAll'>;
  /** Writes the main model into the agent's settings. */
  readonly writeInboundConfigYaml: () => Promise<void>;
  readonly yelvoApiBridge: { invalidateProvidersCache(): void };
  readonly yelvoApiProc?: { refillPoolIfEmpty(reason: string): Promise<unknown> } | null;
  /** Absent when the application runs none. */
  readonly quorvaneGatewayProc?: ImGateway;
  readonly log: Log;
}

export interface ImGateway {
  getStatusEvent(): { readonly status: string };
  restart(): Promise<unknown>;
}

export interface ModelRuntimeChange {
  /**
   * "ready" also covers a gateway that is still starting. "not_managed" means there is none,
   * "not_requested" that the caller switched the restart off. Callers see "failed" only with
   * `throwOnImFailure: false`; otherwise it is thrown.
   */
  readonly imGateway: 'ready' | 'idle' | 'failed' | 'not_managed' | 'not_requested';
}

/**
 * There are two ways in: a whole change, which is queued and awaited, and a notice, which waits
 * for a quiet moment and then updates engines and windows only. They meet in #updateRunning, which
 * holds the fingerprint and the waiting notice. Both entries are arrow fields, so they keep
 * working when taken off the object.
 */
export class ModelChanges {
  readonly #needs: ModelChangeNeeds;
  readonly #oneAtATime = workQueue();
  /** Waits for a burst of notices to end. */
  #notice: { readonly timer: NodeJS.Timeout; readonly reasons: readonly string[]; readonly force: boolean } | undefined;
  /**
   * The models that engines were last told of, as text. It is undefined until the first update,
   * which therefore always counts as a change.
   */
  #lastFingerprint: string | undefined;

  constructor(needs: ModelChangeNeeds) {
    this.#needs = needs;
  }

  /** Fails when the agent's settings can't be written and, unless told otherwise, when the gateway doesn't come up. */
  readonly applyModelRuntimeChange = (
    reason: string,
    options: RuntimeChangeOptions = {},
  ): Promise<ModelRuntimeChange> =>
    this.#oneAtATime(async () => {
      try {
        const change = await this.#apply(reason, options);
        tellWindows(reason);
        return change;
      } catch (error) {
        // Windows hear of a failed change too, as "a:partial" for the reason "a", since some steps
        // may already have taken effect. The error still goes on to the caller.
        tellWindows(`${reason}:partial`);
        throw error;
      }
    });

  /** For changes that only engines have to hear of. Several at once count as one. */
  readonly broadcastBrainConfigChanged = (reason: string, force = false): void => {
    // Done at once for each notice, so the provider cache doesn't stay old while the timer waits.
    this.#refreshProviders(reason);
    // Each notice replaces the timer and starts the 120 ms again, so notices that keep coming
    // faster than that keep postponing the update. Reasons add up, and one forced notice makes the
    // whole burst forced: "a", forced "b" and "c" become "a,b,c" with force.
    const { timer, reasons = [], force: wasForced = false } = this.#notice ?? {};
    clearTimeout(timer);
    this.#notice = {
      timer: setTimeout(() => void this.#sendNotice(), BRAIN_CHURN_DEBOUNCE_MS),
      reasons: [...reasons, reason],
      force: wasForced || force,
    };
  };

  async #sendNotice(): Promise<void> {
    // Has to be read first, because #updateRunning empties #notice.
    const reason = this.#notice?.reasons.join(',') ?? '';
    await this.#updateRunning(reason);
    // Sent even when the engines were skipped because nothing had changed.
    tellWindows(reason);
  }

  async #apply(reason: string, options: RuntimeChangeOptions): Promise<ModelRuntimeChange> {
    const { syncInboundConfig = true, restartImGateway = true, throwOnImFailure = true, force } = options;
    this.#refreshProviders(reason);
    // Must be finished before the gateway is touched, as a starting gateway reads these settings.
    // If it fails, neither engines nor gateway are reached and the fingerprint stays as it was, so
    // the next change still gets through to the engines.
    if (syncInboundConfig) await this.#needs.writeInboundConfigYaml();
    // Runs even when the write was skipped, and a failure here ends the change before anything
    // running is updated.
    await options.afterInboundWrite?.();
    // Gateway and engines don't depend on each other and run side by side. A failed restart comes
    // back as a value, so it doesn't cut the engine updates short.
    const [imGateway] = await Promise.all([
      restartImGateway ? this.#startGateway(reason) : ('not_requested' as const),
      this.#updateRunning(reason, force),
    ]);
    // By now the engines have been dealt with, so throwing reports only the gateway and undoes
    // nothing.
    if (imGateway !== 'failed' || !throwOnImFailure) return { imGateway };
    throw new CodedError(
      'MODEL_RUNTIME_REFRESH_PARTIAL',
      t('模型配置已保存，但 IM 运行时未能完成热更新，请重启 Quorvane 后再使用 IM'),
      { detail: { imGateway } },
    );
  }

  #refreshProviders(reason: string): void {
    const { appConfig, log, yelvoApiBridge } = this.#needs;
    yelvoApiBridge.invalidateProvidersCache();
    const { provider } = defaultModelRef(appConfig);
    log.info(SOURCE, 'yelvoApiBridge default provider 已重读（来源 appConfig.brain）', { provider, reason });
  }

  /** What waits to be told goes with it. When nothing has changed, whoever runs is left in peace. */
  async #updateRunning(reason: string, force = false): Promise<void> {
    const { appConfig, log, yelvoApiProc } = this.#needs;
    // A waiting notice may be forced while this change isn't, so its force has to be taken over
    // before the notice is dropped below.
    const isForced = force || this.#notice?.force;
    // Without this the timer would fire later and tell everybody a second time. When the timer
    // itself led here, clearing it does nothing, and the next notice begins a new burst.
    clearTimeout(this.#notice?.timer);
    this.#notice = undefined;
    const fingerprint = brainFingerprint(appConfig);
    const isSame = fingerprint === this.#lastFingerprint;
    // Stored before the first await, so a call that comes in while engines are still updating
    // compares with these models and not with older ones.
    this.#lastFingerprint = fingerprint;
    if (isSame && !isForced) {
      log.info(SOURCE, 'brain 配置未变且非强制 → 跳过关会话/worker reload（热会话保活）', { reason });
      return;
    }
    await this.#updateEngines(reason);
    // Not awaited: a slow or failing refill neither delays nor fails the change. Without a process
    // the whole chain is skipped, the catch included.
    yelvoApiProc?.refillPoolIfEmpty(reason).catch((error) => {
      log.warn(SOURCE, 'worker pool refill after model config change failed', { message: messageOf(error) });
    });
  }

  async #updateEngines(reason: string): Promise<void> {
    const { appConfig, engineRegistry, log } = this.#needs;
    const patch = buildBrainConfigPatch(appConfig);
    // The try stands inside each engine's own call, so an engine that throws or rejects is logged
    // and the others still get the patch. That keeps Promise.all from rejecting early.
    const updates = engineRegistry.getAll().map(async (engine) => {
      try {
        await engine.onConfigUpdate?.(patch);
      } catch (error) {
        const { engineId } = engine;
        log.warn(SOURCE, '单引擎配置热更新失败', { engineId, reason, message: messageOf(error) });
      }
    });
    await Promise.all(updates);
  }

  async #startGateway(reason: string): Promise<ModelRuntimeChange['imGateway']> {
    const { log, quorvaneGatewayProc: gateway } = this.#needs;
    if (!gateway) return 'not_managed';
    const { status } = gateway.getStatusEvent();
    // While it starts it reads the new settings.
    if (status === 'starting') return 'ready';
    // A gateway in either state is left running and its status is passed on as it is; any other
    // status, such as "crashed", leads to a restart.
    if (status === 'ready' || status === 'idle') return status;
    try {
      await gateway.restart();
    } catch (error) {
      log.warn(SOURCE, '模型配置已落盘，但 IM gateway 热重启失败', { reason, message: messageOf(error) });
      return 'failed';
    }
    // A restart that resolves doesn't prove that the gateway came up, so the status is asked
    // again. Here "starting" counts as failed, unlike before the restart.
    const { status: next } = gateway.getStatusEvent();
    return next === 'ready' || next === 'idle' ? next : 'failed';
  }
}

const tellWindows = (reason: string) => broadcast('BRAIN_CONFIG_CHANGED', { reason, ts: Date.now() });

/** Whatever engines talk with, a single role's brain included. */
function brainFingerprint(appConfig: AppConfig): string {
  const { provider, model, baseUrl, apiKey } = readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE) ?? {};
  const { activeChannel } = appConfig.brain?.profiles?.[DEFAULT_PROFILE] ?? {};
  const { roleOverrides = {} } = appConfig.brain ?? {};
  const { workerAgentConfigs = {} } = appConfig;
  // An array keeps every value at its place, and undefined becomes null, so a missing address
  // can't be mistaken for a missing key. Text is compared, so the same role overrides in another
  // key order count as a change.
  return JSON.stringify([provider, model, baseUrl, apiKey, activeChannel, roleOverrides, workerAgentConfigs]);
}
