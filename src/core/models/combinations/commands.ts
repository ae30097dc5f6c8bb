// What pages ask of combinations: those that people have, and which one a chat runs through.

import { paidBalanceKnownEmpty } from '../../../base/billing/spendGuard.ts';
import { CodedError } from '../../../base/codedError.ts';
import { audit } from '../../../base/log/auditTrail.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { oneOf, validatePayload } from '../../../bridge/payloadChecks.ts';
import { rateLimit } from '../../../bridge/rateLimit.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { COMBINATION_STRATEGIES, type MoaSessionView, type MoaState } from '../../../bridge/requests/models.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { defaultModelRef } from '../settings/modelSettings.ts';
import { type Combinations, moaReferencesAllVelmaroPaid } from './combinations.ts';
import { pickUsableMoaPreset } from './runtimeState.ts';
import { combinationSpecToCamel, combinationSpecToSnake, modelsOf } from './spec.ts';

export interface CombinationCommandNeeds {
  readonly appConfig: AppConfig;
  readonly combinations: Combinations;
}

/** Letters of any language. Small and large ones are the same. */
const NAME = /^[\p{L}\p{N}][\p{L}\p{M}\p{N} ._+-]{0,39}$/u;
/**
 * Counts what `modelsOf` returns, so an aggregator or a judge doesn't use up one of the five
 * places.
 */
const MAX_MODELS = 5;

export function registerCombinationHandlers({ handle }: Registrar, needs: CombinationCommandNeeds): void {
  const { choices, runtime } = needs.combinations;
  handle('MOA_SESSION_PREF_GET', ({ key }) => sessionView(needs, text(key)));
  handle('MOA_SESSION_PREF_SET', (payload) => chooseForSession(needs, payload));
  handle('MOA_STATE', () => readMoaState(needs));
  handle('YELVO_API_MOA_SAVE', (payload) => saveCombination(needs, payload));
  handle('MOA_REMOVE', async (payload) => {
    // The service's names are keyed in trimmed small letters by `changeCombinations`, so the name
    // has to take the same form to match.
    const name = text(payload.name).trim().toLowerCase();
    const isReady = await runtime.changeCombinations((own) => {
      // An unknown name filters nothing out: the same set is written back and the request
      // succeeds.
      const others = Object.entries(own).filter(([other]) => other !== name);
      return Object.fromEntries(others);
    });
    if (!isReady) throw notReady();
    // Clears the default along with its combination, but only once the write is done, so a service
    // that isn't ready leaves both untouched.
    if (choices.getMoaDefaultPreset() === name) choices.setMoaDefaultPreset('');
    return readMoaState(needs);
  });
  handle('MOA_SET_DEFAULT', ({ name }) => {
    // The name isn't compared with the existing combinations. For one that the service doesn't
    // list, `readMoaState` answers with an empty `activeName`.
    choices.setMoaDefaultPreset(text(name));
    return readMoaState(needs);
  });
}

const notReady = () => new CodedError('RUNTIME_NOT_READY', t('AI 的后台服务还没准备好，请过几秒再试'));

/**
 * All checks run before the first write, so a rejected payload changes neither the service nor the
 * default.
 */
async function saveCombination(needs: CombinationCommandNeeds, payload: Sent<'YELVO_API_MOA_SAVE'>): Promise<MoaState> {
  rateLimit('YELVO_API_MOA_SAVE', 30);
  validatePayload(payload, 'YELVO_API_MOA_SAVE', { name: 'string' });
  const { choices, runtime } = needs.combinations;
  const label = payload.name.trim();
  // The typed form survives as the label while the key is in small letters: "My Team" is stored
  // under "my team" and, without a label of its own, shown as "My Team".
  const name = label.toLowerCase();
  // One letter or digit, then up to 39 more characters, which makes the 40 of the message. The `u`
  // flag counts code points, so a letter outside the basic plane counts once.
  if (!NAME.test(name)) {
    throw new CodedError('BAD_MOA_NAME', t('组合名只能有文字、数字、空格和 . _ + -，最多 40 个字'));
  }
  // Only an absent strategy becomes `moa`; any other value has to go through `oneOf`.
  const strategy = payload.strategy === undefined ? 'moa' : oneOf(COMBINATION_STRATEGIES, payload.strategy);
  const spec = combinationSpecToSnake(strategy, { ...payload, label: text(payload.label).trim() || label });
  // Counts the spec that will be stored, not the payload. Models that belong to another strategy
  // and slots with an empty model are gone by then: three reference models sent with `critic`
  // don't count.
  const models = modelsOf(combinationSpecToCamel(spec));
  if (models.length === 0) throw new CodedError('MOA_WITHOUT_MODELS', t('请至少选一个一起回答的模型'));
  if (models.length > MAX_MODELS) {
    throw new CodedError('MOA_WITH_TOO_MANY_MODELS', t('一个组合最多 {count} 个模型', { count: MAX_MODELS }));
  }
  // A combination of the same name is overwritten, so saving serves for both creating and editing.
  const isReady = await runtime.changeCombinations((own) => ({ ...own, [name]: spec }));
  if (!isReady) throw notReady();
  audit({ actor: 'user', action: 'model.combination.save', result: 'ok', subject: name, reason: strategy });
  // The first combination saved becomes the default; a later one leaves an existing default alone.
  if (!choices.getMoaDefaultPreset()) choices.setMoaDefaultPreset(name);
  return readMoaState(needs);
}

/**
 * After a write the cache has been dropped, so this asks the service again and the page gets the
 * new list. Without the service it still answers, with `isReady` false and no presets.
 */
async function readMoaState({ combinations: { choices, runtime } }: CombinationCommandNeeds): Promise<MoaState> {
  const state = await runtime.readMoaRuntimeState();
  const presets = state?.presets ?? [];
  const wanted = choices.getMoaDefaultPreset();
  // A default that the service no longer lists is reported as empty, though the stored choice is
  // kept.
  const activeName = presets.some(({ name }) => name === wanted) ? wanted : '';
  return { ok: true, isReady: state !== undefined, presets, activeName };
}

/**
 * Shows the effective state rather than the stored one: a session switched on is shown as off when
 * no preset can be found for it. Without the service the list is empty, yet a stored name still
 * counts as usable.
 */
async function sessionView(
  { combinations: { choices, runtime } }: CombinationCommandNeeds,
  key: string,
): Promise<MoaSessionView> {
  const choice = choices.getMoaChoice(key);
  const state = await runtime.readMoaRuntimeState();
  const preset = pickUsableMoaPreset(state, choice?.preset, choices.getMoaDefaultPreset());
  const presets = (state?.presets ?? []).map(({ name, label }) => ({ name, label }));
  // Spreading an empty text adds no property, so `preset` is absent rather than empty.
  return { on: choice?.on === true && preset !== '', presets, ...(preset && { preset }) };
}

async function chooseForSession(
  needs: CombinationCommandNeeds,
  payload: Sent<'MOA_SESSION_PREF_SET'>,
): Promise<MoaSessionView> {
  rateLimit('MOA_SESSION_PREF_SET', 60);
  validatePayload(payload, 'MOA_SESSION_PREF_SET', { key: 'string' });
  const { combinations } = needs;
  const { choices } = combinations;
  const { key, off, provision } = payload;
  // `on` has priority over `off`, which is its opposite: `off: false` means on. With neither as a
  // boolean the result is undefined, which is not the same as off.
  const on = typeof payload.on === 'boolean' ? payload.on : typeof off === 'boolean' ? !off : undefined;
  const wanted = text(payload.preset).trim();
  if (on !== true) {
    // Undefined is passed on as no choice at all, while an explicit off is stored as a choice and
    // keeps the wanted preset with it, unchecked.
    choices.setMoaChoice(key, on === undefined ? undefined : { on, ...(wanted && { preset: wanted }) });
    if (on === false) audit({ actor: 'user', action: 'model.combination.off', result: 'ok', subject: key });
    return sessionView(needs, key);
  }

  // Making a combination is allowed unless the page sends `provision: false`; leaving it out
  // counts as consent.
  const provided = await provide(needs, wanted, provision !== false);
  // Returns before anything is stored, so the session keeps its earlier choice. `provided` is
  // spread last so that its problem and its preset win over those of the view.
  if ('problem' in provided) return { ...(await sessionView(needs, key)), ...provided };
  const { preset, provisioned } = provided;
  // The preset may be empty here when the service isn't ready and no name is known; then only the
  // switch is stored.
  choices.setMoaChoice(key, { on: true, ...(preset && { preset }) });
  audit({ actor: 'user', action: 'model.combination.on', result: 'ok', subject: key, reason: preset });
  return { ...(await sessionView(needs, key)), ...(provisioned && { provisioned }) };
}

type Provided = Pick<MoaSessionView, 'provisioned'> & { readonly preset: string };

/** The combination to use; made when there is none. */
async function provide(
  { appConfig, combinations }: CombinationCommandNeeds,
  wanted: string,
  mayMake: boolean,
): Promise<Provided | (Pick<MoaSessionView, 'preset'> & { readonly problem: NonNullable<MoaSessionView['problem']> })> {
  const { choices, runtime } = combinations;
  const state = await runtime.readMoaRuntimeState();
  // A wanted name that doesn't exist is no error: the default or another usable combination takes
  // its place.
  let preset = pickUsableMoaPreset(state, wanted, choices.getMoaDefaultPreset());
  let provisioned: MoaSessionView['provisioned'];
  // Making one needs a known state. Without it the choice goes through unchecked, and
  // `resolveSessionMoa` looks again when the session starts.
  if (state && !preset) {
    // Where making is not allowed, the page gets the same problem as when there are too few
    // models.
    const made = mayMake
      ? await combinations.ensureUsableMoaPreset()
      : ({ ok: false, reason: 'not_enough_models' } as const);
    if (!made.ok) return { problem: made.reason };
    preset = made.preset;
    // `created` is missing when the fresh read in `ensureUsableMoaPreset` found a usable
    // combination after all; the page is then told of nothing new.
    if (made.created) provisioned = { name: made.created.name, label: made.created.label };
  }
  // Read again because `state` was taken before a combination may have been made. If none was,
  // this usually comes from the cache.
  const now = await runtime.readMoaRuntimeState();
  // A built-in `default` that isn't in the list has no known models, which gives an empty list and
  // so no balance check.
  const references = now?.presets.find(({ name }) => name === preset)?.models ?? [];
  const isPaid = moaReferencesAllVelmaroPaid(references, defaultModelRef(appConfig).provider);
  if (isPaid && (await paidBalanceKnownEmpty())) return { preset, problem: 'needs_recharge' };
  return { preset, ...(provisioned && { provisioned }) };
}
