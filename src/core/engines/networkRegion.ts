// The part of the world whose network agents are in. They choose mirrors and search services by it.

import { ENVIRONMENT } from '../../../agent/contract.ts';
import type { BuildRegion } from '../../base/buildManifest.ts';

/** What the user says goes before what the edition was made for. */
export function resolveAgentNetworkRegion(made: BuildRegion, env = process.env): 'cn' | 'overseas' {
  const said = env[ENVIRONMENT.region]?.trim().toLowerCase();
  if (said === 'cn' || said === 'overseas') return said;
  return made === 'intl' ? 'overseas' : 'cn';
}
