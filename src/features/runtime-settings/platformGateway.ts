// The messaging gateway, which joins chat programs, as the commands of this folder use it.

import type { YelvoApiClient } from '../../core/runtime/client.ts';

export interface PlatformGateway {
  getStatus(): string;
  /** Who asks while it starts anew gets the same start. */
  restart(): Promise<unknown>;
  /** A line of the agent's `.env`. */
  ensureEnvVar(name: string, value: string): boolean;
  /** Only after its adapter has stopped: a running one writes what was deleted back. */
  clearWhatsappSession(): void;
  unbindPlatform(platform: string): Promise<{ readonly ok: boolean; readonly restarted: boolean }>;
  /** Starts the one platform anew, or all when that can't be done alone. */
  reloadOrRestartPlatform(platform: string, client: YelvoApiClient | undefined): Promise<PlatformReload>;
  waitForPlatformConnection(platform: string): Promise<PlatformReload>;
}

export interface PlatformReload {
  /** "none": the platform did not come up. */
  readonly via: 'restart' | 'control' | 'none';
  readonly state?: string;
}
