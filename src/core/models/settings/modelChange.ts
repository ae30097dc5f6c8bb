// How model settings change: in memory and on disk together or not at all, and one whole change after the other. Whoever
// changes models on somebody's behalf enters the queue once, at the door; what it calls never enters it again.

import type { AppConfig } from '../../accounts/appConfig.ts';

export interface SavedSettings {
  readonly appConfig: AppConfig;
  /** Throws when the file of the user's settings can't be written. */
  readonly writeUserConfigOverrides: () => void;
  /** Throws when the company doesn't allow the change. */
  readonly assertChangeAllowed?: (changes: AppConfig) => void;
}

/** A failed save leaves memory as it was, and is thrown. */
export function changeSettings(settings: SavedSettings, changes: AppConfig): void {
  const { appConfig, assertChangeAllowed, writeUserConfigOverrides } = settings;
  assertChangeAllowed?.(changes);
  const before = Object.keys(changes).map((key) => [key, key in appConfig, appConfig[key]] as const);
  Object.assign(appConfig, changes);
  try {
    writeUserConfigOverrides();
  } catch (error) {
    for (const [key, wasThere, value] of before) {
      if (wasThere) appConfig[key] = value;
      else delete appConfig[key];
    }
    throw error;
  }
}

export interface RuntimeChangeOptions {
  /** Also when the models seem to be the same. */
  readonly force?: boolean;
  /** Write the main model into the agent's settings; by default yes. */
  readonly syncInboundConfig?: boolean;
  /** Start the messaging gateway again if it isn't running; by default yes. */
  readonly restartImGateway?: boolean;
  /** Runs after the agent's settings are written and before anything reads them. */
  readonly afterInboundWrite?: () => Promise<void>;
  /** By default, a gateway that doesn't start fails the change. */
  readonly throwOnImFailure?: boolean;
}

/** Brings saved settings to everything that runs. */
export type ApplyModelRuntimeChange = (reason: string, options: RuntimeChangeOptions) => Promise<unknown>;
