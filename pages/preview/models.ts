// Own channels and combinations of models of the scripted main process.

import type { MoaPreset, MoaSessionView, MoaState } from '../../src/bridge/requests/models.ts';
import { scriptedRuntimeSettings } from './resources.ts';

interface Saved {
  readonly id: string;
  readonly name?: string;
  readonly baseUrl?: string;
  readonly model?: string;
}

/** `providers` gains and loses what people add and remove. */
export function scriptedModels(providers: Record<string, unknown>) {
  // The order has a meaning: the first preset is the default, and state gives its name as
  // activeName.
  let presets: readonly MoaPreset[] = [];
  // From the key of a session to the name of its preset. A key that is present means the
  // combination is on, so switching off deletes it.
  const chosen = new Map<string, string>();
  let summariser = { provider: '', model: '' };
  // Built anew at each call, so that it shows the current summariser. An empty model means that
  // the slot follows the main model.
  const auxiliary = async () => ({
    slots: [
      {
        key: 'compression',
        name: 'Summarise long chats',
        desc: 'When a chat gets too long, its older part becomes a summary',
        config: summariser,
        effective: { followsMain: summariser.model === '' },
      },
    ],
  });
  const state = (): MoaState => ({ ok: true, isReady: true, presets, activeName: presets[0]?.name ?? '' });
  // A session without a choice of its own shows the default preset but counts as off. With no
  // presets at all, the field preset is left out.
  const view = (key: string): MoaSessionView => {
    const preset = chosen.get(key) ?? presets[0]?.name;
    return { on: chosen.has(key), presets, ...(preset && { preset }) };
  };
  return {
    customLlmSave: async ({ id, ...channel }: Saved) => {
      // Writes into the caller's own object. The fixed fields come after the channel's and win,
      // and saving an id again replaces its whole entry.
      providers[id] = { ...channel, configured: true, customLlm: true, models: [], apiKeyMasked: '••••5678' };
      return { ok: true, id };
    },
    onYelvoApiWarmup: () => () => {},
    customLlmRemove: async ({ id }: Saved) => {
      delete providers[id];
      return { ok: true };
    },
    modelCatalogGet: async () => null,
    modelLastAutoSwitch: async () => null,
    moaState: async () => state(),
    moaRemove: async (name: string) => {
      presets = presets.filter((preset) => preset.name !== name);
      return state();
    },
    moaSetDefault: async (name: string) => {
      // Only the named preset moves: a, b, c with c chosen becomes c, a, b, as sorting keeps the
      // order of equals. An unknown name changes nothing.
      presets = presets.toSorted((one, other) => Number(other.name === name) - Number(one.name === name));
      return state();
    },
    moaSessionPrefGet: async ({ key }: { key: string }) => view(key),
    moaSessionPrefSet: async ({ key, on, preset }: { key: string; on?: boolean; preset?: string }) => {
      // Nothing is stored in this case; the answer shows the session as it was, together with the
      // problem.
      if (on && presets.length === 0) return { ...view(key), problem: 'not_enough_models' };
      // The name of the default is stored, not a link to it, so a later change of the default
      // doesn't touch this session.
      if (on) chosen.set(key, preset ?? presets[0]?.name ?? '');
      else chosen.delete(key);
      return view(key);
    },
    yelvoApi: {
      ...scriptedRuntimeSettings(),
      auxList: auxiliary,
      auxSet: (_key: string, patch: typeof summariser) => {
        summariser = patch;
        return auxiliary();
      },
      auxReset: () => {
        summariser = { provider: '', model: '' };
        return auxiliary();
      },
      moaSave: async ({ name, strategy, referenceModels = [] }: MoaPreset) => {
        // A name of blanks alone rejects the promise before the presets are changed.
        if (!name.trim()) throw new Error('组合名只能有文字、数字、空格和 . _ + -，最多 40 个字');
        // References that are plain strings remain in referenceModels but don't enter models.
        const models = referenceModels.filter((model) => typeof model === 'object');
        const params = { steps: [], candidates: [], judge: '', criticModel: '' };
        // The lower-case name is what moaRemove and moaSetDefault compare with, while the label
        // keeps the spelling: "Fast Team" is found as "fast team".
        const preset = { name: name.toLowerCase(), label: name, builtin: false, strategy, models, referenceModels };
        // Added at the end, so the default stays the same unless this is the first preset.
        presets = [...presets, { ...preset, aggregatorModel: '', params }];
        return state();
      },
    },
  };
}
