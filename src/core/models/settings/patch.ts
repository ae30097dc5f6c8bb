// A change of the model settings as one patch: kept in memory, saved, then told to every engine. All engines share these
// settings.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import type { AppConfig, BrainProfile } from '../../accounts/appConfig.ts';
import { changeSettings, type SavedSettings } from './modelChange.ts';
import { DEFAULT_PROFILE, filled, withFields } from './modelSettings.ts';

/** What is absent stays as it is. */
export interface BrainConfigPatch {
  readonly brain?: BrainProfile & { readonly profileId?: string };
  readonly globalApiKey?: string;
  /** By provider or channel id; others stay. An empty key clears the stored one. */
  readonly workerApiKeys?: Readonly<Record<string, string>>;
  readonly globalModel?: string;
}

export interface EngineResult {
  readonly engineId: string;
  readonly applied: boolean;
  readonly error?: string;
}

export interface PatchNeeds extends SavedSettings {
  readonly registry?: { broadcastConfigPatch(patch: BrainConfigPatch): Promise<readonly EngineResult[]> };
  readonly log: Log;
  /** False: the caller tells the engines. */
  readonly broadcastEngines?: boolean;
}

export interface PatchResult {
  readonly persisted: true;
  readonly engineResults: readonly EngineResult[];
  readonly summary: { readonly applied: number; readonly total: number };
}

/** The default brain as it is now. */
export function buildBrainConfigPatch(appConfig: AppConfig): BrainConfigPatch {
  const profile = appConfig.brain?.profiles?.[DEFAULT_PROFILE] ?? {};
  const { provider, model, temperature, maxTokens, fallback } = profile;
  const keys = Object.entries(record(appConfig.workerApiKeys));
  const globalApiKey = filled(appConfig.globalApiKey);
  return {
    workerApiKeys: Object.fromEntries(
      keys.flatMap(([id, key]) => (typeof key === 'string' ? [[id, key.trim()] as const] : [])),
    ),
    brain: {
      profileId: DEFAULT_PROFILE,
      provider,
      model,
      apiKey: profile.apiKey || profile.api_key,
      baseUrl: profile.baseUrl || profile.base_url,
      temperature,
      maxTokens,
      fallback,
    },
    globalModel: filled(appConfig.globalModel),
    ...(globalApiKey && { globalApiKey }),
  };
}

/** When saving fails, nothing has changed and no engine hears of it. */
export async function applyConfigPatch(needs: PatchNeeds, patch: BrainConfigPatch): Promise<PatchResult> {
  const { appConfig, log } = needs;
  try {
    changeSettings(needs, changesOf(appConfig, patch));
  } catch (error) {
    log.warn('models', '[applyConfigPatch] saveUserConfigOverrides 失败', { error: messageOf(error) });
    throw error;
  }
  const engineResults =
    needs.broadcastEngines === false ? [] : await tellEngines(needs, buildBrainConfigPatch(appConfig));
  const summary = { applied: engineResults.filter(({ applied }) => applied).length, total: engineResults.length };
  log.info('models', '[applyConfigPatch] 已广播', { members: Object.keys(patch), ...summary });
  return { persisted: true, engineResults, summary };
}

function changesOf(appConfig: AppConfig, patch: BrainConfigPatch): AppConfig {
  const { brain, globalApiKey, globalModel, workerApiKeys } = patch;
  return {
    ...(brain && { brain: brainWith(appConfig, brain) }),
    ...(globalApiKey !== undefined && { globalApiKey }),
    ...(globalModel !== undefined && { globalModel }),
    ...(workerApiKeys && { workerApiKeys: { ...appConfig.workerApiKeys, ...workerApiKeys } }),
  };
}

/** The `brain` section with these fields of one profile in place of the stored ones. */
export function brainWith(
  { brain }: AppConfig,
  { profileId = DEFAULT_PROFILE, ...fields }: NonNullable<BrainConfigPatch['brain']>,
): NonNullable<AppConfig['brain']> {
  return { ...brain, profiles: { ...brain?.profiles, [profileId]: withFields(brain?.profiles?.[profileId], fields) } };
}

async function tellEngines({ registry, log }: PatchNeeds, patch: BrainConfigPatch): Promise<readonly EngineResult[]> {
  try {
    return (await registry?.broadcastConfigPatch(patch)) ?? [];
  } catch (error) {
    log.warn('models', '[applyConfigPatch] broadcastConfigPatch 失败', { error: messageOf(error) });
    return [];
  }
}
