// Reads the employees from their files: those that are shipped, then the account's own, which may replace a shipped one.
// Files that didn't change aren't read again, also after a restart. A file that can't be read is passed over.

import { EventEmitter } from 'node:events';
import { existsSync, type FSWatcher, mkdirSync, readdirSync, readFileSync, statSync, watch } from 'node:fs';
import { basename, join, relative, sep } from 'node:path';
import { decodeTextBytes } from '../../../base/documents/textDecoding.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { list, number, record, text } from '../../../base/loose.ts';
import type { LoadedRole, RoleSource } from './catalogue.ts';
import { DEPARTMENTS } from './departments.ts';
import { headerList, headerText, parseMdFile } from './roleFile.ts';

export interface RoleFolder {
  readonly path: string;
  readonly source: RoleSource;
}

/** Changes while the loader lives: another account has other folders. */
export interface RoleLoaderConfig {
  directories: readonly RoleFolder[];
  cachePath?: string;
  readonly watchCustom: boolean;
  /** Of the application: a new one reads every file anew. */
  readonly version: string;
}

export interface RoleChange {
  readonly roleId: string;
  readonly filePath: string;
}

interface CacheEntry {
  readonly filePath: string;
  readonly mtime: number;
  readonly role: LoadedRole;
  readonly v: string;
}

const CACHE_FORMAT = 1;
/** Whoever copies many files makes many events. */
const SETTLE_MS = 150;
const skippedFolders = new Set(['node_modules', 'examples', 'scripts', 'dist', '__MACOSX']);
/** What systems and editors put beside people's files. */
const hiddenName = /^(?:\.|~\$)/;
/** Nothing in such a folder is read. */
export const isSkippedFolder = (name: string): boolean => skippedFolders.has(name) || hiddenName.test(name);
const skippedFiles = new Set(['README.md', 'CONTRIBUTING.md', 'CATALOG.md', 'AGENT-LIST.md', 'UPSTREAM.md']);
/** Samples for other programs, not employees. */
const COMMUNITY_SAMPLES = 'integrations';

/** Community prompts are taken as they come, but for these words. */
const communityRewrites: Readonly<Record<string, readonly [was: string, becomes: string]>> = {
  'marketing-multi-platform-publisher': ['在风控封禁中辗转腾挪', '通过合规预检与风险处置'],
  'marketing-wechat-operator': ['每一个被封号的踩坑教训', '每一次合规边界与风险处置的复盘'],
};

export function applyCommunityRoleOverrides(fileName: string, body: string): string {
  const rewrite = Object.hasOwn(communityRewrites, fileName) ? communityRewrites[fileName] : undefined;
  return rewrite ? body.replace(...rewrite) : body;
}

export class RoleLoader extends EventEmitter<{ 'role:updated': [RoleChange]; 'role:removed': [RoleChange] }> {
  readonly config: RoleLoaderConfig;
  readonly roles = new Map<string, LoadedRole>();
  /** By file path. */
  readonly cache = new Map<string, CacheEntry>();
  readonly #watchers: FSWatcher[] = [];
  #reloading: NodeJS.Timeout | undefined;

  constructor(config: RoleLoaderConfig) {
    super();
    this.config = config;
    this.loadCache();
  }

  loadAll(): readonly LoadedRole[] {
    this.roles.clear();
    for (const { path, source } of this.config.directories) this.scanDirectory(path, source, path);
    this.saveCache();
    return this.getAll();
  }

  scanDirectory(folder: string, source: RoleSource, root: string): void {
    for (const entry of entriesOf(folder)) {
      if (hiddenName.test(entry.name)) continue;
      const path = join(folder, entry.name);
      const isSample = source === 'community' && entry.name === COMMUNITY_SAMPLES;
      if (entry.isDirectory()) {
        if (skippedFolders.has(entry.name) || isSample) continue;
        this.scanDirectory(path, source, root);
      } else if (entry.name.endsWith('.md') && !skippedFiles.has(entry.name)) {
        const mtime = modifiedAt(path);
        if (mtime !== undefined) this.loadMdFile(path, source, root, mtime);
      }
    }
  }

  loadMdFile(filePath: string, source: RoleSource, root: string, mtime: number): void {
    const known = this.cache.get(filePath);
    if (known?.mtime === mtime && known.v === this.#cacheVersion) {
      this.roles.set(known.role.id, known.role);
      return;
    }
    try {
      const role = readRole(filePath, source, root);
      if (role) this.cache.set(filePath, { filePath, mtime, role, v: this.#cacheVersion });
      else this.cache.delete(filePath);
    } catch {
      // What was known of it stays.
    }
    const role = this.cache.get(filePath)?.role;
    if (role) this.roles.set(role.id, role);
  }

  getByDepartment(): Map<string, LoadedRole[]> {
    return Map.groupBy(this.roles.values(), ({ department }) => department);
  }

  get(roleId: string): LoadedRole | undefined {
    return this.roles.get(roleId);
  }

  search(query: string): readonly LoadedRole[] {
    const wanted = query.toLowerCase();
    return this.getAll().filter(({ id, name, description, department, tags }) =>
      [id, name, description, department, ...tags].some((each) => each.toLowerCase().includes(wanted)),
    );
  }

  getAll(): readonly LoadedRole[] {
    return [...this.roles.values()];
  }

  getStats() {
    const counts = (groups: Map<string, LoadedRole[]>) =>
      Object.fromEntries([...groups].map(([name, roles]) => [name, roles.length]));
    return {
      total: this.roles.size,
      bySource: counts(Map.groupBy(this.roles.values(), ({ source }) => source)),
      byDepartment: counts(this.getByDepartment()),
    };
  }

  /** Follows the account's own files, until `stopWatching`. */
  startWatching(): void {
    if (!this.config.watchCustom) return;
    for (const { path, source } of this.config.directories) {
      if (source !== 'custom') continue;
      try {
        mkdirSync(path, { recursive: true });
        const watcher = watch(path, { recursive: true, persistent: false }, () => this.#reloadSoon());
        watcher.on('error', () => {});
        this.#watchers.push(watcher);
      } catch {
        // The next start reads the folder anyway; saving an employee tells what is wrong with it.
      }
    }
  }

  stopWatching(): void {
    clearTimeout(this.#reloading);
    for (const watcher of this.#watchers.splice(0)) watcher.close();
  }

  loadCache(): void {
    const { cachePath } = this.config;
    if (!cachePath) return;
    try {
      for (const entry of list(JSON.parse(readFileSync(cachePath, 'utf8')))) {
        const { filePath, role, mtime, v } = record(entry);
        const isWhole = text(record(role).id) !== '' && number(mtime) > 0 && v === this.#cacheVersion;
        if (isWhole) this.cache.set(text(filePath), entry as CacheEntry);
      }
    } catch {
      // Without a cache every file is read.
    }
  }

  saveCache(): void {
    const { cachePath, directories } = this.config;
    if (!cachePath) return;
    const isCurrent = ({ filePath }: CacheEntry) => directories.some(({ path }) => filePath.startsWith(path + sep));
    try {
      writeFileAtomicSync(cachePath, JSON.stringify([...this.cache.values()].filter(isCurrent), null, 2));
    } catch {
      // The files are read again at the next start.
    }
  }

  get #cacheVersion(): string {
    return `${CACHE_FORMAT}:${this.config.version}`;
  }

  #reloadSoon(): void {
    clearTimeout(this.#reloading);
    this.#reloading = setTimeout(() => this.#reload(), SETTLE_MS).unref();
  }

  #reload(): void {
    const before = new Map(this.cache);
    for (const filePath of before.keys()) if (!existsSync(filePath)) this.cache.delete(filePath);
    this.loadAll();
    for (const filePath of new Set([...before.keys(), ...this.cache.keys()])) {
      const [known, now] = [before.get(filePath), this.cache.get(filePath)];
      const roleId = (now ?? known)?.role.id;
      if (known !== now && roleId) this.emit(now ? 'role:updated' : 'role:removed', { roleId, filePath });
    }
  }
}

/** Nothing for a community file that is no employee. */
function readRole(filePath: string, source: RoleSource, root: string): LoadedRole | undefined {
  const { frontmatter, body } = parseMdFile(decodeTextBytes(readFileSync(filePath)).text);
  const header = (key: string) => headerText(frontmatter.get(key));
  const fileName = basename(filePath, '.md');
  if (source === 'community' && header('name').trim() === '') return undefined;

  const folders = relative(root, filePath).split(/[/\\]/).slice(0, -1);
  const pathDepartment = header('department') || (folders[0] ?? 'general');
  const isNamedAlone = pathDepartment === 'general' || fileName.startsWith(pathDepartment);
  const id = isNamedAlone ? fileName : `${pathDepartment}-${fileName}`;
  const icon = header('icon') || header('color');
  const engine = header('engine');
  const tags = headerList(frontmatter.get('tags')) ?? [];
  const now = Date.now();
  return {
    id,
    name: header('name') || fileName,
    description: header('description'),
    systemPrompt: source === 'community' ? applyCommunityRoleOverrides(fileName, body) : body,
    defaultBrainId: 'default',
    skillWhitelist: headerList(frontmatter.get('skills')) ?? ['*'],
    clusterTags: tags,
    ...(icon && { icon }),
    builtin: source !== 'custom',
    createdAt: now,
    updatedAt: now,
    source,
    filePath,
    ...(engine && { engine }),
    tier: header('tier') || 'free',
    department: (source !== 'custom' && DEPARTMENTS[id]) || pathDepartment,
    tags,
  };
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return []; // the account may have no employees of its own
  }
}

function modifiedAt(path: string): number | undefined {
  try {
    return statSync(path).mtimeMs;
  } catch {
    return undefined;
  }
}
