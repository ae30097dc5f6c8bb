/*
 * Checks that a taken id gets the suffix 2, also when it falls back to connector.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newConnectorId } from './connectorId.ts';

test('an id is new, whatever the name', () => {
  assert.equal(newConnectorId('Our CRM!', ['our-crm']), 'our-crm-2');
  assert.equal(newConnectorId('客户管理', ['connector']), 'connector-2');
});
