// What a downloaded version of the main code and the pages consists of, and whether it is whole and comes from us. Nothing
// of it runs before its signature and its files have been checked.

import { createHash, type KeyObject, verify } from 'node:crypto';
import { closeSync, existsSync, lstatSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { canonicalJson } from '../../base/canonicalJson.ts';
import { sha256Hex } from '../../base/digest.ts';
import { isRecord, jsonIn, list, record, text } from '../../base/loose.ts';
import { isSafeUpdateVersion } from '../updates/version.ts';

export const SCHEMA_VERSION = 1;
/** How the files of a version lie, and what the loader tells them. */
export const LAYOUT_VERSION = 1;
export const GROUPS = ['main', 'renderer', 'manifests'] as const;
export type Group = (typeof GROUPS)[number];
/** Lies with what the main code loads by path: workers, packages and texts. */
export const MAIN_ENTRY = 'main/app/main.cjs';
export const VERSION_MANIFEST_FILE = 'manifest.json';
const MANIFEST_FILES: readonly string[] = ['runtime-feed.json', 'engine-manifest.json', 'module-manifest.json'];
/** Systems lay these into folders that people look at. */
const SHELL_JUNK: readonly string[] = ['.DS_Store', 'Thumbs.db', 'desktop.ini'];
const PIECE_BYTES = 2 ** 20;

export interface HotFile {
  readonly sha256: string;
  readonly size: number;
}
export type HotFiles = Readonly<Record<string, HotFile>>;

export interface HotGroup {
  readonly contentHash: string;
  /** Its address may be relative to that of the manifest. */
  readonly archive: HotFile & { readonly url: string };
  readonly files: HotFiles;
}

export interface HotManifest {
  readonly version: string;
  /** For which installed applications it was made. */
  readonly shellAbi: string;
  readonly preset: string;
  /** Versions that turned out to be bad. */
  readonly revoked: readonly string[];
  readonly groups: Readonly<Record<Group, HotGroup>>;
  /** As it was signed. */
  readonly signed: Readonly<Record<string, unknown>>;
  readonly sig: string;
}

export const versionDirName = (version: string): string => `v-${version}`;

export function parseVersionDirName(name: string): string | undefined {
  const version = name.startsWith('v-') ? name.slice(2) : '';
  return isSafeUpdateVersion(version) ? version : undefined;
}

export const contentHash = (files: HotFiles): string => sha256Hex(canonicalJson(files));

/** With "/", below the folder that it is joined to on every system. */
export const isSafeRelPath = (path: string): boolean =>
  path !== '' && !/[\\:\0]/.test(path) && path.split('/').every((part) => !['', '.', '..'].includes(part));

const isDigest = (value: unknown): boolean => /^[0-9a-f]{64}$/.test(text(value));
const isSize = (value: unknown): boolean => Number.isSafeInteger(value) && Number(value) >= 0;
const isHotFile = (value: unknown): boolean => isDigest(record(value).sha256) && isSize(record(value).size);

/** "unsupported" was made for applications of another kind than this one; null isn't a manifest at all. */
export function parseManifest(raw: string): HotManifest | 'unsupported' | null {
  const manifest = jsonIn(raw);
  if (!isRecord(manifest)) return null;
  const { schemaVersion, layout, version, shellAbi, preset, revoked = [], groups, sig } = manifest;
  if (schemaVersion !== SCHEMA_VERSION || layout !== LAYOUT_VERSION) {
    return Number.isInteger(schemaVersion) && Number.isInteger(layout) ? 'unsupported' : null;
  }
  const isWhole =
    // What a folder is named after has no blanks around it.
    isSafeUpdateVersion(text(version)) &&
    text(version) === text(version).trim() &&
    isDigest(shellAbi) &&
    text(preset) !== '' &&
    Array.isArray(revoked) &&
    text(sig) !== '' &&
    isRecord(groups) &&
    Object.keys(groups).length === GROUPS.length &&
    GROUPS.every((group) => isGroup(group, groups[group]));
  if (!isWhole) return null;
  const { sig: _signature, ...signed } = manifest;
  return {
    version: text(version),
    shellAbi: text(shellAbi),
    preset: text(preset),
    revoked: list(revoked).filter((one) => typeof one === 'string'),
    groups: groups as HotManifest['groups'],
    signed,
    sig: text(sig),
  };
}

function isGroup(name: Group, value: unknown): boolean {
  const { archive, contentHash: hash, files } = record(value);
  if (!isRecord(files) || !isHotFile(archive) || text(record(archive).url) === '') return false;
  const isAllowed = (path: string) => isSafeRelPath(path) && (name !== 'manifests' || MANIFEST_FILES.includes(path));
  return (
    Object.entries(files).every(([path, file]) => isAllowed(path) && isHotFile(file)) &&
    hash === contentHash(files as HotFiles)
  );
}

export function verifyManifestSig({ signed, sig }: Pick<HotManifest, 'signed' | 'sig'>, publicKey: KeyObject): boolean {
  try {
    return verify(null, Buffer.from(canonicalJson(signed)), publicKey, Buffer.from(sig, 'base64url'));
  } catch {
    return false;
  }
}

/** All files of a version by their place in its folder. */
export const filesOf = ({ groups }: Pick<HotManifest, 'groups'>): ReadonlyMap<string, HotFile> =>
  new Map(
    GROUPS.flatMap((group) =>
      Object.entries(groups[group].files).map(([path, file]): [string, HotFile] => [`${group}/${path}`, file]),
    ),
  );

/** The main entry's bytes, which are then what runs; or what is wrong with the folder. `quick` trusts the other files. */
export function verifyFiles(dir: string, manifest: Pick<HotManifest, 'groups'>, quick: boolean): Buffer | string {
  try {
    const expected = filesOf(manifest);
    const problem = compareTree(dir, expected, VERSION_MANIFEST_FILE);
    if (problem) return problem;
    const entry = expected.get(MAIN_ENTRY);
    if (!entry) return `missing: ${MAIN_ENTRY}`;
    for (const [path, { sha256 }] of quick ? [] : expected) {
      if (path !== MAIN_ENTRY && sha256FileSync(join(dir, path)) !== sha256) return `hash: ${path}`;
    }
    const code = readFileSync(join(dir, MAIN_ENTRY));
    return code.length === entry.size && sha256Hex(code) === entry.sha256 ? code : `hash: ${MAIN_ENTRY}`;
  } catch (error) {
    return unreadable(error);
  }
}

const unreadable = (error: unknown) => `unreadable: ${text(record(error).code) || String(error)}`;

/** What keeps the folder from holding just these files, with their sizes. */
export function compareTree(dir: string, expected: ReadonlyMap<string, HotFile>, ignore: string): string | null {
  let matched = 0;
  const walk = (within: string): string | null => {
    for (const entry of readdirSync(join(dir, within), { withFileTypes: true })) {
      const path = within + entry.name;
      if (entry.isDirectory()) {
        const problem = walk(`${path}/`);
        if (problem) return problem;
        continue;
      }
      if (!entry.isFile()) return `not-a-file: ${path}`;
      if (path === ignore) continue;
      const file = expected.get(path);
      if (file && lstatSync(join(dir, path)).size !== file.size) return `size: ${path}`;
      if (file) matched += 1;
      else if (!SHELL_JUNK.includes(entry.name)) return `extra: ${path}`;
    }
    return null;
  };
  try {
    const problem = walk('');
    if (problem || matched === expected.size) return problem;
  } catch (error) {
    return unreadable(error);
  }
  const missing = [...expected.keys()].find((path) => !existsSync(join(dir, path)));
  return missing ? `missing: ${missing}` : 'missing';
}

const piece = Buffer.allocUnsafeSlow(PIECE_BYTES);

export function sha256FileSync(path: string): string {
  const hash = createHash('sha256');
  const file = openSync(path, 'r');
  try {
    for (let read = readSync(file, piece); read > 0; read = readSync(file, piece)) hash.update(piece.subarray(0, read));
    return hash.digest('hex');
  } finally {
    closeSync(file);
  }
}
