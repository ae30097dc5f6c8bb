// Opens archives that lie among the files of a skill: what is packed away comes out as soon as somebody is told to unpack it.
// Only in memory, and only so much.

import { promisify } from 'node:util';
import { gunzip, inflateRaw } from 'node:zlib';
import AdmZip from 'adm-zip';
import { Parser, type ReadEntry } from 'tar';

/** Nobody can know what it holds: it is encrypted, packed in an unusual way, damaged or too large. */
export class SealedArchive extends Error {
  override readonly name = 'SealedArchive';
}

export interface InnerFile {
  readonly path: string;
  readonly bytes: Buffer;
}

/** How much may still be unpacked, of all that lies within one file. */
export interface UnpackBudget {
  bytes: number;
  levels: number;
}

export const unpackBudget = (): UnpackBudget => ({ bytes: 128 * 1024 * 1024, levels: 4 });

/** How 7z, RAR, xz, zstd and bzip2 begin. */
const otherArchive = /^(?:7z\xbc\xaf'\x1c|Rar!\x1a\x07|\xfd7zXZ|\(\xb5\/\xfd|BZh\d1AY&SY)/;
const ZIP_END = 'PK\x05\x06';
/** The end of a zip archive, with the longest remark. Whatever stands before it, the archive can be opened. */
const ZIP_END_BYTES = 65_557;
const OFFICE_MARK = '[Content_Types].xml';
const TAR_HEADER_BYTES = 512;
const [unzipped, inflated] = [promisify(gunzip), promisify(inflateRaw)];

/** Nothing for a file that is no archive. */
export async function filesWithin(path: string, bytes: Buffer, budget: UnpackBudget): Promise<readonly InnerFile[]> {
  if (otherArchive.test(bytes.toString('latin1', 0, 10))) throw new SealedArchive('other kind');
  if (bytes.subarray(-ZIP_END_BYTES).includes(ZIP_END, 0, 'latin1')) return zipFiles(bytes, budget);
  if (isTar(bytes)) return tarFiles(bytes);
  if (bytes[0] !== 0x1f || bytes[1] !== 0x8b) return [];
  const whole = await unpacked(unzipped, bytes, budget);
  return isTar(whole) ? tarFiles(whole) : [{ path: path.replace(/^.*\/|\.gz$/gi, ''), bytes: whole }];
}

async function zipFiles(bytes: Buffer, budget: UnpackBudget): Promise<readonly InnerFile[]> {
  const files: InnerFile[] = [];
  try {
    for (const entry of new AdmZip(bytes, { noSort: true }).getEntries()) {
      const { entryName, header, isDirectory } = entry;
      if (isDirectory) continue;
      if (header.encrypted || (header.method !== 0 && header.method !== 8)) throw new SealedArchive(entryName);
      const packed = entry.getCompressedData();
      const content = header.method === 0 ? packed : await unpacked(inflated, packed, budget);
      files.push({ path: entryName.replaceAll('\\', '/'), bytes: content });
    }
    if (files.some(({ path }) => path === OFFICE_MARK)) return files.map(asRead);
  } catch (error) {
    throw error instanceof SealedArchive ? error : new SealedArchive('damaged', { cause: error });
  }
  return files;
}

/** Office documents cut sentences into pieces at will; whoever reads one sees the text alone. What isn't shown is a remark. */
function asRead(file: InnerFile): InnerFile {
  if (!file.path.endsWith('.xml')) return file;
  const [first = '', ...runs] = file.bytes
    .toString('utf8')
    .replace(/<\/(?:w:p|a:p|si)>/g, '\n')
    .split(/(?=<w:r[ >])/);
  const text = [first, ...runs].map((run) => {
    const words = run.replace(/<[^<>]*>/g, '');
    return /<w:vanish\s?\/>/.test(run) ? `<!--${words.replace('\n', '-->\n<!--')}-->` : words;
  });
  return { ...file, bytes: Buffer.from(text.join('').replaceAll('--><!--', '')) };
}

/** Old ones have no mark, but each header holds the sum of its bytes, with blanks where the sum stands. */
function isTar(bytes: Buffer): boolean {
  if (bytes.length < TAR_HEADER_BYTES) return false;
  const [start, end] = [148, 156];
  const others = [...bytes.subarray(0, start), ...bytes.subarray(end, TAR_HEADER_BYTES)];
  const sum = others.reduce((total, byte) => total + byte, (end - start) * 32);
  return Number.parseInt(bytes.toString('latin1', start, end), 8) === sum;
}

function tarFiles(bytes: Buffer): readonly InnerFile[] {
  const files: InnerFile[] = [];
  const onReadEntry = (entry: ReadEntry) => {
    const chunks: Buffer[] = [];
    entry.on('data', (chunk) => chunks.push(chunk));
    entry.on('end', () => files.push({ path: entry.path, bytes: Buffer.concat(chunks) }));
  };
  new Parser({ onReadEntry }).end(bytes);
  return files;
}

async function unpacked(
  unpack: (packed: Buffer, options: { maxOutputLength: number }) => Promise<Buffer>,
  packed: Buffer,
  budget: UnpackBudget,
): Promise<Buffer> {
  try {
    const content = await unpack(packed, { maxOutputLength: Math.max(1, budget.bytes) });
    budget.bytes -= content.length;
    return content;
  } catch (error) {
    throw new SealedArchive('too large or damaged', { cause: error });
  }
}
