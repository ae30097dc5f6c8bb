/*
 * Checks both halves of a chat's choice of connectors: which requests are refused and with what
 * code, and which toolsets a session ends up with. Each table row becomes a test of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FULL_DESKTOP_TOOLSETS } from '../desktopToolsets.ts';
import { connectorToolsets, validateConnectorIds } from './chosenConnectors.ts';

/**
 * One more than the limit of ten. All of them are well formed and usable, so only their number can
 * be the reason for the refusal.
 */
const eleven = Array.from({ length: 11 }, (_, index) => `c${index}`);

for (const [what, requested, code] of [
  ['too many', eleven, 'INVALID_CONNECTORS'],
  ['the same twice', ['crm', 'crm'], 'INVALID_CONNECTORS'],
  ['an id with a blank', ['c r m'], 'INVALID_CONNECTORS'],
  ['a text', 'crm', 'INVALID_CONNECTORS'],
  ['one that is off', ['crm', 'mail'], 'CONNECTOR_NOT_USABLE'],
] as const) {
  test(`a chat can't have ${what}`, () =>
    assert.throws(() => validateConnectorIds(requested, [...eleven, 'crm']), { code }));
}

const bridge = 'mcp-desktop-bridge';
for (const [what, args, toolsets] of [
  ['nobody chose', [undefined, ['file']], ['file']],
  ['none is chosen', [[]], [...FULL_DESKTOP_TOOLSETS, bridge]],
  ['a step has its own tools', [['y'], ['file', 'mcp-x']], ['file', bridge, 'mcp-y']],
  ['a step wants all', [['y'], ['all'], ['z']], [...FULL_DESKTOP_TOOLSETS, bridge, 'mcp-y', 'mcp-z']],
  ['a step uses only its connector', [['y'], ['mcp-x'], ['x']], ['mcp-x']],
  ['a step needs no tools', [['y'], []], []],
] as const) {
  test(`toolsets where ${what}`, () => {
    // A row gives its arguments in order and may stop early; `picked` is then undefined and takes
    // its default, an empty list.
    const [chosen, wanted, picked] = args as readonly (readonly string[] | undefined)[];
    assert.deepEqual(connectorToolsets(chosen, wanted, picked), toolsets);
  });
}
