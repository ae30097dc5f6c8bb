// Providers that the account service sets up for a user, as they come inside the user's record. What isn't usable is
// left out.

import { list, number, record, text } from '../../../base/loose.ts';

export interface ProviderConfig {
  readonly provider: string;
  readonly solutionId?: string;
  /** Never both empty. */
  readonly keys: { readonly primary: string; readonly backup: string };
  readonly defaults: { readonly model?: string };
  /** Null means no limit. */
  readonly quota: { readonly dailyLimit: number | null };
}

const providerName = /^[a-z0-9][a-z0-9_-]{0,31}$/;

export const parseProviderConfigs = (raw: unknown): ProviderConfig[] => list(raw).flatMap(parseProviderConfig);

function parseProviderConfig(raw: unknown): ProviderConfig[] {
  const { provider, solutionId, keys, defaults, quota } = record(raw);
  const name = trimmed(provider).toLowerCase();
  const primary = trimmed(record(keys).primary);
  const backup = trimmed(record(keys).backup);
  if (!providerName.test(name) || (!primary && !backup)) return [];
  const solution = trimmed(solutionId);
  const model = trimmed(record(defaults).model);
  const dailyLimit = number(record(quota).dailyLimit);
  return [
    {
      provider: name,
      ...(solution && { solutionId: solution }),
      keys: { primary, backup },
      defaults: { ...(model && { model }) },
      quota: { dailyLimit: dailyLimit > 0 ? Math.floor(dailyLimit) : null },
    },
  ];
}

const trimmed = (value: unknown) => text(value).trim();
