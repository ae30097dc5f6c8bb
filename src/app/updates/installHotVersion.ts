// Installs the newest version that the vendor offers for this application. It is put together beside the others, checked file
// by file, and only then named as the one that runs at the next start: whenever this process ends in between, the versions
// that are there run as before.

import { randomBytes } from 'node:crypto';
import { constants, createReadStream, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { copyFile, lstat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { sha256OfFile } from '../../base/digest.ts';
import { extractTarSafely, LARGE_ARCHIVE_LIMITS } from '../../base/files/archive.ts';
import { renameWithRetry } from '../../base/files/atomicWrite.ts';
import { downloadWhole, getUpdateResponse, textOf } from '../../base/files/download.ts';
import { isReservedFileName } from '../../base/files/fileName.ts';
import { removeTreeQuietly } from '../../base/files/removeTree.ts';
import {
  type HotState,
  healthOf,
  readActive,
  readState,
  saveState,
  withoutHealth,
  writeActive,
} from '../boot/hotHealth.ts';
import {
  GROUPS,
  type Group,
  type HotManifest,
  parseManifest,
  parseVersionDirName,
  sha256FileSync,
  VERSION_MANIFEST_FILE,
  verifyManifestSig,
  versionDirName,
} from '../boot/hotVersions.ts';
import type { HotVersion } from '../boot/pickHotCode.ts';
import { classify, HotError, type InstallPhase } from './hotError.ts';
import { acquireLock } from './installLock.ts';
import type { UpdaterNeeds } from './updater.ts';
import { isNewerVersionInReleaseLine, isStrictlyNewerVersion } from './version.ts';

const MANIFEST_MAX_BYTES = 16 * 2 ** 20;
/**
 * Added on top of what the files themselves need, see #checkSpace.
 */
const SPACE_MARGIN = 64 * 2 ** 20;
const PART_STALE_MS = 24 * 60 * 60_000;

export interface CheckOptions {
  readonly feedUrl: string;
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: InstallProgress) => void;
  /** Whose pages are shown while another version's main code runs. */
  readonly shown?: readonly string[];
}

export interface InstallProgress {
  readonly version: string;
  readonly transferred: number;
  readonly total: number;
}

/** What it takes to use a version right away: only new pages, or a new start. */
type ApplyMode = 'reload' | 'restart';

/** "ready": this version runs at the next start. "none" says why there is nothing to install. */
export type CheckResult =
  | { readonly kind: 'ready'; readonly version: string; readonly mode: ApplyMode }
  | { readonly kind: 'none'; readonly reason: string };

/** Fails with a `HotError`. */
export async function installNewestVersion(needs: UpdaterNeeds, options: CheckOptions): Promise<CheckResult> {
  const { root } = needs;
  // Shared with the Installation, which moves the phase along as it works. After a failure the
  // phase reached last tells classify what an otherwise unknown error means.
  const at: { phase: InstallPhase } = { phase: 'io' };
  try {
    mkdirSync(root, { recursive: true, mode: 0o700 });
    // Taken outside the inner try, so that a failed attempt never releases a lock that another
    // process holds.
    const release = acquireLock(root);
    try {
      const result = await new Installation(needs, options, at).run();
      // Any result counts as a success here, "none" included. Returning the same object tells
      // update that there is nothing to write.
      update(root, (state) => (state.installFailures === 0 ? state : { ...state, installFailures: 0 }));
      return result;
    } finally {
      release();
    }
  } catch (error) {
    const failure = classify(error, at.phase, options.signal);
    // A busy lock or a cancelled check leaves the count of failures as it is.
    if (failure.code !== 'locked' && failure.code !== 'aborted') {
      try {
        update(root, (state) => ({ ...state, installFailures: state.installFailures + 1 }));
      } catch {} // the failure itself tells more
    }
    throw failure;
  }
}

/** What the running code notes at the same time stays: nothing waits in between. */
function update(root: string, change: (state: HotState) => HotState): void {
  // Reading, changing and saving are synchronous, so no other code of this process can run between
  // them and have its note overwritten. Don't add an await here.
  const state = readState(root);
  const changed = change(state);
  if (changed !== state) saveState(root, changed);
}

/**
 * One pass under the lock, made anew for each check. It sets the phase before each stage, and
 * nothing from the manifest reaches the stored state until its signature has been verified.
 */
class Installation {
  readonly #needs: UpdaterNeeds;
  readonly #options: CheckOptions;
  readonly #at: { phase: InstallPhase };
  readonly #downloads: string;

  constructor(needs: UpdaterNeeds, options: CheckOptions, at: { phase: InstallPhase }) {
    this.#needs = needs;
    this.#options = options;
    this.#at = at;
    this.#downloads = join(needs.root, 'downloads');
  }

  async run(): Promise<CheckResult> {
    const { root, running } = this.#needs;
    this.#at.phase = 'manifest';
    const raw = await this.#fetchManifestText();
    const manifest = parseManifest(raw);
    if (manifest === 'unsupported') return { kind: 'none', reason: 'layout' };
    if (!manifest) throw new HotError('manifest', 'manifest is malformed');
    if (!verifyManifestSig(manifest, this.#needs.publicKey))
      throw new HotError('manifest', 'manifest signature is wrong');
    const { revoked, version } = manifest;
    // Keeps an old manifest from being offered again, however valid its signature: with 1.3.0 seen
    // before, 1.2.0 is refused, while 1.3.0 itself passes.
    const seen = [readState(root).highestSeen, running?.version];
    if (seen.some((known) => known && isStrictlyNewerVersion(known, version))) {
      throw new HotError('manifest', `manifest of ${version} is older than one seen before`);
    }
    this.#at.phase = 'io';
    const foreign = this.#whyForeign(manifest);
    // Revoked versions only add up, even from an offer that can't run here. This is saved before
    // #whyNot reads the state, so a manifest that revokes its own version is obeyed at once.
    update(root, (state) => ({
      ...state,
      // An offer for others, made by mistake, must not stand in the way of all that follow.
      highestSeen: foreign ? state.highestSeen : version,
      revoked: [...new Set([...state.revoked, ...revoked])],
    }));
    const reason = foreign ?? this.#whyNot(version);
    const { current } = readActive(root);
    // A version that is already named for the next start isn't installed twice, but the result is
    // still "ready". Only a note that it needs a new download brings it in again.
    const isInstalled = current === version && !healthOf(readState(root), version).needsRedownload;
    if (!reason && !isInstalled) await this.#install(manifest, raw);
    this.#cleanUp();
    return reason ? { kind: 'none', reason } : { kind: 'ready', version, mode: applyModeFor(manifest, running) };
  }

  /** Why this installation can't run it. */
  #whyForeign({ preset, shellAbi, version }: HotManifest): string | undefined {
    const { shell } = this.#needs;
    // Compared with the installed shell, not with the running code. Because this comes first,
    // 'other-major' is said only of versions newer than the shell.
    if (!isStrictlyNewerVersion(version, shell.version)) return 'not-newer';
    if (!isNewerVersionInReleaseLine(version, shell.version)) return 'other-major';
    if (shellAbi !== shell.abi) return 'abi';
    return preset === shell.preset ? undefined : 'preset';
  }

  #whyNot(version: string): string | undefined {
    const { running, root } = this.#needs;
    const state = readState(root);
    if (state.revoked.includes(version)) return 'revoked';
    if (healthOf(state, version).bad) return 'bad';
    return running?.version === version ? 'running' : undefined;
  }

  async #fetchManifestText(): Promise<string> {
    const address = new URL(this.#options.feedUrl);
    // Makes each address different, so that a cache on the way doesn't answer with an older
    // manifest.
    address.searchParams.set('t', String(Date.now()));
    const { body } = await getUpdateResponse(address, { signal: this.#options.signal });
    return textOf(body, MANIFEST_MAX_BYTES, () => new HotError('manifest', 'manifest exceeds size cap'));
  }

  async #install(manifest: HotManifest, raw: string): Promise<void> {
    const { root, running } = this.#needs;
    const { version } = manifest;
    // The group leads each path, so the same file name in two groups is no clash.
    const paths = GROUPS.flatMap((group) =>
      Object.keys(manifest.groups[group].files).map((path) => `${group}/${path}`),
    );
    const problem = portablePathProblem(paths);
    if (problem) throw new HotError('manifest', problem);
    await this.#checkSpace(manifest);

    // Lies in the same root as its target, so that the rename below stays within one file system.
    // Should the process die, #cleanUp knows the leftover by its "tmp-" prefix.
    const unfinished = join(root, `tmp-${process.pid}-${randomBytes(4).toString('hex')}`);
    try {
      for (const group of GROUPS) {
        this.#at.phase = 'io';
        // An empty group gets its folder too, but has nothing to copy or download.
        mkdirSync(join(unfinished, group), { recursive: true });
        if (Object.keys(manifest.groups[group].files).length === 0) continue;
        // An unchanged group is copied from the running version. If that copy fails or doesn't
        // match the manifest, the group is downloaded after all.
        const isSame = running?.groups[group] === manifest.groups[group].contentHash;
        const isCopied = isSame && (await copyGroup(running.dir, unfinished, group, manifest));
        if (!isCopied) await this.#downloadGroup(unfinished, group, manifest);
      }
      this.#at.phase = 'io';
      // The text is stored just as it was received, not written anew from the parsed manifest.
      writeFileSync(join(unfinished, VERSION_MANIFEST_FILE), raw);
      const target = join(root, versionDirName(version));
      // A folder with content can't be replaced by a rename, so an earlier copy of this version
      // moves aside first. The random ending keeps it apart from other leftovers, and #cleanUp
      // removes it.
      if (statSync(target, { throwIfNoEntry: false })) {
        await renameWithRetry(target, join(root, `trash-${version}-${randomBytes(4).toString('hex')}`));
      }
      await renameWithRetry(unfinished, target);
    } catch (error) {
      removeTreeQuietly(unfinished);
      throw error;
    }
    // The notes about health belonged to the files just replaced. They have to go before the
    // version is activated, or the new files would inherit an old verdict.
    update(root, (state) => withoutHealth(state, version));
    // Comes last: until this write, the next start still uses the version named before. #lastGood
    // reads that entry before it is overwritten.
    writeActive(root, { current: version, previous: this.#lastGood(version) });
  }

  /** Runs when the new version can't. */
  #lastGood(version: string): string | null {
    const { root, running } = this.#needs;
    const { current, previous } = readActive(root);
    const state = readState(root);
    const isGood = (one: string | null | undefined) => {
      if (!one || one === version || state.revoked.includes(one)) return false;
      const { bad, needsRedownload } = healthOf(state, one);
      return !bad && !needsRedownload;
    };
    // The running version comes first. With 1.2.0 running, 1.3.0 waiting and 1.4.0 just installed,
    // 1.2.0 is the fallback; if it has been revoked, 1.3.0 is. Null means that none is left.
    return [running?.version, current, previous].find(isGood) ?? null;
  }

  async #checkSpace({ groups }: HotManifest): Promise<void> {
    // Archive and unpacked files exist side by side for a while, so both count, also for groups
    // that may only be copied. An archive of 10 MiB with 30 MiB of files asks for 104 MiB.
    const needed = GROUPS.flatMap((group) => [groups[group].archive, ...Object.values(groups[group].files)]).reduce(
      (sum, { size }) => sum + size,
      SPACE_MARGIN,
    );
    const { bavail, bsize } = await statfs(this.#needs.root);
    // Carries the code of a real full disk, so classify reports 'disk-full' although nothing has
    // been written yet.
    if (bavail * bsize < needed) throw Object.assign(new Error(`${needed} bytes are needed`), { code: 'ENOSPC' });
  }

  async #downloadGroup(unfinished: string, group: Group, manifest: HotManifest): Promise<void> {
    this.#at.phase = 'download';
    const archive = await this.#ensureArchive(group, manifest);
    this.#at.phase = 'extract';
    await extractGroup(archive, unfinished, group, manifest);
    // The filter during extraction refuses only entries that are too many. Files that are missing
    // or altered are found here.
    const problem = await groupProblem(unfinished, group, manifest);
    if (problem) throw new HotError('integrity', `file mismatch: ${group}/${problem}`);
  }

  async #ensureArchive(group: Group, { groups, version }: HotManifest): Promise<string> {
    const { sha256, size, url } = groups[group].archive;
    mkdirSync(this.#downloads, { recursive: true });
    // Named by its expected digest, so a part left by an earlier try can only be taken up for the
    // same archive.
    const file = join(this.#downloads, `${sha256}.part`);
    const { feedUrl, onProgress, signal } = this.#options;
    const promised = { size, isWhole: async () => (await sha256OfFile(file)) === sha256 };
    // The archive's address may be relative to that of the feed.
    const isSound = await downloadWhole(new URL(url, feedUrl), file, promised, {
      signal,
      onProgress: (transferred) => onProgress?.({ version, transferred, total: size }),
    });
    if (isSound) return file;
    throw new HotError('integrity', `archive sha256 mismatch: ${group}`);
  }

  /** What runs here or in another process is still needed. */
  #cleanUp(): void {
    const { root, running } = this.#needs;
    const { current, previous } = readActive(root);
    const keep = [current, previous, running?.version, readState(root).run?.version, ...(this.#options.shown ?? [])];
    for (const name of readdirSync(root)) {
      const version = parseVersionDirName(name);
      // Version folders go unless they are on the list. Of the other names only leftovers go, so
      // the downloads folder and the state of the updater stay.
      const isOver = version ? !keep.includes(version) : /^(?:tmp-|trash-)|\.tmp$/.test(name);
      if (isOver) removeTreeQuietly(join(root, name));
    }
    const parts = statSync(this.#downloads, { throwIfNoEntry: false }) ? readdirSync(this.#downloads) : [];
    for (const part of parts.map((name) => join(this.#downloads, name))) {
      // Counted from the last write, so a part that is still growing stays. One that vanished in
      // the meantime counts as very old, and removing it does no harm.
      const changedAt = statSync(part, { throwIfNoEntry: false })?.mtimeMs ?? 0;
      if (Date.now() - changedAt > PART_STALE_MS) removeTreeQuietly(part);
    }
  }
}

/**
 * New pages alone can be shown without a restart. As soon as another group differs from the
 * running version, or nothing is known about what runs, it takes a new start.
 */
const applyModeFor = ({ groups }: Pick<HotManifest, 'groups'>, running?: HotVersion): ApplyMode =>
  running && GROUPS.every((group) => group === 'renderer' || running.groups[group] === groups[group].contentHash)
    ? 'reload'
    : 'restart';

/** Whether the group could be taken over from a version that is there. */
async function copyGroup(from: string, to: string, group: Group, manifest: HotManifest): Promise<boolean> {
  try {
    for (const path of Object.keys(manifest.groups[group].files)) {
      const target = join(to, group, path);
      mkdirSync(dirname(target), { recursive: true });
      // Shares the disk blocks where the file system can do that, and makes an ordinary copy
      // elsewhere.
      await copyFile(join(from, group, path), target, constants.COPYFILE_FICLONE);
    }
    // The source may have changed on disk since it was installed, so the copy is checked against
    // the new manifest.
    return (await groupProblem(to, group, manifest)) === undefined;
  } catch {
    return false;
  }
}

async function extractGroup(archive: string, to: string, group: Group, { groups }: HotManifest): Promise<void> {
  const { files } = groups[group];
  let refused: string | undefined;
  await extractTarSafely(createReadStream(archive), {
    cwd: join(to, group),
    strict: true,
    limits: LARGE_ARCHIVE_LIMITS,
    filter: (path, { type }) => {
      // Entries may be written as "./a/b.js" or end with a slash; the manifest has "a/b.js".
      // Object.hasOwn keeps an entry called "constructor" from passing as listed.
      const isWanted = type === 'Directory' || Object.hasOwn(files, path.replace(/^\.\/|\/$/g, ''));
      if (!isWanted) refused ??= `${type}: ${path}`;
      return isWanted;
    },
  });
  // The filter only skips an unlisted entry and remembers the first one. The whole group fails
  // once the archive has been read.
  if (refused) throw new HotError('extract', `archive entry rejected (${group}) ${refused}`);
}

/** The first file that isn't as the manifest says. */
async function groupProblem(folder: string, group: Group, { groups }: HotManifest): Promise<string | undefined> {
  for (const [path, { sha256, size }] of Object.entries(groups[group].files)) {
    const file = join(folder, group, path);
    // lstat doesn't follow links, so a link in place of a file is a mismatch, whatever it points
    // to.
    const found = await lstat(file).catch(() => undefined);
    // The digest is computed last, only for a regular file of the right size.
    if (!found?.isFile() || found.size !== size || sha256FileSync(file) !== sha256) return path;
  }
  return undefined;
}

/** What would keep these files from lying in one folder on some system. */
export function portablePathProblem(paths: readonly string[]): string | null {
  // From each leading path in lower case to the spelling that came first.
  const seen = new Map<string, string>();
  for (const path of paths) {
    const parts = path.split('/');
    for (const [at, part] of parts.entries()) {
      if (isReservedFileName(part)) return `reserved name: ${path}`;
      // Windows drops these endings, so two names could become one. This also refuses "." and ".."
      // as parts of a path.
      if (/[. ]$/.test(part)) return `trailing dot or space: ${path}`;
      if (/[<>:"|?*\u0000-\u001f]/.test(part)) return `invalid character: ${path}`;
      // Folders are compared as well as files: after "renderer/Img/a.png", the path
      // "renderer/img/b.png" is refused at its second part, while the shared "renderer" is spelled
      // alike and passes.
      const leading = parts.slice(0, at + 1).join('/');
      const twin = seen.get(leading.toLowerCase());
      if (twin !== undefined && twin !== leading) return `case-only duplicate: ${twin} / ${leading}`;
      seen.set(leading.toLowerCase(), leading);
    }
  }
  return null;
}
