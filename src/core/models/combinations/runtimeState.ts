// The combinations of models as the agent's runtime service has them. Without the service nothing is known, and a chat runs
// without a combination or as it did before.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, list, record, text } from '../../../base/loose.ts';
import type { MoaPreset } from '../../../bridge/requests/models.ts';
import type { YelvoApiBridge } from '../runtimeBridge/bridge.ts';
import { combinationSpecToCamel, modelsOf } from './spec.ts';

/**
 * The longest time a change made elsewhere can stay unseen by unforced reads; writes through this
 * class drop the cache at once.
 */
const STATE_TTL_MS = 15_000;
const READ_TIMEOUT_MS = 8000;
const WRITE_TIMEOUT_MS = 10_000;
const COMBINATIONS = '/v1/models/combinations';
const SWITCH = '/v1/models/moa';

export interface MoaRuntimeState {
  readonly presets: readonly MoaPreset[];
  readonly dispatchEnabled: boolean;
  /** The service's environment decides. */
  readonly envOverride?: boolean;
  readonly builtinReady: boolean;
}

export interface CombinationRuntimeNeeds {
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'getClientIfReady'>;
  readonly log: Log;
}

export class CombinationRuntime {
  readonly #needs: CombinationRuntimeNeeds;
  /**
   * Set only by a read in which both requests succeeded. A failed read neither stores nor clears
   * anything, so a forced read that fails leaves the earlier state for unforced ones until it
   * expires.
   */
  #known: { readonly at: number; readonly state: MoaRuntimeState } | undefined;

  constructor(needs: CombinationRuntimeNeeds) {
    this.#needs = needs;
  }

  async readMoaRuntimeState(force = false): Promise<MoaRuntimeState | undefined> {
    // `performance.now()` only moves forward, so setting the system clock can't stretch or cut the
    // 15 seconds. At 14,999 ms the kept state is returned, at 15,000 ms it is read anew.
    if (!force && this.#known && performance.now() - this.#known.at < STATE_TTL_MS) return this.#known.state;
    try {
      const client = this.#needs.yelvoApiBridge.getClientIfReady();
      if (!client) return undefined;
      // Both answers are needed for one state; if either request fails, the whole read counts as
      // failed and no half-filled state is kept.
      const [combinations, dispatch] = await Promise.all([
        client.getRaw(COMBINATIONS, READ_TIMEOUT_MS),
        client.getRaw(SWITCH, READ_TIMEOUT_MS),
      ]);
      const state = stateOf(record(combinations), record(dispatch));
      this.#known = { at: performance.now(), state };
      return state;
    } catch {
      return undefined; // as without the service
    }
  }

  /**
   * Has to follow each write to the service, or readers would see the old state for up to 15
   * seconds.
   */
  invalidateMoaRuntimeState(): void {
    this.#known = undefined;
  }

  /** Whether combinations are allowed now. Nothing while the service isn't ready. */
  async ensureMoaDispatchArmed(): Promise<boolean | undefined> {
    const { log, yelvoApiBridge } = this.#needs;
    const state = await this.readMoaRuntimeState();
    if (!state) return undefined;
    if (state.dispatchEnabled) return true;
    // The environment holds the switch off, so no attempt is made to turn it on. An override of
    // true, or none, goes on to the request below.
    if (state.envOverride === false) {
      log.warn('moa', '环境变量 QUORVANE_VIRTUAL_MODEL_DISPATCH 把多模型协同总闸压成关，本会话无法走组合');
      return false;
    }
    // Asked for separately, since the state above may come from the cache while the service has
    // stopped being ready.
    const client = yelvoApiBridge.getClientIfReady();
    if (!client) return undefined;
    try {
      await client.post(`${SWITCH}:settings`, { enabled: true }, READ_TIMEOUT_MS);
      // Otherwise the kept state would still say that dispatch is disabled, and the next session
      // would send the same request again.
      this.invalidateMoaRuntimeState();
      log.audit('moa', '按用户在对话里的开启动作打开多模型协同总闸', { source: 'composer-toggle' });
      return true;
    } catch (error) {
      log.warn('moa', '打开多模型协同总闸失败，本会话按不走组合处理', { error: messageOf(error) });
      return false;
    }
  }

  /** Changes the user's own combinations, by name. False when the service isn't ready. */
  async changeCombinations(change: (own: Readonly<Record<string, Loose>>) => Readonly<Record<string, Loose>>) {
    const client = this.#needs.yelvoApiBridge.getClientIfReady();
    if (!client) return false;
    const { combinations } = record(await client.getRaw(COMBINATIONS, READ_TIMEOUT_MS));
    // Built-in rows are left out so that they aren't written back as the user's own; rows without
    // a name have no key to be stored under.
    const own = list(combinations)
      .map(record)
      .filter(({ builtin, name }) => builtin !== true && text(name).trim());
    const specs = this.#byName(own);
    await client.put(COMBINATIONS, { combinations: change(specs) }, WRITE_TIMEOUT_MS);
    this.invalidateMoaRuntimeState();
    return true;
  }

  /** Names are the same in small and large letters, and are kept in small ones. */
  #byName(rows: readonly Loose[]): Readonly<Record<string, Loose>> {
    const kept = new Map<string, Loose>();
    for (const row of rows) {
      const name = text(row.name).trim().toLowerCase();
      const before = kept.get(name);
      const stays = before && row.name !== name ? before : row;
      if (before) {
        const dropped = stays === row ? before.name : row.name;
        this.#needs.log.warn('moa', '组合名大小写撞名，保留小写那条', { dropped, kept: stays.name });
      }
      kept.set(name, stays);
    }
    return Object.fromEntries([...kept].map(([name, { spec }]) => [name, record(spec)]));
  }
}

/**
 * Flags count only as a strict `true`, so a missing or odd value reads as disabled or not ready.
 * `envOverride` is left out unless it is a boolean, which keeps "no override" apart from "forced
 * off".
 */
function stateOf({ combinations }: Loose, dispatch: Loose): MoaRuntimeState {
  const { builtin_ready, dispatch_enabled, env_override } = dispatch;
  return {
    presets: list(combinations)
      .map(record)
      .filter(({ name }) => text(name) !== '')
      .map(presetOf),
    dispatchEnabled: dispatch_enabled === true,
    ...(typeof env_override === 'boolean' && { envOverride: env_override }),
    builtinReady: builtin_ready === true,
  };
}

/**
 * The label comes from the raw spec because `combinationSpecToCamel` doesn't carry it; without one
 * the name is shown.
 */
function presetOf({ name, builtin, spec }: Loose): MoaPreset {
  const whole = combinationSpecToCamel(spec);
  const label = text(record(spec).label) || text(name);
  return { ...whole, name: text(name), builtin: builtin === true, label, models: modelsOf(whole) };
}

/** The wanted combination if there is one, else the default, else any. Empty when there is none. */
export function pickUsableMoaPreset(
  state: MoaRuntimeState | undefined,
  wanted: string | undefined,
  defaultPreset: string,
): string {
  const own = state?.presets.filter(({ builtin }) => !builtin) ?? [];
  // Without a state every non-empty name passes, so a cold start keeps the person's choice. With
  // one, the name has to be an own combination, or `default` while the built-in one is ready.
  const exists = (name: string) =>
    name !== '' && (!state || own.some((preset) => preset.name === name) || (name === 'default' && state.builtinReady));
  // The wanted name is tested before the default: if "a" is gone and the default "b" exists, "b"
  // is taken.
  const named = [wanted ?? '', defaultPreset].map((name) => name.trim()).find(exists);
  return named ?? own[0]?.name ?? (state?.builtinReady ? 'default' : '');
}
