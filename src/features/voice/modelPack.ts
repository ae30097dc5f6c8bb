// Takes the speech models of this computer to another one that has no network, in one file, with the Python packages that run
// them. Each file of a pack comes to its place whole; what else lies there stays.

import { randomUUID } from 'node:crypto';
import { createReadStream, existsSync, readdirSync } from 'node:fs';
import {
  copyFile,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, relative } from 'node:path';
import { create } from 'tar';
import { CodedError } from '../../base/codedError.ts';
import { extractTarSafely, LARGE_ARCHIVE_LIMITS } from '../../base/files/archive.ts';
import { renameWithRetry } from '../../base/files/atomicWrite.ts';
import { assertRoomFor } from '../../base/files/freeSpace.ts';
import { jsonIn, list, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { workQueue } from '../../base/workQueue.ts';
import type { PackExport, PackImport } from '../../bridge/requests/localComponents.ts';
import { type ModelFolders, repositoryDir } from '../../core/provisioning/models/folders.ts';
import {
  forgetWhisperRemoval,
  modelPresentIn,
  WHISPER_SIZE_ORDER,
  type WhisperSize,
  whisperRepository,
} from '../../core/provisioning/models/whisper.ts';
import { makeWayFor } from '../../core/provisioning/python/packageFolder.ts';

/**
 * Compared as a whole on import, so a changed value makes this program refuse packs that carry the
 * earlier one.
 */
export const VOICE_PACK_FORMAT = 'quorvane-voice-pack@1';

/**
 * This name and the next are folders inside a pack and thus part of its format. `isLeftOut` spells
 * `whisper-models` out once more, so the two have to change together.
 */
const MODELS = 'whisper-models';
const PACKAGES = 'py-plugins';
/**
 * The leading dot keeps a leftover folder out of an export, and the fixed prefix lets
 * `removeStaging` find it.
 */
const STAGING = '.voicepack-in-';
/**
 * Left out of a pack unless the caller asks for large models.
 */
const largeSizes: readonly WhisperSize[] = ['large-v3', 'large-v2', 'medium'];

/** Locks, broken downloads and what Python makes anew; copies of what stands in the snapshots anyway. */
const isLeftOut = (path: string) =>
  /(^|\/)(\.locks|__pycache__|incomplete)(\/|$)|\.(incomplete|part|tmp|old(-\d+)?)$/.test(path) ||
  /(^|\/)whisper-models\/models--[^/]+\/blobs(\/|$)/.test(path);

export interface ModelPackNeeds {
  readonly folders: Pick<ModelFolders, 'own'>;
  /** Where this computer keeps the Python packages that run the models. */
  readonly packagesFolder: () => Promise<string>;
  readonly machine?: Pick<NodeJS.Process, 'platform' | 'arch'>;
}

/**
 * Only a suggestion, ending in `linux-x64.tar` on such a computer. An import goes by the manifest,
 * not by the file name.
 */
export const packName = ({ platform, arch }: Pick<NodeJS.Process, 'platform' | 'arch'> = process): string =>
  `quorvane-voice-models-${platform}-${arch}.tar`;

const repositoryName = (size: WhisperSize) => repositoryDir('', whisperRepository(size));

/**
 * Works by exclusion: Whisper sizes that are incomplete, or large and not wanted, are struck out,
 * and other folders such as `sherpa-onnx` pass as long as they hold a file worth packing. With
 * small and large-v3 installed and `includeLarge` false, small remains. A models folder that
 * doesn't exist yet gives an empty list.
 */
function modelsToPack(own: string, includeLarge: boolean): readonly string[] {
  const without = WHISPER_SIZE_ORDER.filter(
    (size) => (!includeLarge && largeSizes.includes(size)) || !modelPresentIn(own, size),
  ).map(repositoryName);
  const entries = existsSync(own) ? readdirSync(own, { withFileTypes: true }) : [];
  // Asks for `!isFile()` rather than `isDirectory()`, so that a model folder that is itself a link
  // gets through.
  return entries
    .filter((entry) => !entry.isFile() && !entry.name.startsWith('.') && !without.includes(entry.name))
    .map(({ name }) => name)
    .filter((name) => !isLeftOut(name) && holdsFiles(join(own, name)));
}

/** More than what a download that broke off left. */
const holdsFiles = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true }).some(
    (entry) => !entry.isDirectory() && !isLeftOut(relative(folder, join(entry.parentPath, entry.name))),
  );

/**
 * Models aren't copied for the export: a staging folder holds the manifest and links to the real
 * folders, and `tar` follows those links. The pack grows under another name and is renamed at the
 * end, so a failed export leaves whatever was at `path` before.
 */
export async function exportVoiceModelPack(
  path: string,
  { includeLarge = false }: { readonly includeLarge?: boolean },
  { folders, packagesFolder, machine = process }: ModelPackNeeds,
): Promise<PackExport> {
  const models = modelsToPack(folders.own, includeLarge);
  if (models.length === 0) {
    throw new CodedError('NO_SPEECH_MODELS', t('本机还没有装语音模型，先在「语音模型」里下载再导出'));
  }
  const packages = await packagesFolder();
  const staging = await mkdtemp(join(tmpdir(), 'qv-voicepack-'));
  // Lies beside the target so that the rename stays on one volume. The random part keeps two
  // exports to the same path from writing into one file.
  const unfinished = `${path}.${randomUUID().slice(0, 8)}.part`;
  try {
    // `platform`, `arch` and `pyTag` decide in `importPackages` whether the packages fit, and
    // `models` is what the import reports.
    const manifest = {
      format: VOICE_PACK_FORMAT,
      platform: machine.platform,
      arch: machine.arch,
      pyTag: basename(packages),
      createdAt: new Date().toISOString(),
      models,
    };
    await writeFile(join(staging, 'manifest.json'), JSON.stringify(manifest, undefined, 2));
    await mkdir(join(staging, MODELS));
    // Windows lets ordinary users make junctions, while symbolic links to folders need a special
    // right there. Other systems ignore the type.
    for (const name of models) await symlink(join(folders.own, name), join(staging, MODELS, name), 'junction');
    if (existsSync(packages)) await symlink(packages, join(staging, PACKAGES), 'junction');
    // Entries are named relative to the staging folder and so contain `whisper-models/`, on which
    // the `blobs` pattern of `isLeftOut` relies. As `follow` stores the content behind links,
    // snapshots stay complete without `blobs`.
    const filter = (entry: string) => !isLeftOut(entry);
    await create({ file: unfinished, cwd: staging, follow: true, filter }, [
      'manifest.json',
      ...(await parts(staging)),
    ]);
    await renameWithRetry(unfinished, path);
    return { path, bytes: (await stat(path)).size, models };
  } finally {
    // Takes away the links, not the models to which they lead.
    await rm(staging, { recursive: true, force: true });
    await rm(unfinished, { force: true });
  }
}

/**
 * Without the manifest, which the caller has already put first and which would otherwise be packed
 * twice.
 */
const parts = async (staging: string) => (await readdir(staging)).filter((name) => name !== 'manifest.json');

export interface ModelImportNeeds extends ModelPackNeeds {
  /** Packages are programs, which run at the next dictation. Without a yes only the models come. */
  readonly agreesToPackages: () => Promise<boolean>;
  /** Ends whatever uses the models. */
  readonly stopSpeech: () => Promise<void>;
}

/** Each clears away what an import before it left. */
const oneAtATime = workQueue();

export const importVoiceModelPack = (path: string, needs: ModelImportNeeds): Promise<PackImport> =>
  oneAtATime(() => importPack(path, needs));

/**
 * Unpacking and the checks of the manifest come before `stopSpeech`, so a refused pack neither
 * interrupts speech nor touches an installed model. After that, files are replaced one by one and
 * nothing is rolled back.
 */
async function importPack(path: string, needs: ModelImportNeeds): Promise<PackImport> {
  const { own } = needs.folders;
  await mkdir(own, { recursive: true });
  await removeStaging(own); // of an import that was cut off
  // On the volume of the models, so that they needn't be copied once more.
  await assertRoomFor((await stat(path)).size, own);
  const staging = await mkdtemp(join(own, STAGING));
  try {
    await extractTarSafely(createReadStream(path), {
      cwd: staging,
      strict: true,
      links: 'inside',
      limits: LARGE_ARCHIVE_LIMITS,
      // macOS adds such `._` companions to archives; they are no part of a model.
      filter: (entry) => !basename(entry).startsWith('._'),
    }).catch((error) => {
      // Only errors about the archive itself are told as damage. Others, such as a full disk, keep
      // their own meaning.
      throw text(error.code).startsWith('TAR_') ? damaged(error) : error;
    });
    const manifest = await readManifest(staging);
    // Must precede the moves, which would tear a link away from the file it leads to.
    await replaceLinks(staging);
    await needs.stopSpeech();
    await moveInto(join(staging, MODELS), own);
    for (const size of WHISPER_SIZE_ORDER) {
      // Still works after the move, because `moveInto` takes files and leaves the emptied folders
      // behind. Marks of sizes that the pack didn't bring stay.
      if (existsSync(join(staging, MODELS, repositoryName(size)))) await forgetWhisperRemoval(own, size);
    }
    const models = list(manifest.models).map((name) => text(name));
    // Comes last, so the models are in place whatever the user answers about the packages.
    return { models, ...(await importPackages(staging, manifest, needs)) };
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

const damaged = (cause?: unknown) =>
  new CodedError('VOICE_PACK_DAMAGED', t('这个语音模型包不完整或已损坏，请重新复制一份再导入'), { cause });

async function readManifest(staging: string) {
  const content = await readFile(join(staging, 'manifest.json'), 'utf8').catch(() => '');
  const manifest = jsonIn(content);
  if (manifest === undefined) {
    throw new CodedError('NO_VOICE_PACK', t('不是语音模型包（缺少 manifest.json）'));
  }
  const { format } = record(manifest);
  if (format !== VOICE_PACK_FORMAT) {
    // The value comes from the file and may be of any length, so at most 80 characters reach the
    // message.
    throw new CodedError('UNKNOWN_VOICE_PACK', t('语音模型包格式不认识：{p0}', { p0: text(format).slice(0, 80) }));
  }
  const models = join(staging, MODELS);
  if (!existsSync(models)) throw new CodedError('EMPTY_VOICE_PACK', t('语音模型包里没有模型'));
  // A file that was cut off between two of its parts looks whole.
  const isHalf = (size: WhisperSize) => existsSync(join(models, repositoryName(size))) && !modelPresentIn(models, size);
  // Only the known Whisper sizes can be checked for completeness; other folders are taken as they
  // are.
  if (WHISPER_SIZE_ORDER.some(isHalf)) throw damaged();
  return record(manifest);
}

/**
 * `runtimeImported: false` alone means that the pack had no packages; with `runtimeSkipped` it had
 * some, and the text says why they stayed out.
 */
async function importPackages(
  staging: string,
  { platform, arch, pyTag }: Readonly<Record<string, unknown>>,
  { agreesToPackages, machine = process, packagesFolder }: ModelImportNeeds,
): Promise<Omit<PackImport, 'models'>> {
  if (!existsSync(join(staging, PACKAGES))) return { runtimeImported: false };
  const folder = await packagesFolder();
  const theirs = `${text(platform)}-${text(arch)}（${text(pyTag)}）`;
  const ours = `${machine.platform}-${machine.arch}（${basename(folder)}）`;
  // Compares the same texts that the message shows. `linux-x64（cp311-linux-x64）` and
  // `linux-x64（cp312-linux-x64）` differ, so compiled packages never meet another Python.
  if (theirs !== ours) {
    const runtimeSkipped = t('运行组件是 {p0} 打的，本机是 {p1}，未导入', { p0: theirs, p1: ours });
    return { runtimeImported: false, runtimeSkipped };
  }
  // Asked only once the packages are known to fit, so nobody decides about something that can't be
  // used.
  if (!(await agreesToPackages())) return { runtimeImported: false, runtimeSkipped: t('按你的选择，没有导入运行组件') };
  // `moveInto` only adds and replaces, so modules that an older version of a package had would
  // otherwise remain beside the new ones.
  makeWayFor(join(staging, PACKAGES), folder);
  await moveInto(join(staging, PACKAGES), folder);
  return { runtimeImported: true };
}

async function removeStaging(own: string): Promise<void> {
  const left = (await readdir(own)).filter((name) => name.startsWith(STAGING));
  for (const name of left) await rm(join(own, name), { recursive: true, force: true });
}

/** By the files to which they lead: those will be moved. */
async function replaceLinks(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    // An entry that is a link doesn't count as a directory here, so the walk never leaves the
    // folder through one.
    if (entry.isDirectory()) await replaceLinks(path);
    if (!entry.isSymbolicLink()) continue;
    const file = await realpath(path);
    // `link` refuses a name that is taken, so the symbolic link has to go first; its target was
    // resolved before that.
    await rm(path);
    // Not every disk knows files with two names.
    await link(file, path).catch(() => copyFile(file, path));
  }
}

/** A model counts as there once its revision is known, so `refs` comes last. */
async function moveInto(from: string, to: string): Promise<void> {
  await mkdir(to, { recursive: true });
  const entries = await readdir(from, { withFileTypes: true });
  // `refs` gets 1 and all else 0, and the sort is stable, so the rest keeps its order. This
  // applies at each level, as `refs` lies inside each model.
  const inOrder = entries.toSorted((one, other) => Number(one.name === 'refs') - Number(other.name === 'refs'));
  for (const entry of inOrder) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    // Folders are merged rather than renamed as a whole, which is what keeps files that exist only
    // in the target.
    if (entry.isDirectory()) await moveInto(source, target);
    else await moveFile(source, target);
  }
}

async function moveFile(source: string, target: string): Promise<void> {
  try {
    await renameWithRetry(source, target);
  } catch (error) {
    // The packages folder may be on another volume than the staging folder, and a rename can't
    // cross volumes.
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await copyWhole(source, target);
  }
}

/**
 * The slow copy goes to a name beside the target, and only the rename puts it in force. A `.part`
 * left by a broken copy is skipped by `isLeftOut` in later exports.
 */
async function copyWhole(source: string, target: string): Promise<void> {
  const beside = `${target}.${randomUUID().slice(0, 8)}.part`;
  await copyFile(source, beside);
  await renameWithRetry(beside, target);
}
