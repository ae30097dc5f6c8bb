import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import {
  type DevFaultMode,
  devFaultCleanup,
  devFaultFiles,
  devFaultRestore,
  devLaunchFault,
  setDevFault,
} from './faults.ts';

afterEach(() => setDevFault());

async function restore() {
  const shown: string[] = [];
  let waited = 0;
  const failure = await devFaultRestore(
    (stage, percent) => shown.push(`${stage} ${Math.round(percent)}`),
    async (milliseconds) => {
      waited += milliseconds;
    },
  );
  return { reason: failure?.reason, last: shown.at(-1), waited };
}

const code = () => (devLaunchFault() as NodeJS.ErrnoException | undefined)?.code;
const success = { reason: undefined, last: 'verify 90', waited: 4900 };

for (const [mode, restores, afterwards] of [
  ['engine-files-missing', [success], undefined],
  ['engine-files-missing:quarantine', [success], 'ENOENT'],
  ['engine-files-missing:network', [{ reason: 'network', last: 'download 50', waited: 2000 }, success], undefined],
  ['engine-files-missing:unrestorable', [{ reason: 'damaged', last: undefined, waited: 0 }], 'ENOENT'],
  ['engine-disk-full', [{ reason: 'disk', last: 'download 33', waited: 1500 }], 'ENOENT'],
] as const satisfies readonly (readonly [DevFaultMode, unknown, unknown])[]) {
  test(`${mode}: launches fail, and after ${restores.length} restores with ${afterwards}`, async () => {
    setDevFault(mode);
    assert.equal(code(), 'ENOENT');
    for (const expected of restores) assert.deepEqual(await restore(), expected);
    assert.equal(code(), afterwards);
    assert.equal(devFaultFiles(), afterwards ? 'damaged' : 'intact');
  });
}

test('cleaning up ends only a passing block', () => {
  setDevFault('engine-spawn-unknown');
  assert.deepEqual([devFaultCleanup(), code()], [0, 'UNKNOWN']);
  setDevFault('engine-spawn-unknown:transient');
  assert.deepEqual([code(), devFaultCleanup(), code()], ['UNKNOWN', 1, undefined]);
});
