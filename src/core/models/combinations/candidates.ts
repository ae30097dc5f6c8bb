// Which models a combination can be made of, the ablest first.

import { isVelmaroPaidModel, paidBalanceKnownEmpty } from '../../../base/billing/spendGuard.ts';
import { list, text } from '../../../base/loose.ts';
import type { PublicModelPrice } from '../../../bridge/requests/billing.ts';
import type { ModelOfProvider } from '../../../bridge/requests/models.ts';
import { canonicalModelId, normalizeModelId } from '../catalog/modelIds.ts';
import { PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';
import type { ModelRegistry } from '../catalog/registry.ts';
import type { CredentialSource } from '../settings/credentials.ts';
import { DEFAULT_PROFILE, readModelSettings } from '../settings/modelSettings.ts';

/**
 * The vendor tells which house a model comes from; without one, houseOf takes it from the model's
 * name.
 */
export interface Candidate extends ModelOfProvider {
  readonly vendor?: string;
}

export interface CandidateNeeds extends CredentialSource {
  readonly modelRegistry: Pick<ModelRegistry, 'getProviderStatus' | 'listPremiumProviders'>;
  /** Absent without an account service. */
  readonly serviceAuth?: {
    fetchPublicModels(): Promise<readonly PublicModelPrice[]>;
    /**
     * Null means that the list isn't known, which is different from an empty list: see
     * platformModels.
     */
    fetchUsableModelIds(apiKey: string): Promise<readonly string[] | null>;
  };
}

/** They write no texts, or stand for other models. */
const excluded = /^auto$|embed|rerank|image|video|tts|asr|whisper|speech|audio|moderation|ocr|legacy/i;
const small = /mini|lite|flash|nano|haiku|turbo|luna|small|free|air/i;
/** The first that fits counts. */
const families: readonly RegExp[] = [
  /^claude/,
  /^(?:gpt|o\d)/,
  /^gemini/,
  /^deepseek/,
  /^qwen/,
  /^kimi/,
  /^glm/,
  /^grok/,
  /^doubao/,
  /^(?:hy|hunyuan)/,
  /^minimax/,
];

/**
 * Lower is abler. The family gives 0 to 10 and an unknown one 11; a small model gets 12 more,
 * which puts it behind all that aren't small. An id starting with "claude" has 0, one starting
 * with "kimi" 5, an unknown one 11, and "claude-haiku" 12.
 */
function priorityOf({ provider, model }: Candidate): number {
  const id = normalizeModelId(model, provider);
  const family = families.findIndex((words) => words.test(id));
  return (family < 0 ? families.length : family) + (small.test(id) ? families.length + 1 : 0);
}

/**
 * Drops unsuitable models and repeats, then sorts. The sort is stable, so among equals the
 * caller's order decides, and of two entries with the same provider and model the earlier one
 * stays. The same model at two providers counts as two.
 */
export function rankCandidates(models: readonly Candidate[]): readonly Candidate[] {
  const byName = new Map<string, Candidate>();
  for (const candidate of models) {
    const name = `${candidate.provider}/${candidate.model}`.toLowerCase();
    // A channel for which no model was chosen comes with an empty name and is dropped here.
    if (candidate.model && !excluded.test(candidate.model) && !byName.has(name)) byName.set(name, candidate);
  }
  return [...byName.values()].toSorted((one, other) => priorityOf(one) - priorityOf(other));
}

/** From different houses where possible: models of one house err alike. None when there aren't two. */
export function pickReferenceModels(
  candidates: readonly Candidate[],
  aggregator: string,
  maxReferences = 3,
): readonly Candidate[] {
  const ranked = rankCandidates(candidates);
  // Compared by model name alone: the same model at another provider is the leading model too.
  const isLead = ({ model }: Candidate) => model.toLowerCase() === aggregator.toLowerCase();
  const others = ranked.filter((candidate) => !isLead(candidate));
  const houses = new Map<string, Candidate>();
  // The list is ranked, so the first of a house is its ablest.
  for (const candidate of others) if (!houses.has(houseOf(candidate))) houses.set(houseOf(candidate), candidate);
  const picked = [...houses.values()].slice(0, maxReferences);
  // Stand-bys for when there are fewer than two houses: first further models of houses already
  // picked, then the leading model itself, once. With "a", "b" and "c" of one house, "a" is picked
  // and "b" joins it; with just "a" and the leading model, that one becomes the second.
  const more = [...others.filter((candidate) => !picked.includes(candidate)), ...ranked.filter(isLead).slice(0, 1)];
  // Two is the least, even if maxReferences is lower. When the stand-bys run out before that, the
  // result is empty rather than a single model.
  while (picked.length < 2) {
    const next = more.shift();
    if (!next) return [];
    picked.push(next);
  }
  return picked;
}

/**
 * Without a vendor, the letters that open the normalized id stand for the house, as "gpt" for
 * "gpt-6.2-sol"; an id that doesn't begin with a small letter is a house of its own.
 */
const houseOf = ({ provider, model, vendor = '' }: Candidate) =>
  vendor.trim().toLowerCase() || (/^[a-z]+/.exec(normalizeModelId(model, provider))?.[0] ?? model);

/**
 * Gathers the models without ranking or removing repeats; that is left to rankCandidates. The
 * platform's models stay apart so that the caller can prefer one group.
 */
export async function collectMoaCandidates(needs: CandidateNeeds): Promise<{
  readonly relayModels: readonly Candidate[];
  readonly ownModels: readonly Candidate[];
}> {
  const { appConfig, modelRegistry } = needs;
  const { channels, keys, models, profiles } = readModelSettings(appConfig);
  const statuses = modelRegistry.getProviderStatus();
  const used = new Set([...profiles.values()].map(({ provider }) => provider));
  // A provider counts when a profile uses it, a key is stored for it in the settings, or the
  // registry has one. Any of the three will do.
  const isUsable = (id: string) => used.has(id) || keys.has(id) || statuses[id]?.configured === true;
  // Without a usable platform channel no request goes out.
  const ofPlatform = isUsable(PLATFORM_CHANNEL_PROVIDER) ? await platformModels(needs) : [];
  const ofProviders = Object.entries(modelRegistry.listPremiumProviders())
    .filter(([id]) => id !== PLATFORM_CHANNEL_PROVIDER && isUsable(id))
    .flatMap(([provider, { models: offered }]) => {
      // What somebody chose there answers for sure.
      const saved = canonicalModelId(models.get(provider), provider);
      // The saved model stands first, so it wins over equals in the stable sort. Naming the
      // provider as vendor makes all its models one house, even where it resells those of others.
      return [saved, ...offered.map(({ id }) => id)].map((model) => ({ provider, model, vendor: provider }));
    });
  // Channels need a stored key of their own; being used by a profile isn't enough here. They carry
  // no vendor, so their house comes from the model's name.
  const ofChannels = [...channels.keys()]
    .filter((id) => keys.has(id))
    .map((provider) => ({ provider, model: models.get(provider) ?? '' }));
  return { relayModels: ofPlatform, ownModels: [...ofProviders, ...ofChannels] };
}

async function platformModels({ appConfig, serviceAuth }: CandidateNeeds): Promise<readonly Candidate[]> {
  if (!serviceAuth) return [];
  const provider = PLATFORM_CHANNEL_PROVIDER;
  const { keys, profiles } = readModelSettings(appConfig);
  const standard = profiles.get(DEFAULT_PROFILE);
  // A key stored for the platform goes first; the default profile's key serves only if that
  // profile is itself on the platform.
  const key = keys.get(provider) ?? (standard?.provider === provider ? standard.apiKey : undefined);
  // Neither request can fail the whole: without prices the list is empty, and without a key or an
  // answer the usable ids are null.
  const [offered, usable] = await Promise.all([
    serviceAuth.fetchPublicModels().catch(() => []),
    key ? serviceAuth.fetchUsableModelIds(key).catch(() => null) : null,
  ]);
  const byName = new Map(offered.map((entry) => [entry.modelName, entry]));
  // The key's own list decides when there is one, even an empty one, which leaves no candidates.
  // Null falls back to the public list, where a model counts unless it is marked as not available.
  const ids = usable ?? offered.filter(({ available }) => available !== false).map(({ modelName }) => modelName);
  const candidates = ids
    .filter((id) => isChat(byName.get(id)))
    .map((model) => {
      // A blank vendor is left out, so that houseOf turns to the name.
      const vendor = text(byName.get(model)?.vendorName);
      return { provider, model, ...(vendor && { vendor }) };
    });
  const isPaid = ({ model }: Candidate) => isVelmaroPaidModel(provider, model);
  // The balance is asked for only when there are paid models to drop. If the question fails, they
  // stay.
  const isBroke = candidates.some(isPaid) && (await paidBalanceKnownEmpty().catch(() => false));
  return isBroke ? candidates.filter((candidate) => !isPaid(candidate)) : candidates;
}

/** What isn't in the price list counts as one. */
function isChat({ endpointTypes, modality = '' }: Partial<PublicModelPrice> = {}): boolean {
  // Endpoint types decide when there are any; otherwise the modality must not contain an excluded
  // word. One of "image" is refused, a missing one passes.
  const types = list(endpointTypes).map((type) => text(type));
  return types.length > 0 ? types.some((type) => /chat|openai|anthropic|text/i.test(type)) : !excluded.test(modality);
}
