// The account's sessions of the prompt studio, a file each. What is saved can be read at once; it reaches the disk a moment
// later. What the system wrote into a session is read in the language of the moment.

import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { discardPendingWrite, writeFileCoalesced } from '../../../base/files/coalescedWrite.ts';
import { parseJsonFile } from '../../../base/files/jsonFile.ts';
import { isRecord, record } from '../../../base/loose.ts';
import { type TextValues, t, tIn } from '../../../base/texts/translate.ts';
import { SUPPORTED_LOCALES } from '../../../base/texts/uiLocale.ts';
import type {
  DraftVersion,
  PromptStudioSession,
  PromptStudioSummary,
  StudioRole,
} from '../../../bridge/requests/promptStudio.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { NOTE_MANUAL, NOTE_REVERT, NOTE_ROUND_MERGE, NOTE_SEED } from './draft.ts';
import { fixedRole } from './panel.ts';

/**
 * Matches the ids createSession makes. It is anchored at both ends and allows no separators or
 * dots, so an id can't lead to a path outside the folder.
 */
const SESSION_ID = /^ps-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;
/**
 * The fields isSession demands as arrays of records; get refuses a file that lacks one.
 */
const lists = ['roles', 'versions', 'rounds', 'questions'] as const;

export class PromptStudioStore {
  readonly #scope: Pick<AccountScope, 'accountPath'>;
  /** What isn't on disk yet, by path. */
  readonly #waiting = new Map<string, string>();

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#scope = scope;
  }

  /**
   * Asked of the scope each time and not kept, so the path follows whatever the scope answers at
   * that moment.
   */
  dir(): string {
    return this.#scope.accountPath('prompt-studio');
  }

  /**
   * Throws on a bad id, which would be a mistake when saving. `get` and `delete` test the id first
   * and answer as for a missing session.
   */
  file(id: string): string {
    if (!SESSION_ID.test(id)) throw new Error(`prompt-studio: bad id ${id}`);
    return join(this.dir(), `${id}.json`);
  }

  get(id: string): PromptStudioSession | undefined {
    if (!SESSION_ID.test(id)) return undefined;
    const path = this.file(id);
    // Localizing happens inside the try as well, so a round without its list of opinions also
    // counts as damaged.
    try {
      // The waiting text goes first: the file may not exist yet or may hold an older state.
      const session = parseJsonFile(this.#waiting.get(path) ?? readFileSync(path, 'utf8'));
      // The id inside must match the one asked for, so a file copied under another name isn't
      // taken for a second session.
      return isSession(session) && session.id === id ? localizeSession(session) : undefined;
    } catch {
      return undefined; // gone, or damaged: there is no such session
    }
  }

  save(session: PromptStudioSession): void {
    const path = this.file(session.id);
    const content = JSON.stringify(session, null, 2);
    this.#waiting.set(path, content);
    const onWritten = () => {
      // A newer save may have replaced the text while this one was being written. Removing it then
      // would let get read the older file.
      if (this.#waiting.get(path) === content) this.#waiting.delete(path);
    };
    void writeFileCoalesced(path, () => content, { onWritten });
  }

  /** Whether there was one. */
  delete(id: string): boolean {
    if (!SESSION_ID.test(id)) return false;
    const path = this.file(id);
    // Comes before the removal, as a write still pending could otherwise bring the file back.
    discardPendingWrite(path);
    const wasWaiting = this.#waiting.delete(path);
    try {
      rmSync(path);
      return true;
    } catch (error) {
      // A session deleted before its first write has no file, yet it did exist. Any other error,
      // or a missing file with nothing waiting, gives false.
      return record(error).code === 'ENOENT' && wasWaiting;
    }
  }

  /** The newest first. */
  list(): readonly PromptStudioSummary[] {
    // Covers sessions saved a moment ago that have no file yet. The prefix keeps out paths waiting
    // under a different folder.
    const waiting = [...this.#waiting.keys()].filter((path) => path.startsWith(this.dir()));
    // A session that is both on disk and waiting appears in both lists; the set leaves it in once.
    const paths = new Set([...this.#stored(), ...waiting]);
    // Cutting off the folder, the separator and the ending leaves the id. What get can't read is
    // skipped, so one damaged file doesn't spoil the list.
    return [...paths]
      .flatMap((path) => this.get(path.slice(this.dir().length + 1, -'.json'.length)) ?? [])
      .map(({ id, title, status, rounds, versions, updatedAt }) => ({
        id,
        title,
        status,
        rounds: rounds.length,
        versions: versions.length,
        updatedAt,
      }))
      .sort((one, other) => other.updatedAt - one.updatedAt);
  }

  #stored(): readonly string[] {
    try {
      const names = readdirSync(this.dir()).filter((name) => name.endsWith('.json'));
      return names.map((name) => join(this.dir(), name));
    } catch {
      return []; // nobody has polished anything yet
    }
  }
}

const isSession = (stored: unknown): stored is PromptStudioSession =>
  isRecord(stored) && lists.every((name) => Array.isArray(stored[name]) && stored[name].every(isRecord));

/**
 * Works on a copy for the reader; the file keeps its words until the session is saved again.
 */
export function localizeSession(session: PromptStudioSession): PromptStudioSession {
  const { roles, rounds, versions } = session;
  return {
    ...session,
    roles: roles.map(localizeRole),
    rounds: rounds.map((round) => ({
      ...round,
      opinions: round.opinions.map((opinion) => ({ ...opinion, role: localizeRole(opinion.role) })),
    })),
    versions: versions.map((version) => ({ ...version, note: localizeNote(version, versions) })),
  };
}

/**
 * Experts keep their names because these come from the catalogue and not from the dictionaries.
 */
const localizeRole = (role: StudioRole): StudioRole =>
  role.kind === 'expert' ? role : { ...role, name: fixedRole(role.kind).name };

export function localizeNote(version: DraftVersion, versions: readonly DraftVersion[]): string {
  const { by, note, round, basedOn } = version;
  if (by === 'seed') return t(NOTE_SEED);
  if (by === 'revert') {
    // The number of the source is looked up anew through its id. If that version is gone, the note
    // stays as stored.
    const source = versions.find(({ id }) => id === basedOn);
    return source ? t(NOTE_REVERT, { p0: source.index }) : note;
  }
  // Everything that is neither a seed, a revert nor the host's is measured against the note for
  // manual edits.
  const [system, values] = by === 'host' ? [NOTE_ROUND_MERGE, { p0: round ?? '' }] : [NOTE_MANUAL, {}];
  // Translated only if the note equals the system's wording in one of the supported languages. A
  // note in the user's own words, such as "Mine", matches none and is left alone.
  return isSystemNote(note, system, values) ? t(system, values) : note;
}

/** Whoever wrote it, it was written in the language of that moment. */
const isSystemNote = (note: string, system: string, values: TextValues): boolean =>
  SUPPORTED_LOCALES.some((locale) => tIn(locale, system, values) === note);
