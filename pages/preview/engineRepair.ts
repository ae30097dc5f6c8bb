// An engine whose files are missing: the repair downloads them. With ?repair=fails it can't. Who says "no engine" in a chat
// meets it there.

import type { EngineRepairState, RepairFailureReason } from '../../src/bridge/requests/engineRepair.ts';
import type { VendorHealthReport } from '../../src/bridge/requests/runtimeBoot.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * Plays the repair of an engine as a row of states, each merged into one shared object and pushed
 * on the 'engine-repair' channel. A run goes from probing through a download to its outcome, with
 * a pause before each step. Cancel works by setting the shared phase to 'idle', which the run
 * checks between steps. The health report is fixed and separate from the repair.
 */
const STEP_MS = 300;
const wait = () => new Promise((resolve) => setTimeout(resolve, STEP_MS));

export function scriptedRepair({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  // Read once when the factory is called, so a later change of the address needs a new call to
  // take effect.
  const fails = new URLSearchParams(location.search).get('repair') === 'fails';
  let state: EngineRepairState = { episode: 0, phase: 'idle', diagnostics: '', downloadUrl: 'https://a.example' };
  const show = (changes: Partial<EngineRepairState>) => {
    state = { ...state, ...changes };
    push('engine-repair', state);
  };
  // The outcome's kind serves as the phase too, so the page ends in 'failed' or 'repaired'. The
  // stage is set to undefined because a merge would otherwise keep 'download'.
  const finish = (outcome: NonNullable<EngineRepairState['outcome']>) => {
    const note = `[2026-07-01T08:00:00.000Z] outcome: ${JSON.stringify(outcome)}`;
    const diagnostics = `app 1.4.0 · linux-x64 · packaged\nsource: ui:chat\ncause: missing_files (ENOENT)\n${note}`;
    show({ phase: outcome.kind, outcome, stage: undefined, finishedAt: Date.now(), diagnostics });
  };
  const run = async () => {
    // Clears the outcome of an earlier run, which the merge would carry into this one.
    show({ phase: 'repairing', step: 'probe', outcome: undefined });
    await wait();
    show({ step: 'files' });
    // Shows 0, 20, 40, 60 and 80 percent, 300 ms apart; the outcome takes the place of 100. The
    // phase is tested before each step, so a cancelled run leaves the loop.
    for (let percent = 0; percent < 100 && state.phase === 'repairing'; percent += 20) {
      await wait();
      show({ stage: 'download', percent });
    }
    const reason: RepairFailureReason = 'disk';
    // After a cancel the phase is 'idle' and no outcome is written, so the cancelled state isn't
    // overwritten.
    if (state.phase === 'repairing') finish(fails ? { kind: 'failed', reason } : { kind: 'repaired' });
    return { handled: true, state };
  };
  const health: VendorHealthReport = {
    hostPlatform: 'linux-x64',
    packaged: true,
    allOk: false,
    components: [
      { id: 'quorvane_agent_cli', label: 'Quorvane Agent CLI', status: 'ok' },
      {
        id: 'runtime-ocr',
        label: 'Text in pictures',
        status: 'mismatch',
        detail: 'The program doesn’t read what it should.',
        impacts: ['Scanned papers'],
      },
    ],
  };
  return {
    getVendorHealth: async () => health,
    engineRepair: {
      run,
      state: async () => state,
      cancel: async () => show({ phase: 'idle', step: undefined, stage: undefined }),
      restart: async () => true,
      openDownload: async () => true,
      onStatus: hear('engine-repair'),
    },
  };
}
