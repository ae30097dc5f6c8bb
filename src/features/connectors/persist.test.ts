/*
 * Checks that a failed `persist` leaves the stored records as they were, by giving it a home
 * folder that can't be created and then reading the records again.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { normalizeConnectorDef } from './definition/connectorDef.ts';
import { persist } from './persist.ts';
import { ConnectorRecords } from './records.ts';
import { openConnectors, transport } from './testing/openConnectors.ts';

test('levels stay as they were when the agent can’t be told of a change', () => {
  const { device, scope } = openConnectors();
  const records = new ConnectorRecords(scope);
  const before = { crm: { approval: 'ask' } } as const;
  records.write(before);
  // No folder can be made in a file.
  const file = join(device, 'file');
  writeFileSync(file, '');
  // With no servers stored, "crm" counts as added, so the settings would have to change. Its level
  // goes from "ask" to "auto", so the records differ as well.
  const stored = { home: join(file, 'home'), servers: {}, records: before };
  const def = normalizeConnectorDef({ id: 'crm', transport, approval: 'auto' }, { allowEnvRefs: true });
  const changes = { defs: new Map([['crm', def]]), records: { crm: { approval: 'auto' } } } as const;
  const neighbours = { records, effective: () => def, collisions: () => new Map() };
  assert.throws(() => persist(stored, changes, neighbours));
  // A second instance does the reading, so the check doesn't lean on what the first one may hold
  // in memory.
  assert.deepEqual(new ConnectorRecords(scope).read(['crm']), before);
});
