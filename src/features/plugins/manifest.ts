// What a plugin bundle says about itself: `plugin.json` in its folder.

import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { isRecord, jsonIn, type Loose, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';

/**
 * parseManifest fills in each field, so readers needn't expect gaps. Skills are checked by name,
 * whereas of connectors and hooks only the number of entries has been looked at.
 */
export interface Manifest {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly description: string;
  /** Folders below `skills`. */
  readonly skills: readonly string[];
  /** As connectors and hooks themselves judge them. */
  readonly connectors: readonly unknown[];
  readonly hooks: readonly unknown[];
}

export const MANIFEST = 'plugin.json';
/** In the command of a hook: the folder in which the bundle lies. */
export const BUNDLE_FOLDER = '${bundle}';
const MAX_MANIFEST_BYTES = 1024 * 1024;
/**
 * Holds for skills, connectors and hooks separately.
 */
const MAX_ITEMS = 100;
/**
 * An id becomes a folder name, so slashes are out, and so is a dot at the start, which rules out
 * ".." too. It has 48 characters at most.
 */
const BUNDLE_ID = /^[A-Za-z0-9][\w.-]{0,47}$/;
const VERSION = /^[\w.+-]{1,32}$/;
/**
 * Letters and digits of any script may be used, and spaces after the first character. Slashes
 * don't match, so a name stays one folder.
 */
const SKILL_FOLDER = /^[\p{L}\p{N}][\p{L}\p{N} ._-]{0,99}$/u;

export const invalidBundle = (message: string) => new CodedError('INVALID_BUNDLE', message);
/** The registry of bundles lies beside them. */
export const isBundleId = (id: string): boolean => BUNDLE_ID.test(id) && id.toLowerCase() !== 'installed.json';
/**
 * Windows drops a dot or a space at the end of a folder name, so "minutes." would be the same
 * folder there as "minutes".
 */
export const isSkillFolder = (name: string): boolean => SKILL_FOLDER.test(name) && !/[. ]$/.test(name);

export function parseManifest(raw: unknown): Manifest {
  if (!isRecord(raw)) throw invalidBundle(t('plugin.json 格式不正确'));
  // The cut lies above the 48 characters allowed, so an id of 50 is still refused and not
  // shortened into a different valid one.
  const id = text(raw.id).slice(0, 64);
  if (!isBundleId(id)) {
    throw invalidBundle(t('插件包 id 只能包含字母、数字、点、下划线和连字符，且以字母或数字开头（最多 48 个字符）'));
  }
  // Without a version it is 0.0.0. Unlike the id, a version that is too long is cut to 32
  // characters and then has to match the pattern.
  const version = text(raw.version, '0.0.0').slice(0, 32);
  if (!VERSION.test(version)) throw invalidBundle(t('插件包版本号格式不正确'));
  return {
    id,
    name: text(raw.name).slice(0, 100).trim() || id,
    version,
    description: text(raw.description).slice(0, 2000),
    skills: skillsIn(raw),
    connectors: itemsIn(raw, 'connectors'),
    hooks: itemsIn(raw, 'hooks'),
  };
}

/**
 * A missing field and null count as an empty list. Everything else has to be a real list, so an
 * object is refused and not taken for an empty one.
 */
function itemsIn(raw: Loose, field: 'connectors' | 'hooks' | 'skills'): readonly unknown[] {
  const items = raw[field] ?? [];
  if (!Array.isArray(items)) throw invalidBundle(t('plugin.json 的 {p0} 必须是列表', { p0: field }));
  if (items.length > MAX_ITEMS) throw invalidBundle(t('plugin.json 的 {p0} 条目过多', { p0: field }));
  return items;
}

function skillsIn(raw: Loose): readonly string[] {
  const names = itemsIn(raw, 'skills').map((name) => text(name));
  const wrong = names.find((name) => !isSkillFolder(name));
  if (wrong !== undefined) throw invalidBundle(t('技能名不合法：{p0}', { p0: wrong.slice(0, 100) }));
  // "X" and "x" count as the same skill, since on a disk that ignores case both would be one
  // folder.
  if (new Set(names.map((name) => name.toLowerCase())).size < names.length) {
    throw invalidBundle(t('plugin.json 里有重复的技能'));
  }
  return names;
}

/**
 * Size and kind are checked before reading, so a huge file isn't loaded into memory first. lstat
 * sees a link as a link, and so a linked manifest is refused.
 */
export function readManifestFile(root: string): Manifest {
  const file = join(root, MANIFEST);
  const found = lstatSync(file, { throwIfNoEntry: false });
  if (!found?.isFile()) throw invalidBundle(t('plugin.json 必须是普通文件'));
  if (found.size > MAX_MANIFEST_BYTES) throw invalidBundle(t('plugin.json 过大'));
  // Some editors put a byte order mark before the text, and JSON.parse would stumble over it.
  const raw = jsonIn(readFileSync(file, 'utf8').replace(/^\ufeff/, ''));
  if (raw === undefined) throw invalidBundle(t('plugin.json 不是合法的 JSON'));
  return parseManifest(raw);
}

/** The folder itself, or the only one in it. */
export function findBundleRoot(folder: string): string {
  // Something of that name is enough here, whatever it is. readManifestFile refuses it afterwards
  // if it isn't a plain file.
  const holdsManifest = (path: string) => lstatSync(join(path, MANIFEST), { throwIfNoEntry: false }) !== undefined;
  if (holdsManifest(folder)) return folder;
  // Hidden entries and the __MACOSX folder that macOS adds to archives don't count, so a zip with
  // office-1.2 and __MACOSX still has one folder. With two others, the search ends in an error.
  const entries = readdirSync(folder, { withFileTypes: true }).filter(
    ({ name }) => !name.startsWith('.') && name !== '__MACOSX',
  );
  const [only] = entries;
  if (entries.length === 1 && only?.isDirectory() && holdsManifest(join(folder, only.name))) {
    return join(folder, only.name);
  }
  throw invalidBundle(t('没有找到 plugin.json，不是有效的插件包'));
}
