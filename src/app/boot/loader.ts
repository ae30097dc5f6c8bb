// The entry point of the application. Before any main code runs it publishes what that code must know about how it was
// started; then it runs the main code that came with the installed application.

import manifest from '../../../package.json' with { type: 'json' };

/** The layout of downloaded code that this loader understands. */
const LAYOUT_VERSION = 1;
/** Downloaded code must be built for this shell. Empty: the build takes none. */
const SHELL_ABI = '';

/** A downloaded version of the main code and the pages. */
export interface HotVersion {
  readonly version: string;
  readonly dir: string;
  /** Content hash of each group of files. */
  readonly groups: Readonly<Record<string, string>>;
}

/** Where the running code notes how it fares, so that a version that keeps crashing isn't started again. */
export interface Health {
  markLaunched(): void;
  confirm(): void;
  markAlive(): void;
  markCleanExit(): void;
  markCrashed(): void;
  reportFailure(permanent: boolean): void;
  /** With these arguments the application starts again as it was. */
  relaunchArgs(): string[];
}

export interface LoaderRecord {
  readonly layout: number;
  readonly abi: string;
  /** Version of the installed application. */
  readonly shellVersion: string;
  /** The downloaded version that runs; absent for the code that was installed. */
  readonly active?: HotVersion;
  readonly rejected: readonly { readonly version: string; readonly reason: string; readonly detail?: string }[];
  readonly health: Health;
}

declare global {
  var __QUORVANE_LOADER__: LoaderRecord | undefined;
}

const nothing = () => {};

/** The installed code is the last resort, so nothing is noted against it. */
const healthOfInstalledCode: Health = {
  markLaunched: nothing,
  confirm: nothing,
  markAlive: nothing,
  markCleanExit: nothing,
  markCrashed: nothing,
  reportFailure: nothing,
  relaunchArgs: () => process.argv.slice(2),
};

export function boot(): { readonly loader: LoaderRecord } {
  return {
    loader: {
      layout: LAYOUT_VERSION,
      abi: SHELL_ABI,
      shellVersion: manifest.version,
      rejected: [],
      health: healthOfInstalledCode,
    },
  };
}

globalThis.__QUORVANE_LOADER__ = boot().loader;
void import('../main.ts');
