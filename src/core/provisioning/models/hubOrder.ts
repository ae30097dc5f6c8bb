// In which order model hubs are tried. People in mainland China reach the domestic one best; where somebody is, the address
// of their connection tells.

import { record } from '../../../base/loose.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import type { DownloadSource } from '../../../bridge/requests/localComponents.ts';
import { HUBS, LOCATION_SERVICE } from './sources.ts';

const LOCATION_PATIENCE_MS = 4000;

export interface HubOrderOptions {
  readonly fetch?: typeof fetch;
  readonly env?: Environment;
}

/** Unless the user chose a source, a hub of their own comes first: the one that `HF_ENDPOINT` names. Never fails. */
export async function whisperDownloadEndpoints(
  source: DownloadSource = 'auto',
  { fetch = systemFetch, env = process.env }: HubOrderOptions = {},
): Promise<string[]> {
  const { cn, mirror, global } = HUBS;
  const own = env.HF_ENDPOINT?.trim().replace(/\/+$/, '');
  if (source === 'auto' && own && !Object.values<string>(HUBS).includes(own)) return [own, global, cn, mirror];
  const isDomestic = source === 'auto' ? await isInMainlandChina(fetch) : source === 'cn';
  return isDomestic ? [cn, mirror, global] : [global, cn, mirror];
}

/** Whoever can't ask is taken to be there: the other hubs are what can't be reached from there. */
async function isInMainlandChina(fetch: typeof globalThis.fetch): Promise<boolean> {
  try {
    const address = `${LOCATION_SERVICE}?fields=success,country_code`;
    const response = await fetch(address, { signal: AbortSignal.timeout(LOCATION_PATIENCE_MS) });
    const { success, country_code: country } = record(await response.json());
    const isKnown = response.ok && success !== false && typeof country === 'string' && /^[A-Z]{2}$/.test(country);
    return !isKnown || country === 'CN';
  } catch {
    return true;
  }
}
