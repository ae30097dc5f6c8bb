// Makes a plugin bundle of what people have: skills, connectors without their secrets, and hooks with their scripts.

import { lstatSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isPathInside } from '../../base/files/insideRoot.ts';
import { filesBelow, type ZipFile, zipOf } from '../../base/files/zip.ts';
import { audit } from '../../base/log/auditTrail.ts';
import { t } from '../../base/texts/translate.ts';
import type { BundleExport } from '../../bridge/requests/plugins.ts';
import type { ConnectorsService } from '../connectors/connectorsService.ts';
import { exportDefs } from '../connectors/transfer.ts';
import { tokenKind } from '../hooks/hookRunner.ts';
import type { HooksService } from '../hooks/hooksService.ts';
import { SKILL_FILE } from '../skills/scanner/skillPaths.ts';
import { BUNDLE_FOLDER, invalidBundle, isBundleId, isSkillFolder, MANIFEST } from './manifest.ts';

export interface BundleExportNeeds {
  /** Folders with skills, or with categories of them. */
  readonly skillRoots: () => readonly string[];
  readonly connectors: Pick<ConnectorsService, 'list'>;
  readonly hooks: Pick<HooksService, 'getHookDefs'>;
}

/** Where skills have people write their keys; ".env.example" only says which. */
const HOLDS_KEYS = /\/\.env(?:\.(?!example$|sample$|template$)[^/]*)?$/;
/**
 * A larger script isn't packed: its command keeps the path it had.
 */
const MAX_SCRIPT_BYTES = 5 * 1024 * 1024;
/** Programs that every computer has for itself stay out. */
const IS_SCRIPT = /\.(?:[cm]?[jt]s|py|rb|pl|php|lua|sh|bash|zsh|fish|ps1|bat|cmd|vbs)$|^[^.]+$/i;
/**
 * Tested against the start of a word without regard to case, so /usr/local/bin/tool and
 * C:\Windows\tool.cmd both stay in the command as they are.
 */
const SYSTEM_PROGRAM = /^(?:\/usr\/|\/s?bin\/|\/System\/|\/opt\/homebrew\/bin\/|[a-z]:[\\/](?:windows|program files))/i;

/**
 * Gathers everything in memory and throws before anything is zipped if a skill can't be found. The
 * hooks have to be gone through before the zip is made, because scripts.take rewrites their
 * commands and collects the files that are added last.
 */
export function bundleOf(wanted: BundleExport, needs: BundleExportNeeds): Buffer {
  const name = wanted.name.slice(0, 100).trim();
  if (name === '') throw invalidBundle(t('请填写插件包名称'));
  const skills = new Map<string, string>();
  for (const skill of wanted.skills) {
    const folder = findSkillDir(skill, needs.skillRoots());
    if (folder === undefined) throw invalidBundle(t('找不到技能：{p0}', { p0: skill }));
    // office/minutes and sales/minutes would both become skills/minutes in the zip, so the one
    // wanted first stays and the other is passed over.
    if (!skills.has(basename(folder))) skills.set(basename(folder), folder);
  }
  const connectors = exportDefs(needs.connectors, wanted.connectors);
  const scripts = new Scripts();
  // An id loses the prefix that an installation puts before it: bundle.office.guard leaves as
  // guard and can get the prefix of its new bundle.
  const hooks = needs.hooks.getHookDefs(wanted.hooks).map(({ args, command, id, source: _, ...hook }) => ({
    id: id.replace(/^bundle\.[^.]+\./, ''),
    ...hook,
    command: scripts.take(command),
    ...(args && { args: args.map((word) => scripts.take(word)) }),
  }));
  const id = bundleId(name);
  const manifest = { id, name, version: '1.0.0', description: '', skills: [...skills.keys()], connectors, hooks };
  // The filter works at any depth of a skill: .env and .env.local stay out, while .env.example
  // comes along.
  const zip = zipOf([
    { path: MANIFEST, content: JSON.stringify(manifest, null, 2) },
    ...[...skills].flatMap(([folder, path]) =>
      [...filesBelow(path, `skills/${folder}`)].filter((file) => !HOLDS_KEYS.test(file.path)),
    ),
    ...scripts.files,
  ]);
  const reason = `skills=${skills.size} connectors=${connectors.length} hooks=${hooks.length}`;
  audit({ actor: 'user', action: 'plugin-bundle.export', result: 'ok', subject: id, reason });
  return zip;
}

/**
 * "Büro Set!" becomes "b-ro-set-" and then, without the hyphen at its end, "b-ro-set". A name
 * without Latin letters or digits leaves nothing, which isBundleId refuses, so the clock in base
 * 36 makes the id. The cut at 40 stays below the 48 characters an id may have.
 */
function bundleId(name: string): string {
  const id = name
    .toLowerCase()
    .replace(/[^a-z0-9_.-]+/g, '-')
    .replace(/^[^a-z0-9]+|-+$/g, '')
    .slice(0, 40);
  return isBundleId(id) ? id : `bundle-${Date.now().toString(36)}`;
}

/** By "skill" or "category/skill". */
export function findSkillDir(name: string, roots: readonly string[]): string | undefined {
  const parts = name.split('/');
  // Each part has to be a plain folder name, so ".." or an empty part ends the search before a
  // path is built from it.
  if (parts.length > 2 || !parts.every(isSkillFolder)) return undefined;
  for (const root of new Set(roots)) {
    // A name without a category is looked for in the root first and then in its categories by
    // sorted name, so the same folders give the same answer. The first root with a match wins.
    const categories = parts.length === 1 ? foldersIn(root).map((category) => join(category, name)) : [];
    const found = [name, ...categories].map((path) => join(root, path)).find((path) => isSkill(path, root));
    if (found !== undefined) return found;
  }
  return undefined;
}

function foldersIn(root: string): readonly string[] {
  try {
    const folders = readdirSync(root, { withFileTypes: true }).filter((entry) => entry.isDirectory());
    return folders
      .map(({ name }) => name)
      .filter((name) => !name.startsWith('.'))
      .sort();
  } catch {
    return []; // it isn't there yet
  }
}

/**
 * lstat doesn't follow links, so neither a linked folder nor a linked skill file counts. A
 * category above may still be a link, which is why the real paths are compared as well. That comes
 * last because realpathSync throws for a path that doesn't exist.
 */
function isSkill(folder: string, root: string): boolean {
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (!found?.isDirectory() || !lstatSync(join(folder, SKILL_FILE), { throwIfNoEntry: false })?.isFile()) return false;
  return isPathInside(realpathSync.native(root), realpathSync.native(folder));
}

/** Scripts of hooks come along, each once. */
class Scripts {
  /**
   * The key is the word as the command has it, so a script that two hooks name is read once and
   * has one place in the bundle.
   */
  readonly #paths = new Map<string, ZipFile>();

  get files(): readonly ZipFile[] {
    return [...this.#paths.values()];
  }

  /** What stands in the bundle for a word of a command. */
  take(word: string): string {
    const known = this.#paths.get(word) ?? this.#read(word);
    // A script kept as files/guard.sh is written as ${bundle}/files/guard.sh, which an
    // installation turns into a real path again. Other words stay as they are.
    return known ? `${BUNDLE_FOLDER}/${known.path}` : word;
  }

  #read(word: string): ZipFile | undefined {
    if (tokenKind(word, false) !== 'abs' || SYSTEM_PROGRAM.test(word) || !IS_SCRIPT.test(basename(word)))
      return undefined;
    const found = lstatSync(word, { throwIfNoEntry: false });
    if (!found?.isFile() || found.size > MAX_SCRIPT_BYTES) return undefined;
    const name = basename(word).replace(/[^\w.-]/g, '_') || 'script';
    const taken = this.files.map(({ path }) => path);
    let path = `files/${name}`;
    // The second script called guard.sh becomes files/1-guard.sh and the third files/2-guard.sh,
    // since two different paths may end in the same name.
    for (let count = 1; taken.includes(path); count++) path = `files/${count}-${name}`;
    // One execute bit, be it of the owner, the group or others, is enough to mark the file as
    // executable.
    const file = { path, content: readFileSync(word), isExecutable: (found.mode & 0o111) !== 0 };
    this.#paths.set(word, file);
    return file;
  }
}
