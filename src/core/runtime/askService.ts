// Short questions to the service about itself.

import type { ChildProcess } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { SERVICE_PATHS } from '../../../agent/contract.ts';
import { hasExited } from '../../base/processes/tree.ts';
import { safeParseJson } from './serviceError.ts';

export interface ServiceAddress {
  readonly baseUrl: string;
  readonly token: string;
}

const HEALTH_POLL_INTERVAL_MS = 100;
const HEALTH_REQUEST_MS = 3000;

/** The answer's content, null when it isn't JSON; nothing when the service doesn't answer with success in time. */
export async function askService(
  { baseUrl, token }: ServiceAddress,
  path: string,
  timeoutMs: number,
): Promise<unknown> {
  try {
    const response = await fetch(`${baseUrl}${path}`, {
      headers: { authorization: `Bearer ${token}` },
      signal: AbortSignal.timeout(timeoutMs),
    });
    const body = await response.text();
    return response.ok ? safeParseJson(body) : undefined;
  } catch {
    return undefined;
  }
}

/** What a service that was just started says of itself; nothing when it ends first or takes too long. */
export async function waitForHealth(address: ServiceAddress, child: ChildProcess, timeoutMs: number): Promise<unknown> {
  const deadline = performance.now() + timeoutMs;
  for (let left = timeoutMs; left > 0 && !hasExited(child); left = deadline - performance.now()) {
    const health = await askService(address, SERVICE_PATHS.health, Math.min(left, HEALTH_REQUEST_MS));
    if (health !== undefined) return health;
    await wait(HEALTH_POLL_INTERVAL_MS);
  }
  return undefined;
}
