// The list of the active account's work folders. Chats are bound to its ids, so a damaged list is never replaced by an empty
// one: everything fails until the file can be read.

import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { basename, isAbsolute, resolve } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { parseJsonFile } from '../../base/files/jsonFile.ts';
import type { Log } from '../../base/log/log.ts';
import { list, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { WorkFolder } from '../../bridge/requests/workFolders.ts';
import { SUPER_TASK_FOLDER_ID } from '../../bridge/vocabulary/workFolders.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';

/**
 * What the account's work-folders.json holds. A registry is replaced as a whole and never changed
 * in place, so one that was read stays as it was while the next is put together from it.
 */
interface Registry {
  readonly version: 1;
  /** In order of registration. */
  readonly folders: readonly WorkFolder[];
  /**
   * Left out when new chats begin in no folder, rather than kept as an empty text.
   */
  readonly activeId?: string;
  /** Directories that left the list: chats may have left copies of long messages there. */
  readonly formerPaths?: readonly string[];
}

export interface WorkFolderStoreNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly log: Log;
  /**
   * Replaces the system clock for createdAt and lastUsedAt; Date.now when left out.
   */
  readonly now?: () => number;
}

/** Each operation reads, checks and writes in one step, so neither another one nor an account switch comes between. */
export class WorkFolderStore {
  readonly #needs: WorkFolderStoreNeeds;
  readonly #listeners = new Set<() => void>();
  /**
   * The path is kept beside the registry because accountPath may give another one after an account
   * switch. #read compares the two and loads anew when they differ, so one account's list is never
   * served to another.
   */
  #loaded: { readonly path: string; readonly registry: Registry } | undefined;

  constructor(needs: WorkFolderStoreNeeds) {
    this.#needs = needs;
  }

  /** Called after each change. Gives the function that ends it. */
  onChanged(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Created when missing. */
  async superTaskDirectory(): Promise<string> {
    const path = this.#superTaskPath();
    mkdirSync(path, { recursive: true });
    return path;
  }

  /** Last used first. */
  async list(): Promise<readonly WorkFolder[]> {
    // Both times come from toISOString, whose texts sort in the order of time, so they can be
    // compared without parsing. A folder with an empty lastUsedAt counts by its creation.
    const usedAt = ({ lastUsedAt, createdAt }: WorkFolder) => lastUsedAt || createdAt;
    // The filter makes a new array, so the sort leaves the order of registration in the cached
    // registry alone. An older folder gets 1 - 0 = 1 and moves back; equal times give 0 and keep
    // their order.
    return this.#read()
      .folders.filter(({ id }) => id !== SUPER_TASK_FOLDER_ID)
      .sort((one, other) => Number(usedAt(one) < usedAt(other)) - Number(usedAt(one) > usedAt(other)));
  }

  async get(id: string | undefined): Promise<WorkFolder | undefined> {
    return this.#find(id);
  }

  /** Where new chats begin. */
  async getActive(): Promise<WorkFolder | undefined> {
    const { activeId } = this.#read();
    // The super task folder never counts as active here, even if the file names it. An active id
    // that is no longer in the list gives undefined too.
    return activeId === SUPER_TASK_FOLDER_ID ? undefined : this.#find(activeId);
  }

  /** The same path again is the same folder. */
  async add({ name, path }: { readonly name?: string; readonly path: string }): Promise<WorkFolder> {
    const wanted = path.trim();
    if (wanted === '') throw new CodedError('INVALID_PATH', t('工作空间路径不能为空'));
    // A blank name falls back to the last part of the path: "/data/reports" becomes "reports". The
    // root "/" has no such part, so the path itself is shown.
    const shownName = name?.trim() || basename(wanted) || wanted;
    const known = this.#read().folders.find((folder) => folder.path === wanted);
    if (known?.id === SUPER_TASK_FOLDER_ID) {
      throw new CodedError('SUPER_TASK_FOLDER', t('超级任务空间不能绑定为普通工作空间'));
    }
    const time = this.#time();
    // A known folder keeps its id and createdAt, so the chats bound to it stay bound; only the
    // name and the time of use are new.
    if (known) return this.#change(known, { name: shownName, lastUsedAt: time });
    const folder = { id: randomUUID(), name: shownName, path: wanted, createdAt: time, lastUsedAt: time };
    const registry = this.#read();
    // Appended at the end, since the list is stored in order of registration. The spread carries
    // activeId and formerPaths over; adding a folder doesn't make it the active one.
    this.#write({ ...registry, folders: [...registry.folders, folder] });
    return folder;
  }

  async rename(id: string, name: string): Promise<WorkFolder | undefined> {
    refuseSuperTasks(id, t('不能修改预置的超级任务空间'));
    const folder = this.#find(id);
    // A blank name keeps the old one, yet is still written and told to the listeners. An unknown
    // id gives undefined and writes nothing.
    return folder && this.#change(folder, { name: name.trim() || folder.name });
  }

  /** Chats that are bound to it go along, files don't. */
  async rebind(id: string, path: string): Promise<WorkFolder> {
    refuseSuperTasks(id, t('不能修改预置的超级任务空间'));
    const folder = this.#find(id);
    if (!folder) throw new CodedError('WORK_FOLDER_NOT_FOUND', t('找不到该工作空间'));
    if (!isLocalDirectory(path)) {
      throw new CodedError('INVALID_PATH', t('请选择有效的本地目录'));
    }
    // The folder itself is left out of the comparison, so choosing its present directory again is
    // allowed. Both sides go through comparable, so "/a/b/../c" is taken when another folder has
    // "/a/c".
    if (this.#read().folders.some((other) => other.id !== id && comparable(other.path) === comparable(path))) {
      throw new CodedError('WORK_FOLDER_TAKEN', t('该目录已绑定其它工作空间，请选择其它目录'));
    }
    // Only the path changes. #write then finds the old directory gone from the list and adds it to
    // formerPaths.
    return this.#change(folder, { path });
  }

  /** Every directory in which chats work, or did before it left the list. */
  async everyPath(): Promise<readonly string[]> {
    const { folders, formerPaths = [] } = this.#read();
    // The set drops directories that occur twice, such as the super task directory when it is in
    // the list as well. It is added by itself because it may not be registered yet.
    return [...new Set([...folders.map(({ path }) => path), ...formerPaths, this.#superTaskPath()])];
  }

  /** The directory stays on disk. False for an unknown id. */
  async remove(id: string): Promise<boolean> {
    refuseSuperTasks(id, t('不能删除预置的超级任务空间'));
    if (!this.#find(id)) return false;
    // activeId is split off so that spreading the rest below can't bring it back when it belongs
    // to the removed folder.
    const { activeId, ...registry } = this.#read();
    const folders = registry.folders.filter((folder) => folder.id !== id);
    // Spreading an undefined or false value adds no field, so activeId stays only if it is set and
    // names another folder. The removed directory reaches formerPaths through #write.
    this.#write({ ...registry, folders, ...(activeId && activeId !== id && { activeId }) });
    return true;
  }

  /** An empty id: new chats begin in none. An unknown one changes nothing. */
  async setActive(id: string): Promise<WorkFolder | undefined> {
    refuseSuperTasks(id, t('超级任务空间只能由超级任务使用，不能设为普通任务默认空间'));
    const folder = this.#find(id);
    // Time of use and active id go into one write, so listeners are called once and never see one
    // without the other.
    if (folder) return this.#change(folder, { lastUsedAt: this.#time() }, id);
    if (id === '') {
      // #change can set an active id but not clear it, hence the registry is written here without
      // the field.
      const { activeId: _, ...registry } = this.#read();
      this.#write(registry);
    }
    return undefined;
  }

  /** The directory of this folder, else of the active one; created when missing. Nothing when it can't be. */
  async resolvePath(id: string | undefined): Promise<string | undefined> {
    // An id that isn't in the list falls back to the active folder just as a missing id does.
    const path = (this.#find(id) ?? (await this.getActive()))?.path;
    if (!path) return undefined;
    try {
      // With recursive, a directory that exists is no error. A file in its place or a lack of
      // rights is one, and then it is logged and answered with undefined instead of thrown.
      mkdirSync(path, { recursive: true });
      return path;
    } catch (error) {
      this.#needs.log.warn('work-folder', '工作空间目录不可用', { path, error: messageOf(error) });
      return undefined;
    }
  }

  /** It was used just now. */
  async touch(id: string | undefined): Promise<WorkFolder | undefined> {
    const folder = this.#find(id);
    return folder && this.#change(folder, { lastUsedAt: this.#time() });
  }

  #find(id: string | undefined): WorkFolder | undefined {
    // An empty or missing id is answered without reading the list.
    return id ? this.#read().folders.find((folder) => folder.id === id) : undefined;
  }

  /**
   * Every change to a listed folder comes through here. The active id stays as it is unless the
   * caller passes another.
   */
  #change(folder: WorkFolder, fields: Partial<WorkFolder>, activeId = this.#read().activeId): WorkFolder {
    const changed = { ...folder, ...fields };
    const registry = this.#read();
    // Replaced at its own position, so the order of registration survives.
    const folders = registry.folders.map((one) => (one.id === folder.id ? changed : one));
    this.#write({ ...registry, folders, ...(activeId && { activeId }) });
    return changed;
  }

  #read(): Registry {
    const path = this.#path();
    // When reading throws, nothing is assigned, so the next call tries the file again and works as
    // soon as it has been mended or moved away.
    if (this.#loaded?.path !== path) this.#loaded = { path, registry: readRegistry(path) };
    return this.#loaded.registry;
  }

  /** What can't be written isn't remembered either. */
  #write(wanted: Registry): void {
    const path = this.#path();
    // Former paths are worked out against the registry before this change, so this has to come
    // before #loaded is replaced.
    const registry = { ...wanted, ...withFormerPaths(this.#read(), wanted) };
    // Written before #loaded is set: if this throws, the cache still holds the old list and no
    // listener is called. Mode 0o600 lets only the file's owner read and write it.
    writeFileAtomicSync(path, JSON.stringify(registry, null, 2), 0o600);
    this.#loaded = { path, registry };
    for (const listener of this.#listeners) {
      // A listener that throws is logged and the others are still called. The change is already on
      // disk, so the operation doesn't fail because of it.
      try {
        listener();
      } catch (error) {
        this.#needs.log.warn('work-folder', '工作空间变更通知失败', { error: messageOf(error) });
      }
    }
  }

  #superTaskPath = () =>
    this.#find(SUPER_TASK_FOLDER_ID)?.path ?? this.#needs.scope.accountPath('workspaces', 'super-tasks');
  /**
   * Asked for each time rather than stored, since the scope decides which account's file is meant.
   */
  #path = () => this.#needs.scope.accountPath('work-folders.json');
  #time = () => new Date((this.#needs.now ?? Date.now)()).toISOString();
}

function withFormerPaths(before: Registry, { folders }: Registry): Pick<Registry, 'formerPaths'> {
  const listed = new Set(folders.map(({ path }) => path));
  const known = [...(before.formerPaths ?? []), ...before.folders.map(({ path }) => path)];
  // With a folder moved from "/a" to "/b", known holds "/a" and listed holds "/b", so "/a" is kept
  // as a former path. Paths still in the list are left out.
  const formerPaths = [...new Set(known)].filter((path) => !listed.has(path));
  return formerPaths.length > 0 ? { formerPaths } : {};
}

function readRegistry(path: string): Registry {
  try {
    const { folders, activeId, formerPaths } = record(parseJsonFile(readFileSync(path, 'utf8')));
    // One folder without id or path makes the whole list unreadable. Dropping just that entry
    // would lose it for good at the next write.
    const isWhole = list(folders).every((folder) => text(record(folder).id) && text(record(folder).path));
    if (!isWhole) throw new Error('a folder without id or path');
    return {
      version: 1,
      folders: list(folders) as readonly WorkFolder[],
      ...(text(activeId) && { activeId: text(activeId) }),
      formerPaths: list(formerPaths)
        .map((path) => text(path))
        .filter(Boolean),
    };
  } catch (error) {
    // Only a missing file means a new, empty list. Broken JSON or denied access goes on to the
    // error below, so no later write can overwrite a list that is merely unreadable.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { version: 1, folders: [] };
    const problem = t('工作空间列表读不出来，请修复或移走文件 {path} 后重试（{reason}）', {
      path,
      reason: messageOf(error),
    });
    throw new CodedError('WORK_FOLDERS_UNREADABLE', problem, { cause: error });
  }
}

/**
 * A relative path is refused because its meaning would depend on the directory the process runs
 * in. A path that doesn't exist gives false instead of an exception.
 */
export const isLocalDirectory = (path: string): boolean =>
  isAbsolute(path) && (statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false);

function refuseSuperTasks(id: string, sentence: string): void {
  if (id === SUPER_TASK_FOLDER_ID) throw new CodedError('SUPER_TASK_FOLDER', sentence);
}

/**
 * Windows paths are compared without regard to case, elsewhere case counts. Only for comparing:
 * the path is stored as it was given.
 */
const comparable = (path: string) => (process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path));
