// Models for side work of a chat. There is one such place: the summary of what was said long ago.

import { type Loose, record, text } from '../../src/base/loose.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { type AgentHome, readAgentHome } from '../home/agentHome.ts';
import { editSettings, partOf } from '../home/editHome.ts';
import { endpointFor } from '../model/endpoint.ts';
import { Refusal } from './refusal.ts';

/**
 * The keys are also the names under `auxiliary` in the settings. Listing and the check in
 * `requireSlot` both go by this table.
 */
const SLOTS: Readonly<Record<string, { readonly name: string; readonly desc: string; readonly consumer: string }>> = {
  compression: {
    name: i18nKey('总结长对话'),
    desc: i18nKey('对话太长时，把较早的内容总结成摘要'),
    consumer: 'summariser',
  },
};
/** As a provider: the chat's own. */
const MAIN = 'main';

export function listAuxiliary(home: string): Loose {
  const agent = readAgentHome(home);
  const main = record(agent.config.model);
  return {
    ok: true,
    main: { name: text(main.default), provider: text(main.provider), base_url: text(main.base_url) },
    slots: Object.keys(SLOTS).map((key) => slotOf(key, agent)),
  };
}

/**
 * Gives two views: `config` is what the settings say, `effective` what a call would use. If a
 * stored provider is gone, `config` still names it, while `effective` shows the chat's own
 * endpoint and both follow flags are true.
 */
function slotOf(key: string, home: AgentHome): Loose {
  const main = record(home.config.model);
  const { provider, model } = record(record(home.config.auxiliary)[key]);
  // `main` is a word of the slots, so it becomes the empty name, with which no provider is asked
  // for.
  const named = provider === MAIN ? '' : text(provider);
  const chosen = endpointFor({ provider: named, model: text(model) }, home);
  const endpoint = chosen ?? endpointFor({}, home);
  // When the provider is gone, the chat's own model does the work.
  const follows_main = named === '' || !chosen;
  return {
    ...{ key, ...SLOTS[key], keep_auto: false, defaults: { provider: MAIN, model: '' } },
    config: { provider: text(provider), model: text(model), api_key_set: Boolean(endpoint?.apiKey) },
    effective: {
      provider: endpoint?.provider ?? '',
      model: endpoint?.model ?? '',
      base_url: endpoint?.baseUrl ?? '',
      follows_main,
      model_follows_main: !chosen || text(model) === '' || text(model) === text(main.default),
    },
  };
}

/** A slot has a provider's model, with that provider's key and address. */
export function changeAuxiliary(home: string, key: string, { model, provider, ...others }: Loose): Loose {
  requireSlot(key);
  // Whatever isn't model or provider lands in `others`. The first such field refuses the whole
  // request, before anything is written.
  const [unknown] = Object.keys(others);
  if (unknown) throw new Refusal(400, 'field_unsupported', `"${unknown}" can't be set here`);
  const wanted = { provider: text(provider).trim(), model: text(model).trim() };
  // Tried against the current settings first, so that a choice without an endpoint never gets into
  // them.
  if (!wanted.model || !endpointFor(wanted, readAgentHome(home))) {
    throw new Refusal(404, 'model_not_configured', `No address is known for "${wanted.provider}"`);
  }
  // Merges into the slot's entry, so other fields stored there stay.
  editSettings(home, (settings) => {
    Object.assign(partOf(settings, 'auxiliary', key), wanted);
  });
  // Reads the settings again, so that the answer shows what now holds.
  return { ok: true, slot: slotOf(key, readAgentHome(home)) };
}

/** It follows the chat's own model again. */
export function resetAuxiliary(home: string, key: string): Loose {
  requireSlot(key);
  editSettings(home, (settings) => {
    // Puts a new entry in place of the old one instead of merging. With `main` and the chat's
    // current model, `slotOf` reports both follow flags as true.
    partOf(settings, 'auxiliary')[key] = { provider: MAIN, model: text(record(settings.model).default) };
  });
  return { ok: true, slot: slotOf(key, readAgentHome(home)) };
}

/**
 * Asks for own keys only, since a name such as `toString` would otherwise be found on any object.
 */
function requireSlot(key: string): void {
  if (!Object.hasOwn(SLOTS, key)) throw new Refusal(404, 'slot_unknown', `There is no place for a model "${key}"`);
}
