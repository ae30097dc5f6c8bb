// How the whole application is replaced on this system, if it can be: by itself on macOS, by its installer on Windows. Elsewhere
// the system's own package manager does it.

import { join } from 'node:path';
import { type PackageFeed, readPackageFeed } from './feed.ts';
import { macPackage } from './macPackage.ts';
import { isUnsafeMacUpdateLocation, type MakerIdentity } from './macSigning.ts';
import { type PackageKind, PackageUpdates } from './packageUpdates.ts';
import { type Programs, systemPrograms } from './programs.ts';
import { windowsPackage } from './windowsPackage.ts';

export interface Maker extends MakerIdentity {
  readonly publisher?: string;
}

export interface SystemNeeds {
  readonly platform: NodeJS.Platform;
  readonly arch: string;
  readonly execPath: string;
  readonly resourcesDir: string;
  readonly userDataDir: string;
  /** Of the installed application, and of the code that runs. */
  readonly shellVersion: string;
  readonly codeVersion: string;
  readonly maker: Maker;
  /** Where the vendor publishes, unless the installation names another place. */
  readonly feedBase: string;
  readonly programs?: Programs;
}

/** "misplaced": the application has to be moved to where it may be replaced. */
export function packageUpdatesFor(needs: SystemNeeds): PackageUpdates | 'misplaced' | undefined {
  const { codeVersion, feedBase, resourcesDir, shellVersion, userDataDir } = needs;
  const kind = kindFor(needs);
  if (kind === 'misplaced' || !kind) return kind;
  const feed: PackageFeed = readPackageFeed(resourcesDir, feedBase);
  const isMac = needs.platform === 'darwin';
  const folder = join(userDataDir, isMac ? 'mac-self-update' : 'app-update');
  return new PackageUpdates({
    kind,
    feed,
    folder,
    pendingFile: isMac ? join(folder, 'pending-version') : join(userDataDir, 'app-update-pending'),
    channelFile: join(userDataDir, 'app-update-channel'),
    installed: shellVersion,
    running: codeVersion,
  });
}

function kindFor(needs: SystemNeeds): PackageKind | 'misplaced' | undefined {
  const { arch, execPath, maker, platform, programs = systemPrograms } = needs;
  if (platform === 'win32' && maker.publisher) return windowsPackage({ publisher: maker.publisher, programs });
  const [bundle] = /^.+?\.app(?=\/Contents\/)/.exec(execPath) ?? [];
  if (platform !== 'darwin' || !bundle) return undefined;
  return isUnsafeMacUpdateLocation(bundle) ? 'misplaced' : macPackage({ arch, bundle, maker, programs });
}
