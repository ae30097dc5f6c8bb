// What the application knows of each connector besides its entry in the agent's settings. When this is lost, nothing opens
// up: people are then asked before every call.

import { finiteNumber, isRecord, type Loose, list, present, record, text } from '../../base/loose.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { StoredSettings } from './definition/agentEntry.ts';
import { storedAuth } from './definition/connectorDef.ts';
import { isConnectorApproval, sanitizeToolAccess, sanitizeToolApprovals } from './definition/toolAccess.ts';

export interface TestedTool {
  readonly name: string;
  readonly description: string;
  readonly poisoned?: true;
}

export interface LastTest {
  readonly status: 'ready' | 'error';
  readonly tools: readonly TestedTool[];
  readonly lastError?: string;
  /** Milliseconds since 1970. */
  readonly at: number;
  /** Of the transport that was tested. */
  readonly fingerprint: string;
}

export interface ConnectorRecord extends StoredSettings {
  readonly source?: 'desktop' | 'bundle';
  /** The plugin bundle that brought it. */
  readonly bundleId?: string;
  /**
   * The fingerprint inside ties the result to one transport, so that a result for an earlier
   * transport can be told from a current one.
   */
  readonly lastTest?: LastTest;
  /** Tools that the application keeps from the agent. */
  readonly managedExcludes?: readonly string[];
  /** The company decides switch or level; `enabled` is the user's own. */
  readonly policyEnforced?: true;
}

export type Records = Readonly<Record<string, ConnectorRecord>>;

const FILE = 'connectors/connectors.json';

interface Stored {
  readonly version: 1;
  readonly connectors: Records;
}

/**
 * Holds no records itself: reading and writing go through the account's file, with `parse`
 * checking what comes out of it.
 */
export class ConnectorRecords {
  readonly #file: AccountFile<Stored>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, FILE, parse);
  }

  /** For the connectors with these ids. */
  read(ids: readonly string[]): Records {
    const { connectors } = this.#file.read();
    const isReadable = this.#file.isReadable();
    // From a sound file everything is returned and `ids` plays no part. A connector without a
    // record is then simply one about which nothing was stored.
    if (isReadable && !this.#file.wasDamaged()) return connectors;
    const lost = ids.filter((id) => !Object.hasOwn(connectors, id));
    if (lost.length === 0) return connectors;
    // Only ids that the file no longer holds get "ask". If `ids` is crm and wiki and just wiki
    // survived, wiki keeps its record and crm becomes `{ approval: 'ask' }`.
    const careful = { ...connectors, ...Object.fromEntries(lost.map((id) => [id, { approval: 'ask' } as const])) };
    // After the next start nobody would know that something was lost.
    if (isReadable) this.write(careful);
    // A file that can't be read is not written over. The careful records then hold for this call
    // only, and the next call works them out again.
    return careful;
  }

  /**
   * Replaces the whole set. A connector missing from the argument loses its record, so callers
   * pass all of them, not just the changed ones.
   */
  write(connectors: Records): void {
    this.#file.write({ version: 1, connectors });
  }
}

function parse(stored: unknown): Stored {
  // Nothing stored yet is fine and gives an empty set. Any other value that is no record throws,
  // so that broken content isn't mistaken for an empty file.
  if (stored !== undefined && !isRecord(stored)) throw new Error('not a record');
  // One broken entry is dropped without failing the others. The stored version isn't looked at;
  // the result says 1 in any case.
  const connectors = Object.entries(record(record(stored).connectors)).filter(([, one]) => isRecord(one));
  return { version: 1, connectors: Object.fromEntries(connectors.map(([id, one]) => [id, parseRecord(record(one))])) };
}

function parseRecord(stored: Loose): ConnectorRecord {
  const { approval, enabled, source } = stored;
  // Each field is checked by itself, so an unknown approval is lost while name and timeouts stay.
  // A new field of ConnectorRecord must be added here too, or it is gone after the next read;
  // because of the cast, the compiler won't point that out.
  return present({
    name: text(stored.name) || undefined,
    approval: isConnectorApproval(approval) ? approval : undefined,
    auth: storedAuth(stored.auth),
    enabled: typeof enabled === 'boolean' ? enabled : undefined,
    startupTimeoutMs: finiteNumber(stored.startupTimeoutMs),
    toolTimeoutMs: finiteNumber(stored.toolTimeoutMs),
    toolApprovals: sanitizeToolApprovals(stored.toolApprovals),
    toolAccess: sanitizeToolAccess(stored.toolAccess),
    source: source === 'desktop' || source === 'bundle' ? source : undefined,
    bundleId: text(stored.bundleId) || undefined,
    lastTest: parseTest(stored.lastTest),
    managedExcludes: Array.isArray(stored.managedExcludes) ? texts(stored.managedExcludes) : undefined,
    policyEnforced: stored.policyEnforced === true ? true : undefined,
  }) as ConnectorRecord;
}

/**
 * Drops what isn't a string instead of converting it, so a stray number doesn't become the name of
 * a tool.
 */
const texts = (values: unknown): readonly string[] => list(values).filter((value) => typeof value === 'string');

function parseTest(stored: unknown): LastTest | undefined {
  const { status, tools, lastError, at, fingerprint } = record(stored);
  // Without one of the two known statuses there is no result at all. Other gaps are filled: a
  // missing time becomes 0, and an empty error text is left out.
  if (status !== 'ready' && status !== 'error') return undefined;
  return {
    status,
    tools: list(tools)
      .map(record)
      .map(({ name, description, poisoned }) => ({
        name: text(name),
        description: text(description),
        ...(poisoned === true && { poisoned }),
      })),
    ...(text(lastError) && { lastError: text(lastError) }),
    at: finiteNumber(at) ?? 0,
    fingerprint: text(fingerprint),
  };
}
