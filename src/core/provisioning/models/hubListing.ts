// What a hub says about a model: the revision in force and its files, each with what proves it whole.

import { CodedError } from '../../../base/codedError.ts';
import { isSha256 } from '../../../base/digest.ts';
import { getUpdateResponse, textOf } from '../../../base/files/download.ts';
import { jsonIn, type Loose, list, number, record, text } from '../../../base/loose.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { t } from '../../../base/texts/translate.ts';
import { isRevision } from './folders.ts';
import { domesticAccount, HUBS } from './sources.ts';
import type { PinnedFile } from './streaming.ts';
import { whisperSizeOf } from './whisper.ts';

/** What hubs keep large files by, and the one that they have of small ones: that of a blob in git. */
export type FileDigest = { readonly sha256: string } | { readonly gitBlob: string };

export interface HubFile {
  readonly name: string;
  readonly bytes: number;
  readonly address: string;
  readonly digest: FileDigest;
}

export interface HubSnapshot {
  readonly revision: string;
  readonly files: readonly HubFile[];
}

/** A whisper model, or one whose revision and files are known beforehand. */
export interface HubModel {
  /** On the global hub. */
  readonly repoId: string;
  /**
   * With these, hubs other than the domestic one need not be asked for a listing.
   */
  readonly pinned?: { readonly revision: string; readonly files: readonly PinnedFile[] };
}

export interface HubQuestion {
  readonly fetch?: typeof fetch;
  readonly env?: Environment;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Whatever else a listing names is dropped before it is checked, so it is neither downloaded nor
 * able to make the listing invalid.
 */
const WHISPER_FILES = new Set([
  ...['model.bin', 'config.json', 'tokenizer.json'],
  ...['preprocessor_config.json', 'vocabulary.txt', 'vocabulary.json'],
]);
/**
 * The rest of `WHISPER_FILES` may be absent, as not every model has each of them.
 */
const REQUIRED_FILES = ['model.bin', 'config.json', 'tokenizer.json'];
/** Those of which the domestic hub has a copy. */
const DOMESTIC_SIZES: readonly unknown[] = ['base', 'small', 'large-v3'];
const LONGEST_LISTING = 4 * 1024 * 1024;

/**
 * The domestic hub has its own interface and is recognised by its exact address. `pinned` isn't
 * looked at there. Any other hub is addressed like the global one, so mirrors and a user's own hub
 * work through the same paths.
 */
export function hubSnapshot(hub: string, model: HubModel, question: HubQuestion = {}): Promise<HubSnapshot> {
  if (hub === HUBS.cn) return domesticSnapshot(model.repoId, question);
  const addressOf = (revision: string, name: string) => `${hub}/${model.repoId}/resolve/${revision}/${name}`;
  return model.pinned
    ? Promise.resolve(pinnedSnapshot(model.pinned, addressOf))
    : globalSnapshot(`${hub}/api/models/${model.repoId}/revision/main?blobs=true`, addressOf, question);
}

type AddressOf = (revision: string, name: string) => string;

/**
 * This doesn't pass through `checked`: whoever fills `pinned` answers for its revision and
 * digests, as `streamingModel` does in pinned.ts.
 */
function pinnedSnapshot({ revision, files }: NonNullable<HubModel['pinned']>, addressOf: AddressOf): HubSnapshot {
  return {
    revision,
    files: files.map(({ file, bytes, sha256 }) => ({
      name: file,
      bytes,
      address: addressOf(revision, file),
      digest: { sha256 },
    })),
  };
}

/**
 * The listing is asked for "main", but the addresses are built with the commit it reports. So the
 * files belong to one revision even if the branch moves during the download.
 */
async function globalSnapshot(listing: string, addressOf: AddressOf, question: HubQuestion): Promise<HubSnapshot> {
  const { sha, siblings } = await readListing(listing, question);
  const revision = text(sha);
  const files = list(siblings)
    .map(record)
    .filter(({ rfilename }) => WHISPER_FILES.has(text(rfilename)))
    .map(({ rfilename, size, blobId, lfs }): HubFile => {
      const [name, sha256] = [text(rfilename), text(record(lfs).sha256)];
      // Large files have a SHA-256 under `lfs`. Small ones, often config.json, have only the id of
      // their git blob, and `isWhole` then hashes them the way git does.
      const digest = sha256 ? { sha256 } : { gitBlob: text(blobId) };
      return { name, bytes: number(size), address: addressOf(revision, name), digest };
    });
  return checked({ revision, files });
}

/**
 * Lists twice: first on the branch, to learn the revision of model.bin, then at that revision,
 * which also goes into each address. Sizes, digests and contents thus refer to the same state. A
 * size without a domestic copy is refused before any request.
 */
async function domesticSnapshot(repoId: string, question: HubQuestion): Promise<HubSnapshot> {
  const size = whisperSizeOf(repoId);
  if (!DOMESTIC_SIZES.includes(size)) throw new CodedError('MODEL_NOT_OFFERED', t('不支持的模型'));
  const repository = `${HUBS.cn}/api/v1/models/${domesticAccount(question.env)}/faster-whisper-${size}/repo`;
  const filesAt = async (revision: string): Promise<readonly Loose[]> => {
    const query = new URLSearchParams({ Recursive: 'true', Revision: revision });
    const { Code: code, Data: data } = await readListing(`${repository}/files?${query}`, question);
    // The answer carries a code of its own in its body, which is checked apart from the HTTP
    // status.
    if (code !== 200) throw new CodedError('HUB_UNAVAILABLE', t('国内模型仓库不可用'));
    return list(record(data).Files)
      .map(record)
      .filter(({ Path: path }) => WHISPER_FILES.has(text(path)));
  };

  const model = (await filesAt('master')).find(({ Path: path }) => path === 'model.bin');
  // Without model.bin on the branch there is no revision to go by, and the check below ends the
  // attempt.
  const revision = text(model?.Revision);
  if (!isRevision(revision)) throw invalidRevision();
  const files = (await filesAt(revision)).map(({ Path: path, Size: bytes, Sha256: sha256 }): HubFile => {
    const name = text(path);
    const address = `${repository}?${new URLSearchParams({ Revision: revision, FilePath: name })}`;
    return { name, bytes: number(bytes), address, digest: { sha256: text(sha256) } };
  });
  return checked({ revision, files });
}

const invalidRevision = () => new CodedError('MODEL_LISTING_INVALID', t('无效模型版本'));

/**
 * Both listings end here, so that the download can rely on a fixed revision, the required files
 * and a usable digest for each file. One bad entry rejects the whole listing: a vocabulary.txt of
 * 0 bytes is enough, though that file is optional.
 */
function checked(snapshot: HubSnapshot): HubSnapshot {
  const { revision, files } = snapshot;
  if (!isRevision(revision)) throw invalidRevision();
  if (!REQUIRED_FILES.every((name) => files.some((file) => file.name === name))) {
    throw new CodedError('MODEL_INCOMPLETE', t('模型缺少必要文件'));
  }
  // The id of a git blob has the same form as that of a commit, hence `isRevision`.
  const isProvable = ({ bytes, digest }: HubFile) =>
    bytes > 0 && ('sha256' in digest ? isSha256(digest.sha256) : isRevision(digest.gitBlob));
  if (!files.every(isProvable)) throw new CodedError('MODEL_LISTING_INVALID', t('无效模型校验信息'));
  return snapshot;
}

/**
 * The body is read up to `LONGEST_LISTING`; a longer one fails with the error that `tooLong`
 * makes.
 */
async function readListing(address: string, { fetch, signal }: HubQuestion): Promise<Loose> {
  const { body } = await getUpdateResponse(address, { signal, ...(fetch && { fetch }) });
  const tooLong = () => new CodedError('MODEL_LISTING_INVALID', t('无效模型校验信息'));
  return record(jsonIn(await textOf(body, LONGEST_LISTING, tooLong)));
}
