// The account's code projects, each with its folder and the employees who work on it. Which one is in use is known only until
// the application ends.

import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { isRecord, list, number, record, text } from '../../base/loose.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { detectTechStack } from './techStack.ts';

export interface CodeWorkspace {
  readonly id: string;
  readonly name: string;
  /** The project's folder. */
  readonly path: string;
  readonly roleIds: readonly string[];
  readonly defaultBrainId: string;
  readonly techStack: readonly string[];
  /** Milliseconds since 1970, as `lastOpenedAt`. */
  readonly createdAt: number;
  /**
   * Set at creation as well, so a project that was never opened still has its place in the list.
   */
  readonly lastOpenedAt: number;
  /**
   * Starts at 0; no method of the manager counts it up.
   */
  readonly sessionCount: number;
  readonly contextSummary?: string;
  readonly codingGuidelines?: string;
}

type Changeable = 'name' | 'roleIds' | 'defaultBrainId' | 'contextSummary' | 'codingGuidelines';
/**
 * The type is gone at run time, so this list is what really holds back other fields. A field added
 * only to `Changeable` would compile, and `update` would drop it silently.
 */
const CHANGEABLE = ['name', 'roleIds', 'defaultBrainId', 'contextSummary', 'codingGuidelines'] as const;

interface WorkspaceEvents {
  'workspace:created': [workspace: CodeWorkspace];
  'workspace:opened': [workspace: CodeWorkspace];
  'workspace:updated': [workspace: CodeWorkspace];
  'workspace:deleted': [gone: { readonly id: string }];
}

/**
 * Each method reads the list from the account's file, and each change writes a whole new list
 * before its event goes out, so listeners find the new state. Only the id of the project in use
 * lives in memory.
 */
export class WorkspaceManager extends EventEmitter<WorkspaceEvents> {
  readonly #file: AccountFile<readonly CodeWorkspace[]>;
  readonly #now: () => number;
  #activeId: string | undefined;

  constructor(scope: Pick<AccountScope, 'accountPath'>, now: () => number = Date.now) {
    super();
    this.#file = new AccountFile(scope, 'workspaces/workspaces.json', parseWorkspaces);
    this.#now = now;
  }

  create(wanted: Pick<CodeWorkspace, 'name' | 'path'> & Partial<Pick<CodeWorkspace, 'roleIds' | 'defaultBrainId'>>) {
    // Read once, so that both times of a new project are equal.
    const now = this.#now();
    const { name, path, roleIds = ['general_assistant'], defaultBrainId = 'default' } = wanted;
    const workspace: CodeWorkspace = {
      id: `ws_${randomUUID().slice(0, 12)}`,
      name,
      path,
      roleIds,
      defaultBrainId,
      techStack: detectTechStack(path),
      createdAt: now,
      lastOpenedAt: now,
      sessionCount: 0,
    };
    this.#file.write([...this.#file.read(), workspace]);
    this.emit('workspace:created', workspace);
    return workspace;
  }

  /** Makes it the one in use. */
  open(id: string): CodeWorkspace | undefined {
    // Opening is a change as well: the new time is written, and that moves the project to the
    // front of `list`.
    const workspace = this.#replace(id, { lastOpenedAt: this.#now() });
    // An unknown id leaves the project in use as it was, and no event goes out.
    if (!workspace) return undefined;
    this.#activeId = id;
    this.emit('workspace:opened', workspace);
    return workspace;
  }

  getActive(): CodeWorkspace | undefined {
    // Looked up by id each time, so later updates show. While none is in use, the id is undefined
    // and matches no project.
    return this.#file.read().find(({ id }) => id === this.#activeId);
  }

  /** The one that was opened last stands first. */
  list(): readonly CodeWorkspace[] {
    // `toSorted` makes a copy; the order in the file stays that of creation.
    return this.#file.read().toSorted((one, other) => other.lastOpenedAt - one.lastOpenedAt);
  }

  /** Where it lies never changes. */
  update(id: string, updates: Partial<Pick<CodeWorkspace, Changeable>>): CodeWorkspace | undefined {
    // Copies only fields that may change and were given. Undefined means "leave it", so `{ name:
    // undefined }` keeps the name, while an empty string replaces it.
    const changes = Object.fromEntries(
      CHANGEABLE.flatMap((field) => (updates[field] === undefined ? [] : [[field, updates[field]]])),
    );
    const workspace = this.#replace(id, changes);
    if (workspace) this.emit('workspace:updated', workspace);
    return workspace;
  }

  delete(id: string): void {
    // An unknown id isn't an error: the list is written without a change and the event still goes
    // out.
    this.#file.write(this.#file.read().filter((workspace) => workspace.id !== id));
    // Otherwise the id of a project that is gone would stay behind as the one in use.
    if (this.#activeId === id) this.#activeId = undefined;
    this.emit('workspace:deleted', { id });
  }

  /**
   * The shared step of `open` and `update`: swaps one record, keeps its place in the file, and
   * returns the new one. It tells no event, as each caller has its own.
   */
  #replace(id: string, changes: Partial<CodeWorkspace>): CodeWorkspace | undefined {
    const all = this.#file.read();
    const known = all.find((workspace) => workspace.id === id);
    if (!known) return undefined;
    const changed = { ...known, ...changes };
    this.#file.write(all.map((workspace) => (workspace === known ? changed : workspace)));
    return changed;
  }
}

/** A file that holds no list is damaged. */
function parseWorkspaces(stored: unknown): readonly CodeWorkspace[] {
  // Undefined passes and leads to an empty list; anything else that is no list fails. Within a
  // list the rule is milder: an entry without an id or a path is left out, and the others get
  // defaults for what they lack.
  if (stored !== undefined && !Array.isArray(stored)) throw new Error('not a list');
  return list(stored)
    .filter(isRecord)
    .filter(({ id, path }) => text(id) !== '' && text(path) !== '')
    .map((one) => ({
      ...record(one),
      id: text(one.id),
      name: text(one.name),
      path: text(one.path),
      roleIds: list(one.roleIds).map(String),
      defaultBrainId: text(one.defaultBrainId, 'default'),
      techStack: list(one.techStack).map(String),
      createdAt: number(one.createdAt),
      lastOpenedAt: number(one.lastOpenedAt),
      sessionCount: number(one.sessionCount),
    }));
}
