/*
 * Plays a script of frames, signals and seconds to a TurnClock on mocked time and notes how and at
 * which second it gave up. Frames also go to a real NetworkWait, which the clock asks at each
 * tick, so both are tested together. A number in a script lets that many seconds pass one by one.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { NetworkWait } from './networkWait.ts';
import { TurnClock } from './turnClock.ts';

type Step = number | 'beat' | 'online' | 'answer' | { readonly type: string; readonly [field: string]: unknown };

const token = { type: 'token', text: 'Hello' };
const waits = { type: 'stateChange', state: 'thinking', detail: 'waiting_network' };
const tool = { type: 'toolUse', tool_use_id: 'c1' };
const asks = { type: 'permissionRequest', request_id: 'r1' };
/**
 * The pause of 600 seconds is credited in advance: 700 silent seconds count as 100, below the
 * limit of 180.
 */
const retries = { type: 'retryStatus', attempt: 1, max_attempts: 6, wait_seconds: 600 };

/** Plays frames and seconds; gives when and how the turn was given up. */
function play(steps: readonly Step[], isAttended = true, isOffline = false): string {
  // The clock starts its interval when it is created, so the mock has to be in place first.
  mock.timers.enable({ apis: ['setInterval'] });
  const network = new NetworkWait();
  let seconds = 0;
  let offline = isOffline;
  let ending = 'runs';
  const clock = new TurnClock({
    isAttended,
    isWaitingForNetwork: () => network.isUnderWay,
    isOffline: () => offline,
    onTimeout: ({ kind, message }) => {
      // The kind alone doesn't tell a network failure from other overruns; the start of the
      // message does.
      ending = `${kind}${message.startsWith('网络连接失败：') ? ' network' : ''} after ${seconds}`;
    },
    log: silentLog,
  });
  for (const step of steps) {
    if (step === 'beat') clock.beat('init');
    else if (step === 'online') offline = false;
    else if (step === 'answer') clock.answered('r1');
    else if (typeof step === 'object') {
      network.hear(step);
      clock.hear(step);
    } else
      for (let second = 0; second < step; second++) {
        // Counted before the tick, so a timeout within it reports the second just completed.
        seconds += 1;
        mock.timers.tick(1000);
      }
  }
  clock.stop();
  mock.timers.reset();
  return ending;
}

// Times add up from the last sign of progress: a token at 100 and 180 silent seconds end at 280.
// Seconds spent on an open question pass in the script but not for the turn, hence 600 + 180 =
// 780. Offline time is taken off the limit for the whole turn: 900 + 1800 = 2700.
for (const [what, steps, ending, isAttended, isOffline] of [
  ['never speaks', [400], 'turn_no_frames after 120'],
  ['only sets itself up', ['beat', 400], 'turn_hard_cap after 300'],
  ['falls silent before its first word', [waits, { type: 'stateChange' }, 400], 'turn_hard_cap network after 180'],
  ['falls silent', [100, token, 400], 'turn_hard_cap after 280'],
  ['runs a long tool', [token, tool, 1200], 'runs'],
  [
    'falls silent after its tool',
    [token, tool, 600, { type: 'toolResult', tool_use_id: 'c1' }, 400],
    'turn_hard_cap after 780',
  ],
  ['waits for a person', [token, asks, 1200], 'runs'],
  ['falls silent after the answer', [token, asks, 600, 'answer', 400], 'turn_hard_cap after 780'],
  ['gets its answer late and then works', [token, tool, asks, 1140, 'answer', 1700], 'runs'],
  ['announces a long pause', [token, retries, 700, token], 'runs'],
  ['waits for the network while somebody watches', [token, waits, 900], 'runs'],
  ['waits for the network unwatched', [token, waits, 900], 'turn_hard_cap network after 120', false],
  ['waits offline and unwatched', [token, waits, 900, 'online', 200], 'turn_hard_cap network after 1020', false, true],
  ['runs for too long', [token, tool, 2000], 'turn_hard_cap after 1800'],
  [
    'was offline for half of its time',
    [token, tool, waits, 900, 'online', token, 2000],
    'turn_hard_cap after 2700',
    true,
    true,
  ],
] as const) {
  // Short rows pass undefined here, which lets the defaults of play apply: watched and online.
  test(`an agent that ${what}: ${ending}`, () => assert.equal(play(steps, isAttended, isOffline), ending));
}
