// Models for side work of chats, such as the summary of what was said long ago. They stand in the agent's settings.

import { CodedError } from '../../base/codedError.ts';
import { finiteNumber, type Loose, list, present, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { validatePayload } from '../../bridge/payloadChecks.ts';
import { rateLimit } from '../../bridge/rateLimit.ts';
import type { AuxPatch, AuxSlot, AuxSlotList } from '../../bridge/requests/models.ts';
import type { CommandNeeds } from './register.ts';

const PATH = '/v1/models/auxiliary';

/**
 * Registers one command that reads the slots and two that change them. Both changes answer with
 * the whole list read anew from the service, so the caller sees what now holds and not what it
 * asked for.
 */
export function registerAuxiliary({ handle }: Registrar, { door, log }: CommandNeeds): void {
  // The command name is handed on to ensureReady, which uses it to name the caller in the log.
  const read = async (command: string) => toAuxList(record(await door.ensureReady(command).getRaw(PATH)));
  handle('YELVO_API_AUX_LIST', () => {
    door.ensureAuth();
    return read('aux-list');
  });
  handle('YELVO_API_AUX_SET', async (payload) => {
    // The order matters: the rate limit comes first, then the shape of the payload, then the
    // sign-in, and the service is asked only after all three have let the call pass.
    rateLimit('YELVO_API_AUX_SET', 30);
    validatePayload(payload, 'YELVO_API_AUX_SET', { key: 'string', patch: 'object' });
    door.ensureAuth();
    const { key, patch } = payload;
    // Logs the names of the changed fields without their values, because a patch may carry an API
    // key.
    log.audit('yelvo-api', '设辅助模型', { key, fields: Object.keys(patch) });
    try {
      await door.ensureReady('aux-set').requestRaw('PUT', pathOf(key), auxPatchToBody(patch));
    } catch (error) {
      // Just this one refusal is turned into advice on where to fill in the model's address and
      // key. Any other error goes on unchanged.
      if (record(error).errorCode !== 'model_not_configured') throw error;
      throw new CodedError('MODEL_NOT_CONFIGURED', t('请先在「设置 → AI 模型」填好这个模型的接口地址和密钥'));
    }
    // Stands outside the try, so a failure to read the list is not mistaken for a refusal of the
    // change.
    return read('aux-set');
  });
  handle('YELVO_API_AUX_RESET', async (payload) => {
    rateLimit('YELVO_API_AUX_RESET', 30);
    validatePayload(payload, 'YELVO_API_AUX_RESET', { key: 'string' });
    door.ensureAuth();
    await door.ensureReady('aux-reset').deleteRaw(pathOf(payload.key));
    return read('aux-reset');
  });
}

/**
 * Encoding keeps the key within one path segment: a key a/b becomes a%2Fb and can't point to
 * another route.
 */
const pathOf = (key: string) => `${PATH}/${encodeURIComponent(key)}`;

/**
 * A reply without ok counts as a success; only an explicit false says otherwise. A missing limit
 * becomes null, so callers can tell it from a number.
 */
export const toAuxList = ({ main, max_concurrency, ok, slots }: Loose): AuxSlotList => ({
  ok: ok !== false,
  main: {
    name: text(record(main).name),
    provider: text(record(main).provider),
    baseUrl: text(record(main).base_url),
  },
  maxConcurrency: finiteNumber(max_concurrency) ?? null,
  slots: list(slots).map(record).map(toAuxSlot),
});

/**
 * Turns the service's snake_case slot into the bridge's form. The config part is what was set for
 * the slot, the effective part what is in use, with flags for what follows the main model. Of the
 * key, this form carries whether one is set and its masked text.
 */
export function toAuxSlot(slot: Loose): AuxSlot {
  const [config, effective] = [record(slot.config), record(slot.effective)];
  // Has three states: true, false, and null when the service sent no boolean. Reading it as false
  // would make an unset choice look like a decision.
  const { universal_fallback: universalFallback } = config;
  return {
    key: text(slot.key),
    name: t(text(slot.name)),
    desc: t(text(slot.desc)),
    consumer: text(slot.consumer),
    keepAuto: slot.keep_auto === true,
    keepAutoReason: text(slot.keep_auto_reason),
    defaults: record(slot.defaults),
    config: {
      provider: text(config.provider),
      model: text(config.model),
      baseUrl: text(config.base_url),
      apiMode: text(config.api_mode),
      reasoningEffort: text(config.reasoning_effort),
      apiKeySet: config.api_key_set === true,
      apiKeyMasked: config.api_key_masked ?? null,
      timeout: finiteNumber(config.timeout) ?? null,
      extraBody: record(config.extra_body),
      fallbackChain: list(config.fallback_chain),
      universalFallback: typeof universalFallback === 'boolean' ? universalFallback : null,
    },
    effective: {
      provider: text(effective.provider),
      model: text(effective.model),
      baseUrl: text(effective.base_url),
      followsMain: effective.follows_main === true,
      modelFollowsMain: effective.model_follows_main === true,
    },
  };
}

/** Only these names are put in the service's form: what they hold may be somebody else's. */
export const auxPatchToBody = (patch: AuxPatch): Loose =>
  present({
    provider: patch.provider,
    model: patch.model,
    base_url: patch.baseUrl,
    api_key: patch.apiKey,
    api_mode: patch.apiMode,
    reasoning_effort: patch.reasoningEffort,
    timeout: patch.timeout,
    extra_body: patch.extraBody,
    fallback_chain: patch.fallbackChain,
    universal_fallback: patch.universalFallback,
  });
