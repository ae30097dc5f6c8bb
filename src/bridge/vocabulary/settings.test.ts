/*
 * Registers one test per row, so a row added to the settings must name a findable section and a
 * choosable usual value.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { placeAt } from './places.ts';
import { SETTINGS, valuesOf } from './settings.ts';

for (const [name, row] of Object.entries(SETTINGS)) {
  test(`people find the setting ${name}, and its usual value is one that can be chosen`, () => {
    assert.ok(placeAt(`/settings?section=${row.section}`));
    assert.ok(valuesOf(row).some((value) => value === row.usual));
  });
}
