// The application as a zip file for macOS. It is unpacked beside the data, and checked to be of the same maker and for this
// machine. A script that outlives the application then puts it in place: the old one stays beside it, and can be opened,
// until the new one has started completely; otherwise it comes back.

import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { HotError, type HotErrorCode } from '../hotError.ts';
import { isSameRelease } from '../version.ts';
import type { PackageFile } from './feed.ts';
import { readMachOArchsFromFile } from './machO.ts';
import {
  isAllowedIdentityTransition,
  isMatchingUntrustedStableSelfSignedSeal,
  type MakerIdentity,
} from './macSigning.ts';
import type { HandOver, PackageKind } from './packageUpdates.ts';
import type { Programs } from './programs.ts';

const QUESTION_MS = 5000;
const HEAVY_MS = 10 * 60_000;
/** So long the new version may take to start. */
const START_SECONDS = 300;
const MAIN_LINE_ID = 'com.quorvane.yelvo-app';

export interface MacPackageNeeds {
  /** The installed application. */
  readonly bundle: string;
  readonly arch: string;
  readonly maker: MakerIdentity;
  readonly programs: Programs;
}

/**
 * Arguments: our process, the application, the new one, the file with the confirmed version, that version, what opens, and for
 * how many seconds the new one may start. Those don't count while the file names a process whose start waits.
 */
export const SWAP_SCRIPT = `pid=$1 app=$2 new=$3 health=$4 version=$5 open=$6 patience=$7
old="\${app%.app} (previous).app"
staged="$app.new"
while kill -0 "$pid" 2>/dev/null; do sleep 1; done
rm -rf "$staged"
if ! mv "$new" "$staged" || ! rm -rf "$old" || ! mv "$app" "$old"; then
  rm -rf "$staged"
  "$open" "$app"
  exit 1
fi
if ! mv "$staged" "$app"; then
  mv "$old" "$app"
  "$open" "$app"
  exit 1
fi
"$open" "$app"
while [ "$patience" -gt 0 ]; do
  mark=$(cat "$health" 2>/dev/null)
  if [ "$mark" = "$version" ]; then
    rm -rf "$old"
    exit 0
  fi
  sleep 1
  kill -0 "\${mark#waits }" 2>/dev/null || patience=$((patience - 1))
done
mv "$app" "$staged" && mv "$old" "$app" && rm -rf "$staged"
"$open" "$app"
exit 1
`;

export function macPackage({ arch, bundle, maker, programs }: MacPackageNeeds): PackageKind {
  const entryOf = async (app: string, name: string) => {
    const plist = join(app, 'Contents', 'Info.plist');
    const { output, status } = await programs.run(
      '/usr/bin/plutil',
      ['-extract', name, 'raw', '-o', '-', plist],
      QUESTION_MS,
    );
    return status === 0 ? output.trim() : '';
  };
  const requirementOf = async (app: string) =>
    (await programs.run('/usr/bin/codesign', ['-d', '-r-', app], HEAVY_MS)).output;

  async function check(app: string, version: string): Promise<void> {
    const ownId = (await entryOf(bundle, 'CFBundleIdentifier')) || MAIN_LINE_ID;
    if ((await entryOf(app, 'CFBundleIdentifier')) !== ownId) throw refused('it is another application');
    if (!isSameRelease(await entryOf(app, 'CFBundleShortVersionString'), version)) throw refused(`it isn't ${version}`);
    const seal = await programs.run('/usr/bin/codesign', ['--verify', '--deep', '--strict', app], HEAVY_MS);
    const [candidate, installed] = [await requirementOf(app), await requirementOf(bundle)];
    const isSealed =
      seal.status === 0
        ? isAllowedIdentityTransition(candidate, installed, maker)
        : isMatchingUntrustedStableSelfSignedSeal(seal.output, candidate, installed, maker);
    if (!isSealed) throw refused('its signature is not that of the installed application', 'signer');
    const program = join(app, 'Contents', 'MacOS', await entryOf(app, 'CFBundleExecutable'));
    if (!readMachOArchsFromFile(program)?.includes(arch)) throw refused(`it is not for ${arch}`);
  }

  return {
    channels: ['stable'],
    manifestName: (channel) => `${channel}-mac.yml`,
    choose(files: readonly PackageFile[]) {
      const archives = files.filter(({ url }) => url.endsWith('.zip'));
      const isForArm = ({ url }: PackageFile) => url.includes('arm64');
      return archives.find((file) => isForArm(file) === (arch === 'arm64')) ?? archives[0];
    },
    async prepare(archive, folder, version) {
      const extracted = join(folder, 'extracted');
      rmSync(extracted, { recursive: true, force: true });
      mkdirSync(extracted, { recursive: true });
      const { output, status } = await programs.run('/usr/bin/ditto', ['-x', '-k', archive, extracted], HEAVY_MS);
      if (status !== 0) throw new HotError('extract', output);
      const app = findApplication(extracted);
      if (!app) throw new HotError('extract', 'the package holds no application');
      await check(app, version);
      return app;
    },
    async handOver({ confirmedFile, folder, prepared, version }: HandOver) {
      const script = join(folder, 'swap.sh');
      writeFileSync(script, SWAP_SCRIPT, { mode: 0o700 });
      const args = [
        String(process.pid),
        bundle,
        prepared,
        confirmedFile,
        version,
        '/usr/bin/open',
        String(START_SECONDS),
      ];
      await programs.start('/bin/sh', [script, ...args]);
    },
  };
}

const refused = (why: string, code: HotErrorCode = 'integrity') =>
  new HotError(code, `The downloaded application was refused: ${why}`);

export function findApplication(folder: string): string | undefined {
  const name = readdirSync(folder).find((one) => one.endsWith('.app') && !one.startsWith('.'));
  if (!name) return undefined;
  const app = join(folder, name);
  return statSync(join(app, 'Contents', 'MacOS'), { throwIfNoEntry: false })?.isDirectory() ? app : undefined;
}
