// How soon people see their papers when there are very many, and what everything else notices of it.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { silentLog } from '../../base/log/log.ts';
import { KnowledgeService } from './service.ts';
import { PAPERS, writeLibrary } from './testing/thousandsOfPapers.ts';
import { graphDetail } from './views.ts';

const SHOWN = 200;
const OPENED_AT_MOST_MS = 200;
/**
 * The timer in `longestPause` asks for a tick each millisecond, so even an idle process gives a
 * small value here, not zero.
 */
const PAUSE_AT_MOST_MS = 20;

/** The longest time in which nothing else could happen. */
async function longestPause(work: () => Promise<unknown>): Promise<number> {
  // A timer can only fire while the thread is free, so the gap between two ticks shows how long
  // something held it. Work that runs 30 ms without yielding makes the next tick see a gap of
  // about 30.
  let [longest, last] = [0, performance.now()];
  const look = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  const timer = setInterval(look, 1);
  await work();
  // The last stretch of work may end just before `work` resolves. This wait lets the timer tick
  // once more, so that stretch is counted too.
  await wait(5);
  clearInterval(timer);
  return longest;
}

export async function benchKnowledge() {
  const home = mkdtempSync(join(tmpdir(), 'bench-'));
  writeLibrary(join(home, 'knowledge-base'));
  const nobody = () => Promise.reject(new Error('No service'));
  using service = new KnowledgeService({
    scope: {
      accountPath: (...parts) => join(home, ...parts),
      beforeAccountKeyChange: () => () => {},
      onAccountKeyChange: () => () => {},
    },
    log: silentLog,
    askModel: nobody,
    embedders: { embed: nobody, embedQuery: nobody },
    onEvent: () => {},
  });
  // That happens once, soon after the start.
  const start = await longestPause(() => service.open());
  // Set inside the measured callback, because `longestPause` gives back only the pause. The whole
  // page may take 150 ms though no single gap in it is longer than 20.
  let opened = 0;
  const pause = await longestPause(async () => {
    const began = performance.now();
    await service.overview({ most: SHOWN });
    // The page asks for it by itself.
    await wait(0);
    const folder = await service.open();
    graphDetail(folder, folder.graph(), 5);
    opened = performance.now() - began;
  });
  // Awaiting `saved()` keeps the timer going until it settles, so what the change sets off until
  // then is measured as well.
  const later = await longestPause(async () => {
    (await service.open()).changeGraph('g1', { name: '合同' });
    await (await service.open()).saved();
  });
  rmSync(home, { recursive: true });
  return [
    { name: `the knowledge page with ${PAPERS} papers`, value: opened, unit: 'ms', atMost: OPENED_AT_MOST_MS },
    { name: 'how long reading their index holds up others', value: start, unit: 'ms', atMost: PAUSE_AT_MOST_MS },
    { name: 'how long the page holds up others', value: pause, unit: 'ms', atMost: PAUSE_AT_MOST_MS },
    { name: 'how long a change there holds up others', value: later, unit: 'ms', atMost: PAUSE_AT_MOST_MS },
  ];
}
