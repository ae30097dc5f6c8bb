// Makes another model the main one. A request may be as loose as a person's words; the answer tells what holds then, by
// looking: a switch counts only once the agent's own settings show it.

import { isFreeModel } from '../../../base/billing/spendGuard.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { FREE_RELAY_MODEL } from '../../accounts/cloudAddresses.ts';
import type { OfferedModel } from '../catalog/knownModels.ts';
import { resolveModelSelection } from '../catalog/modelIds.ts';
import { isCustomLlmId, PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';
import { chooseDefaultModel, type DefaultChannelNeeds } from '../settings/defaultChannel.ts';
import { defaultModelRef } from '../settings/modelSettings.ts';
import {
  isSameModel,
  listMainModelChoices,
  type MainModel,
  type MainModelSource,
  modelsToChoose,
  readEffectiveMainModel,
} from './mainModel.ts';

export type MainModelNeeds = DefaultChannelNeeds & MainModelSource;

/**
 * Both fields are `unknown` because they are taken as they come; `targetOf` turns them into text.
 */
export interface MainModelRequest {
  /** An id, with or without its provider, a name as people see it, or "auto". */
  readonly model?: unknown;
  /**
   * Decides when given, in upper or lower case, even if its list lacks the model. When it is
   * missing, the model's words have to lead to one.
   */
  readonly provider?: unknown;
}

export interface MainModelTarget {
  /**
   * Empty when neither the request nor the present choice gives one; `setMainModel` refuses that.
   */
  readonly provider: string;
  readonly model: string;
  /** The platform picks the model. */
  readonly auto: boolean;
}

/**
 * `current` is read at the moment of refusal. After a save that the agent missed it is already the
 * new model, not the one before.
 */
export type MainModelSwitch =
  | { readonly ok: true; readonly before: MainModel; readonly after: MainModel; readonly message: string }
  | { readonly ok: false; readonly code: string; readonly error: string; readonly current: MainModel };

export function resolveMainModelTarget(needs: MainModelSource, request: MainModelRequest): MainModelTarget {
  const target = targetOf(needs, request);
  // Whichever free model was meant, the platform gets the one id `FREE_RELAY_MODEL`. The same free
  // id at another provider is left alone.
  const auto = target.provider === PLATFORM_CHANNEL_PROVIDER && isFreeModel(target.model);
  return { ...target, ...(auto && { model: FREE_RELAY_MODEL }), auto };
}

type Target = Omit<MainModelTarget, 'auto'>;

/**
 * Tries the named provider, then the platform for a free model, then the present provider, then a
 * single other one with a key. If none offers the model, the words stay as they are with the
 * present provider.
 */
function targetOf(needs: MainModelSource, request: MainModelRequest): Target {
  const given = text(request.provider).trim().toLowerCase();
  const isChannel = isCustomLlmId(given);
  // An own channel such as `custom:0123abcd` is looked up as `custom`, and its full id is put back
  // below.
  const selection = resolveModelSelection(request.model, isChannel ? 'custom' : given);
  const { model } = selection;
  const provider = isChannel ? given : selection.provider;
  // Turns a name into the id of the provider's list, and gives nothing when the list has no such
  // model.
  const at = (id: string): Target | undefined => {
    const known = modelsToChoose(needs, id).find((offered) => isMeant(offered, model));
    return known && { provider: id, model: known.id };
  };
  if (provider) return at(provider) ?? { provider, model };
  // Has to come before the search, or a free model could end up with the present provider.
  if (isFreeModel(model)) return { provider: PLATFORM_CHANNEL_PROVIDER, model };
  const current = defaultModelRef(needs.appConfig).provider;
  const withKey = listMainModelChoices(needs).filter(({ keyConfigured }) => keyConfigured);
  const elsewhere = withKey.flatMap((choice) => at(choice.provider) ?? []);
  // Two other providers with the same model leave the choice open, so neither is taken.
  return at(current) ?? (elsewhere.length === 1 ? elsewhere[0] : undefined) ?? { provider: current, model };
}

const isMeant = ({ id, name }: OfferedModel, words: string) => isSameModel(id, words) || isSameModel(name, words);

/** Never fails. Whoever calls it for somebody waits for the model change before it. */
export async function setMainModel(needs: MainModelNeeds, request: MainModelRequest): Promise<MainModelSwitch> {
  const refused = (code: string, error: string): MainModelSwitch => ({
    ok: false,
    code,
    error,
    current: readEffectiveMainModel(needs),
  });
  // Read before the save, which changes the settings that it comes from.
  const before = readEffectiveMainModel(needs);
  const { provider, model, auto } = resolveMainModelTarget(needs, request);
  if (!model) return refused('MODEL_REQUIRED', t('模型 ID 不能为空'));
  if (!provider) {
    const error = t('不知道「{p0}」属于哪个模型通道，请先用 get_main_model 查可选模型，再带上通道一起设置', {
      p0: model,
    });
    return refused('PROVIDER_UNKNOWN', error);
  }
  try {
    await chooseDefaultModel(needs, { provider, model, auto });
  } catch (error) {
    // Keeps the error's own code, so that callers can tell the causes apart; only an error without
    // one gets the general code.
    return refused(text(record(error).code) || 'SET_DEFAULT_FAILED', userFacingError(error, t('保存失败')));
  }
  const after = readEffectiveMainModel(needs);
  // The settings name an own channel just `custom`, so `custom:0123abcd` is compared as that.
  if (after.provider !== (isCustomLlmId(provider) ? 'custom' : provider) || !isSameModel(after.modelId, model)) {
    return refused('MODEL_NOT_APPLIED', t('主模型没有切换，当前仍是「{p0}」', { p0: before.model || '—' }));
  }
  // The save is not undone here: the new model stays chosen, and only the agent lags behind.
  if (!after.runtimeInSync) {
    const error = t('主模型已保存为「{p0}」，但运行时还没换过来，请到「设置 → AI 模型」点刷新确认', {
      p0: after.model,
    });
    return refused('MODEL_RUNTIME_NOT_SYNCED', error);
  }
  const message = t('主模型已切换为「{model}」（{channel}）', { model: after.model, channel: after.channel });
  return { ok: true, before, after, message };
}
