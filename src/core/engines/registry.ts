// The application's agent engines, in the order in which they were registered: which there are, how they are doing, and
// which one serves whom. An engine that fails never keeps another from starting or from a change of the settings.

import { EventEmitter } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Loose } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { EngineHealth, EngineRow } from '../../bridge/requests/engines.ts';
import type { RenewedKey } from '../models/settings/keySync.ts';
import type { BrainConfigPatch, EngineResult } from '../models/settings/patch.ts';
import type { EngineProcessOptions, EngineSession } from './session.ts';

export type { EngineHealth };

const MAX_MESSAGE = 200;
const CHECK_TIMEOUT_MS = 3000;

export interface AgentEngine {
  readonly engineId: string;
  readonly displayName: string;
  readonly capabilities: Loose;
  /** Absent means "agent"; any other kind only gives access to models. */
  readonly kind?: string;
  initialize(config: Loose): Promise<void>;
  healthCheck(): Promise<EngineHealth>;
  /** Every engine uses the application's models and keys, none has its own. Gets all of them: others are gone. */
  onConfigUpdate?(settings: BrainConfigPatch): Promise<void>;
  createSession(options: EngineProcessOptions): EngineSession;
  getSession(sessionId: string): EngineSession | undefined;
  closeSession(sessionId: string): void;
  /** Keeps a session alive for the turn that it is about to get. False when it shall get none. */
  keepSession?(sessionId: string): boolean;
  /** What the engine adds to the window. */
  getUIComponents?(): readonly Loose[];
  /** Tools that it runs by itself. */
  getBuiltinTools?(): readonly { readonly name: string }[];
  /** By provider. */
  updateApiKeys?(keys: Readonly<Record<string, string>>): unknown;
  /** For turns that run: others begin with it anyway. */
  renewModelKey?(renewed: RenewedKey): void;
  shutdown(): Promise<void>;
}

interface EngineEvents {
  readonly 'engine:init_failed': [{ readonly engineId: string; readonly error: unknown }];
  readonly 'engine:config_applied': [{ readonly engineId: string }];
  readonly 'engine:config_apply_failed': [{ readonly engineId: string; readonly error: unknown }];
}

export class EngineRegistry extends EventEmitter<EngineEvents> {
  readonly #engines = new Map<string, AgentEngine>();
  readonly #engineOfRole = new Map<string, string>();
  readonly #health = new Map<string, EngineHealth>();
  #activeId: string | undefined;

  register(engine: AgentEngine): void {
    this.#engines.set(engine.engineId, engine);
  }

  get(engineId: string): AgentEngine | undefined {
    return this.#engines.get(engineId);
  }

  getAll(): readonly AgentEngine[] {
    return [...this.#engines.values()];
  }

  /** With the health as it was last seen. */
  list(): readonly EngineRow[] {
    return this.getAll().map(({ engineId, displayName, capabilities, kind = 'agent' }) => ({
      engineId,
      displayName,
      capabilities,
      kind,
      health: this.#health.get(engineId) ?? { healthy: false, message: t('未检查'), lastCheckedAt: 0 },
    }));
  }

  getActiveId(): string | undefined {
    return this.#activeId;
  }

  /** The engine for whoever isn't bound to another one. */
  setActive(engineId: string): void {
    this.#activeId = engineId;
  }

  getActive(): AgentEngine {
    if (!this.#activeId) throw new Error(t('未设置活跃引擎'));
    const engine = this.#engines.get(this.#activeId);
    if (!engine) throw new Error(t('活跃引擎不存在: {p0}', { p0: this.#activeId }));
    return engine;
  }

  /** Roles that aren't named stay as they are; one without an engine id is bound to none. Roles may come before engines. */
  setRoleEngineMapping(engineOfRole: Iterable<readonly [roleId: string, engineId: string | undefined]>): void {
    for (const [roleId, engineId] of engineOfRole) {
      if (engineId) this.#engineOfRole.set(roleId, engineId);
      else this.#engineOfRole.delete(roleId);
    }
  }

  resolveForRole(roleId: string): AgentEngine {
    return this.#engines.get(this.#engineOfRole.get(roleId) ?? '') ?? this.getActive();
  }

  /** One after the other. An engine that is switched off is passed over. */
  async initializeAll(configs: Readonly<Record<string, Loose>>): Promise<void> {
    for (const engine of this.getAll()) {
      const { engineId } = engine;
      const config = configs[engineId] ?? { enabled: true };
      if (config.enabled === false) continue;
      try {
        await engine.initialize(config);
      } catch (error) {
        const message = t('初始化失败: {p0}', { p0: messageOf(error) }).slice(0, MAX_MESSAGE);
        this.#health.set(engineId, unhealthy(message));
        this.emit('engine:init_failed', { engineId, error });
        continue;
      }
      await this.checkHealth(engineId).catch(() => this.#health.set(engineId, unhealthy(t('健康检查失败'))));
    }
  }

  /** Fails when the engine's own check fails; what was last seen stays then. */
  async checkHealth(engineId: string): Promise<EngineHealth> {
    const engine = this.#engines.get(engineId);
    if (!engine) return unhealthy(t('引擎不存在: {engineId}', { engineId }));
    const health = await engine.healthCheck();
    this.#health.set(engineId, health);
    return health;
  }

  /** Never fails, and keeps nobody waiting for an engine that hangs. */
  checkWithTimeout(engineId: string, timeoutMs = CHECK_TIMEOUT_MS): Promise<EngineHealth> {
    const checked = this.checkHealth(engineId).catch((error) =>
      unhealthy(t('healthCheck 抛错: {p0}', { p0: messageOf(error) })),
    );
    const late = wait(timeoutMs, undefined, { ref: false }).then(() => unhealthy(t('healthCheck 超时 (3s)')));
    return Promise.race([checked, late]);
  }

  async broadcastConfigPatch(patch: BrainConfigPatch): Promise<readonly EngineResult[]> {
    const results: EngineResult[] = [];
    for (const engine of this.getAll()) results.push(await this.#apply(patch, engine));
    return results;
  }

  async #apply(patch: BrainConfigPatch, engine: AgentEngine): Promise<EngineResult> {
    const { engineId } = engine;
    if (!engine.onConfigUpdate) return { engineId, applied: false, error: t('engine 未实现 onConfigUpdate') };
    try {
      await engine.onConfigUpdate(patch);
    } catch (error) {
      this.emit('engine:config_apply_failed', { engineId, error });
      return { engineId, applied: false, error: messageOf(error) };
    }
    this.emit('engine:config_applied', { engineId });
    return { engineId, applied: true };
  }
}

const unhealthy = (message: string): EngineHealth => ({ healthy: false, message, lastCheckedAt: Date.now() });
