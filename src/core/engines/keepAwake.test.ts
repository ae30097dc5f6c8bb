import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { PowerGuard } from './keepAwake.ts';

test('the computer stays awake from a while after the first hold to the end of the last', ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  let isKeptAwake = false;
  const guard = new PowerGuard(silentLog, () => {
    isKeptAwake = true;
    return () => {
      isKeptAwake = false;
    };
  });
  const endShort = guard.acquirePowerGuard('a short turn');
  endShort();
  mock.timers.tick(60_000);
  assert.equal(isKeptAwake, false);

  const [endFirst, endSecond] = [guard.acquirePowerGuard('one'), guard.acquirePowerGuard('two')];
  mock.timers.tick(60_000);
  endFirst();
  endFirst();
  assert.equal(isKeptAwake, true);
  endSecond();
  assert.equal(isKeptAwake, false);
});
