// What the service answers about the company's data: databases, who shares them, the ERP, and masking of what models get.

import { join } from 'node:path';
import { StateFile } from '../../src/base/files/stateFile.ts';
import { type Loose, list, record, text } from '../../src/base/loose.ts';
import { ENVIRONMENT } from '../contract.ts';
import { knownDatabases, openGranted } from '../data/access.ts';
import { databasesOf, removeDatabase, saveDatabase } from '../data/databases.ts';
import { MaskedTexts } from '../data/maskedTexts.ts';
import { isMaskingOn, termsIn } from '../data/masking.ts';
import { queryDatabase } from '../data/query.ts';
import { changeShare, identityIn, shareStatus } from '../data/shares.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { Refusal } from './refusal.ts';

/** More would be too much to work with: whoever needs it lets the database sum up. */
const MOST_ROWS = 10_000;
/**
 * The stored value must be one of these; `residencyOf` reads anything else as `auto`.
 */
const RESIDENCIES = ['private', 'public', 'auto'];

/**
 * One object for the whole module: `restore` looks up a session in the same place where `mask`
 * worked.
 */
const maskedTexts = new MaskedTexts();
/**
 * A function, so that the environment is read anew with each request.
 */
const identity = () => identityIn(process.env);
const readerIn = (home: string) => ({ home, variables: process.env });

/** `sources` holds the names; `databases` says where the account's own are. */
export const listDatabases = (home: string): Loose => ({
  sources: [...knownDatabases(readerIn(home)).keys()],
  databases: databasesOf(home),
});

export const putDatabase = (home: string, name: string, body: Loose): Loose => ({
  ok: true,
  database: saveDatabase(home, name, body),
});

/**
 * Takes back the share before the database goes. Should that fail with an error, the database is
 * still there and the deletion can be tried again.
 */
export function deleteDatabase(home: string, name: string): Loose {
  const isOwner = identity().folder && !identity().master;
  // Asks the list of shares first, so that a database that was never shared is deleted without a
  // call to unshare it.
  if (isOwner && list(shareStatus(identity()).shares).some((share) => record(share).name === name)) {
    changeShare(home, identity(), { name, action: 'unshare' });
  }
  removeDatabase(home, name);
  return { ok: true };
}

export const shareDatabase = (home: string, body: Loose): Loose => changeShare(home, identity(), body);
export const databaseStatus = (): Loose => shareStatus(identity());

/**
 * Test and query both go through here, so the same grant, row limit and rule for local databases
 * hold for both. The grant comes first: without an opened database no query starts.
 */
const ask = (home: string, name: string, sql: string, signal: AbortSignal) =>
  queryDatabase(openGranted(readerIn(home), name), sql, {
    home,
    mostRows: MOST_ROWS,
    allowsLoopback: process.env[ENVIRONMENT.allowsLocalDatabases] === '1',
    signal,
  });

/** A connection that fails is an answer, too. */
export async function testDatabase(home: string, name: string, signal: AbortSignal): Promise<Loose> {
  try {
    await ask(home, name, 'SELECT 1', signal);
    return { ok: true };
  } catch (error) {
    // Only a `Refusal` becomes an answer with its message and code. Other errors go on to the
    // caller, so that a mistake in the program doesn't pass for a bad connection.
    if (!(error instanceof Refusal)) throw error;
    return { ok: false, error: error.message, code: error.code };
  }
}

export async function answerQuery(home: string, body: Loose, signal: AbortSignal): Promise<Loose> {
  const { rows, total } = await ask(home, text(body.name), text(body.sql), signal);
  // `total` counts beyond the rows handed over. With 12,000 found and 10,000 given, `row_count` is
  // 12,000 and `truncated` is true; a caller that asked for `error` gets a refusal instead of the
  // cut list.
  const truncated = total > rows.length;
  if (truncated && body.on_truncate === 'error') {
    // The desktop reads the number out of these words.
    throw new Refusal(422, 'db_query_truncated', `At most ${MOST_ROWS} rows at once, 实际 ${total}`);
  }
  return { ok: true, rows, row_count: total, masked: false, ...(truncated && { truncated }) };
}

const residencyFile = (home: string) => new StateFile(join(home, 'residency.json'), record);

/**
 * Whether masking is on comes from the agent's settings, not from the residency stored in this
 * file.
 */
export function residencyOf(home: string): Loose {
  const { residency, private_vision_endpoints } = residencyFile(home).read();
  return {
    residency: RESIDENCIES.find((known) => known === residency) ?? 'auto',
    private_vision_endpoints: list(private_vision_endpoints),
    effective_masking: isMaskingOn(readAgentHome(home).config) ? 'on' : 'off',
  };
}

export function changeResidency(home: string, { residency, private_vision_endpoints }: Loose): Loose {
  // A missing field means no change, so only a given value is checked. This happens before the
  // write, and a refused request changes nothing.
  if (residency !== undefined && !RESIDENCIES.includes(text(residency))) {
    throw new Refusal(400, 'unknown_residency', `Choose one of ${RESIDENCIES.join(', ')}`);
  }
  const file = residencyFile(home);
  // The stored fields come first and the given ones override them. Without the first spread,
  // changing one field would lose the other.
  file.write({
    ...file.read(),
    ...(residency !== undefined && { residency }),
    ...(private_vision_endpoints !== undefined && { private_vision_endpoints: list(private_vision_endpoints) }),
  });
  return residencyOf(home);
}

/**
 * The terms are read with each call, so a change in the settings counts from the next text on.
 */
export const mask = (home: string, body: Loose): Loose =>
  maskedTexts.mask(text(body.text), termsIn(readAgentHome(home).config));

export function restore({ session_id, text: masked }: Loose): Loose {
  const restored_text = maskedTexts.restore(text(session_id), text(masked));
  // Compares with undefined, because an empty text is a valid result and must not look like an
  // unknown session.
  if (restored_text === undefined) throw new Refusal(404, 'masking_session_unknown', 'Nobody knows this session');
  return { restored_text };
}
