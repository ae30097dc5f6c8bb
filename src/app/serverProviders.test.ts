/*
 * Runs takeServerProviders twice with the same configs against a taker that merely remembers them,
 * and gathers in one list what the log and the windows are told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onRendererEvent } from '../base/broadcast.ts';
import { parseProviderConfigs } from '../core/accounts/service/providerConfigs.ts';
import { type ServerProviderTaker, takeServerProviders } from './serverProviders.ts';

test('windows and the log hear of new providers only, and never of their keys', () => {
  let stored: unknown = [];
  const taker: ServerProviderTaker = {
    readFalServerEntries: () => stored,
    applyServerProviderConfigs: (configs) => {
      stored = configs;
      return configs.length;
    },
  };
  const told: unknown[] = [];
  // Log lines and window events both end up here, so one check covers both.
  const tell = (...what: unknown[]) => void told.push(what);
  const off = onRendererEvent(tell);
  const configs = parseProviderConfigs([{ provider: 'fal', keys: { primary: 'secret' } }]);
  for (let time = 1; time <= 2; time += 1) takeServerProviders(taker, configs, { info: tell, warn: tell });
  off();
  // The first round turns [] into the configs and gives one log line and one window event; the
  // second finds the same JSON and gives none.
  assert.equal(told.length, 2);
  assert.doesNotMatch(JSON.stringify(told), /secret/);
});
