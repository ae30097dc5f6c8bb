// The offline edition talks to nobody outside the company's network: neither this process nor its agents.

import { join } from 'node:path';
import { installOfflineEgressGuard } from '../base/egressGuard.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import type { OfflineNetwork } from '../core/engines/agentVariables.ts';

export interface OfflineEditionNeeds {
  /** What the build is made for. */
  readonly preset: string | null;
  readonly userDataDir: string;
  /** Of the company's own models, read anew each time. */
  readonly privateHosts?: () => readonly string[];
  readonly environment?: NodeJS.ProcessEnv;
  readonly log: Log;
}

/** Gives what agents are told of it; nothing in other editions. */
export function openOfflineEdition(needs: OfflineEditionNeeds): (() => OfflineNetwork) | undefined {
  const { preset, userDataDir, privateHosts = () => [], environment = process.env, log } = needs;
  if (preset !== 'offline' && environment.APP_PRESET !== 'offline') return undefined;
  const logFile = join(userDataDir, 'logs', 'offline-egress.log');
  try {
    installOfflineEgressGuard({ logFile, privateHosts, logger: log });
  } catch (error) {
    log.warn('offline', '离线版出网守卫安装失败', { error: messageOf(error) });
  }
  return () => ({ hosts: privateHosts(), logFile });
}
