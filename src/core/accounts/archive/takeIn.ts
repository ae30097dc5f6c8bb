// Brings one entry of an import into an account's home. What the home lacks moves in whole. Where both have a file, the
// home's stays; only the application's own stores and chats gain what they lack.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { parseJsonFile } from '../../../base/files/jsonFile.ts';
import { isRecord, type Loose, record } from '../../../base/loose.ts';
import { entriesOf } from '../moving/databaseFiles.ts';
import { exists, isFile, isFolder, moveEntry } from '../moving/moveEntry.ts';
import { addEntries, addLaterLines, addReadPapers, joinedLists } from './laterWork.ts';

const AGENT_HOME = 'quorvane-agent';
/** The models and their keys. */
const MODEL_SETTINGS = 'app-config-overrides.json';
/** Besides the files that lie in the home itself. */
const STORES_IN_FOLDERS = [
  'connectors/connectors.json',
  'connectors/secrets.json',
  'hooks/hooks.json',
  'knowledge-base/.knowledge/library.json',
  'model-gateway-auth/api-keys.json',
  'plugin-bundles/installed.json',
  'quorvane-agent/cron/jobs.json',
  'quorvane-agent/databases.json',
  'quorvane-agent/mcp-parked.json',
  'token-usage/records.json',
  'workspaces/workspaces.json',
  'yelvo-api/platform-credentials.json',
];

const isStore = (way: string) => way.endsWith('.json') && (!way.includes('/') || STORES_IN_FOLDERS.includes(way));

type Join = (from: string, to: string) => void;

/** How a file here gains what the other one of its name holds beyond it. */
const JOINS: readonly (readonly [files: RegExp, join: Join])[] = [
  [/^shared-memory\.db$/, addRows],
  [/^(transcripts|quorvane-agent\/conversations)\/[^/]+\.jsonl$/, addLaterLines],
  [/^(audit|data-access-audit)\/[^/]+\.jsonl$/, addEntries],
  [/^knowledge-base\/\.knowledge\/[^/]+\/graph\.json$/, addReadPapers],
];

/** Brings what the first agent home knows beyond the second into that. */
export type JoinAgentHomes = (from: string, to: string) => void;

/** `way` leads to the entry from both, with slashes. Gives what failed; all else is there. */
export function takeIn(staging: string, home: string, way: string, joinAgentHomes: JoinAgentHomes): readonly unknown[] {
  const [from, to] = [join(staging, way), join(home, way)];
  try {
    if (!exists(to)) moveEntry(from, to, true);
    else if (isFolder(from) && isFolder(to)) {
      const failures = entriesOf(from).flatMap((name) => takeIn(staging, home, `${way}/${name}`, joinAgentHomes));
      return way === AGENT_HOME ? [...failures, ...failureOf(() => joinAgentHomes(from, to))] : failures;
    } else if (isFile(from) && isFile(to)) {
      const join = JOINS.find(([files]) => files.test(way))?.[1];
      if (join) join(from, to);
      else if (isStore(way)) addRecords(from, to, way === MODEL_SETTINGS);
    }
    return [];
  } catch (error) {
    return [error];
  }
}

function failureOf(work: () => void): readonly unknown[] {
  try {
    work();
    return [];
  } catch (error) {
    return [error];
  }
}

function addRecords(from: string, to: string, isModelSettings: boolean): void {
  const [incoming, present] = [storedIn(from), storedIn(to)];
  if (Array.isArray(incoming) && Array.isArray(present)) write(to, present, joinedLists(present, incoming));
  if (!isRecord(incoming) || !isRecord(present)) return;
  // With a version, the records lie one level deeper.
  const isWrapped = isModelSettings || 'version' in present;
  const own = isModelSettings ? withChosenModel(incoming, present) : present;
  const joined = Object.entries(own).map(([name, value]) => {
    const more = Object.hasOwn(incoming, name) ? incoming[name] : undefined;
    if (Array.isArray(value) && Array.isArray(more)) return [name, joinedLists(value, more)];
    return [name, isWrapped && isRecord(value) && isRecord(more) ? { ...more, ...value } : value];
  });
  write(to, present, { ...incoming, ...Object.fromEntries(joined) });
}

function write(path: string, before: unknown, after: unknown): void {
  const json = JSON.stringify(after);
  if (json !== JSON.stringify(before)) writeFileAtomicSync(path, json);
}

/** A model that the application picked at the sign-in gives way to the one that the user chose. */
function withChosenModel(incoming: Loose, present: Loose): Loose {
  const isChosen = ({ brain }: Loose) => record(record(record(brain).profiles).default).modelChosenByUser === true;
  if (!isChosen(incoming) || isChosen(present)) return present;
  const { brain, globalModel } = incoming;
  return { ...present, brain, globalModel };
}

function storedIn(path: string): unknown {
  try {
    return parseJsonFile(readFileSync(path, 'utf8'));
  } catch (error) {
    if (error instanceof SyntaxError) return undefined; // nothing that could be understood
    throw error;
  }
}

function addRows(from: string, to: string): void {
  using database = new DatabaseSync(to);
  database.prepare('ATTACH DATABASE ? AS incoming').run(from);
  const tables = database
    .prepare(`SELECT name FROM main.sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'
      AND name IN (SELECT name FROM incoming.sqlite_schema WHERE type = 'table')`)
    .all();
  const columnsInBoth = database.prepare(`SELECT name FROM pragma_table_info(?, 'main')
    WHERE name IN (SELECT name FROM pragma_table_info(?, 'incoming'))`);
  database.exec('BEGIN');
  for (const { name } of tables) {
    const columns = columnsInBoth.all(String(name), String(name)).map((column) => quoted(column.name));
    const table = quoted(name);
    database.exec(`INSERT OR IGNORE INTO main.${table} (${columns}) SELECT ${columns} FROM incoming.${table}`);
  }
  database.exec('COMMIT');
}

const quoted = (name: unknown) => `"${String(name).replaceAll('"', '""')}"`;
