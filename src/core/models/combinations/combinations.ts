// Several models on one question: whether a chat runs through a combination, and making one where people have none yet.

import { isVelmaroPaidModel } from '../../../base/billing/spendGuard.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ModelOfProvider } from '../../../bridge/requests/models.ts';
import { PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';
import { defaultModelRef } from '../settings/modelSettings.ts';
import { type Candidate, type CandidateNeeds, collectMoaCandidates, pickReferenceModels } from './candidates.ts';
import { CombinationChoices, type MoaChoice } from './choices.ts';
import { CombinationRuntime, type CombinationRuntimeNeeds, pickUsableMoaPreset } from './runtimeState.ts';
import { combinationSpecToSnake } from './spec.ts';

export interface CombinationNeeds extends CandidateNeeds, CombinationRuntimeNeeds {
  /**
   * The type is read off the CombinationChoices constructor, so a change of its first parameter
   * reaches every creator of Combinations through the type checker.
   */
  readonly scope: ConstructorParameters<typeof CombinationChoices>[0];
}

/** What a session starts with. */
export type SessionMoa = { readonly enabled: false } | { readonly enabled: true; readonly preset: string };

/**
 * `buildAutoCombination` sets `name` and `source` to the same word. `name` becomes the key under
 * which the service stores the spec, while `label` is translated text for people.
 */
export interface AutoCombination {
  readonly name: string;
  readonly label: string;
  readonly referenceModels: readonly ModelOfProvider[];
  readonly source: 'platform' | 'configured';
}

export type UsablePreset =
  | { readonly ok: true; readonly preset: string; readonly created?: AutoCombination }
  | { readonly ok: false; readonly reason: 'runtime_not_ready' | 'not_enough_models' | 'save_failed' };

const OFF: SessionMoa = { enabled: false };

/**
 * Joins two kinds of state: `choices` holds what was picked per session and as default, `runtime`
 * holds what the service reports. A preset is used only after both have been put together by
 * `pickUsableMoaPreset`.
 */
export class Combinations {
  readonly #needs: CombinationNeeds;
  readonly choices: CombinationChoices;
  readonly runtime: CombinationRuntime;

  constructor(needs: CombinationNeeds) {
    this.#needs = needs;
    this.choices = new CombinationChoices(needs.scope);
    this.runtime = new CombinationRuntime(needs);
  }

  /** For a new session. `explicit` wins over what was chosen for it before. */
  async resolveSessionMoa(key: string, explicit?: MoaChoice): Promise<SessionMoa> {
    const { log } = this.#needs;
    // An explicit choice replaces the stored one as a whole. With `{ on: true }` and no preset, a
    // preset stored for this session is ignored and the default is tried next.
    const choice = explicit ?? this.choices.getMoaChoice(key);
    if (!choice?.on) return OFF;
    const state = await this.runtime.readMoaRuntimeState();
    // With an undefined state the names can't be checked, so the first non-empty one of the wanted
    // and the default is taken as it is.
    const preset = pickUsableMoaPreset(state, choice.preset, this.choices.getMoaDefaultPreset());
    if (!preset) {
      log.warn('moa', '本会话要求走组合，但没有任何可用的组合，按不走组合处理', { key, wanted: choice.preset });
      return OFF;
    }
    // Three outcomes: false turns the combination off for this session, true lets it run, and
    // undefined means the service couldn't be asked, in which case the preset is still handed out.
    const isArmed = await this.runtime.ensureMoaDispatchArmed();
    if (isArmed === false) return OFF;
    if (isArmed === undefined) log.info('moa', '运行时未就绪，无法核对总闸；按偏好走组合（引擎冷启动路径）');
    return { enabled: true, preset };
  }

  /** A combination that chats can use; made of the models at hand when there is none. */
  async ensureUsableMoaPreset(): Promise<UsablePreset> {
    const { appConfig, log } = this.#needs;
    // Reads past the cache, since a state up to 15 seconds old could miss a combination saved
    // meanwhile and a needless one would be made.
    const state = await this.runtime.readMoaRuntimeState(true);
    // This has to come before the pick below, which accepts any non-empty name when there is no
    // state and would report an unchecked default as usable.
    if (!state) return { ok: false, reason: 'runtime_not_ready' };
    const present = pickUsableMoaPreset(state, undefined, this.choices.getMoaDefaultPreset());
    if (present) return { ok: true, preset: present };
    const { provider, model } = defaultModelRef(appConfig);
    const candidates = await collectMoaCandidates(this.#needs);
    const made = buildAutoCombination({ main: { provider, model }, ...candidates });
    if (!made) {
      const counts = { relay: candidates.relayModels.length, own: candidates.ownModels.length };
      log.info('moa', '自动建默认组合：可用聊天模型不足 2 个，放弃', { provider, model, ...counts });
      return { ok: false, reason: 'not_enough_models' };
    }
    try {
      const { name, label, referenceModels, source } = made;
      // The chat's own model leads, whichever that is by then.
      const aggregatorModel = { provider: 'auto', model: 'auto' };
      const spec = combinationSpecToSnake('moa', { label, referenceModels, aggregatorModel });
      // The user's other combinations are spread first, so they stay, and an own one already
      // called `name` is replaced.
      if (!(await this.runtime.changeCombinations((own) => ({ ...own, [name]: spec })))) {
        return { ok: false, reason: 'runtime_not_ready' };
      }
      // Selected only after the write went through; otherwise the default could name a combination
      // that the service doesn't have.
      this.choices.setMoaDefaultPreset(name);
      const references = referenceModels.map((reference) => `${reference.provider}:${reference.model}`);
      log.audit('moa', '按可用模型自动建了默认组合并选中', { name, source, references, aggregator: model });
      return { ok: true, preset: name, created: made };
    } catch (error) {
      // Reading or writing the list throws here when the service fails, whereas a missing client
      // gives false above and is reported as `runtime_not_ready`.
      log.warn('moa', '自动建默认组合写入失败', { error: messageOf(error) });
      return { ok: false, reason: 'save_failed' };
    }
  }
}

export function buildAutoCombination(input: {
  readonly main: ModelOfProvider;
  readonly relayModels: readonly Candidate[];
  readonly ownModels: readonly Candidate[];
  readonly maxReferences?: number;
}): AutoCombination | undefined {
  const { main, maxReferences = 3, ownModels, relayModels } = input;
  if (!main.model) return undefined;
  // Keeps the number between 2 and 3: a request for 5 gives 3, and one for 1 gives 2, the least
  // that the loop below accepts.
  const most = Math.min(Math.max(maxReferences, 2), 3);
  const sources = [
    { name: 'platform', label: t('平台组合'), models: relayModels },
    { name: 'configured', label: t('已配置模型组合'), models: ownModels },
  ] as const;
  // The platform's models are tried first, and the two lists are never mixed. One usable relay
  // model and two own ones give `configured`; one of each gives nothing.
  for (const { name, label, models } of sources) {
    const referenceModels = pickReferenceModels(models, main.model, most);
    if (referenceModels.length >= 2) return { name, label, referenceModels, source: name };
  }
  return undefined;
}

/** Where all advisers are paid models of the platform, an empty balance silences all of them. */
export function moaReferencesAllVelmaroPaid(references: readonly ModelOfProvider[], mainProvider: string): boolean {
  const isPaid = ({ provider, model }: ModelOfProvider) => {
    // An empty provider or `auto` stands for the chat's own provider, so such a slot counts as
    // paid or not by what the chat uses.
    const own = (['', 'auto'].includes(provider) ? mainProvider : provider).toLowerCase();
    return own === PLATFORM_CHANNEL_PROVIDER && isVelmaroPaidModel(own, model);
  };
  // `every` is true for an empty list, so without the length check a combination with no known
  // models would pass as fully paid.
  return references.length > 0 && references.every(isPaid);
}
