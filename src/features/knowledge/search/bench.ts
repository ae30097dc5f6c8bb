// How soon a turn knows what thousands of papers say to it, and what everything else notices of that.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { median } from '../../../base/median.ts';
import { KnowledgeFolder } from '../folder.ts';
import { PAPERS, writeLibrary, writePassages } from '../testing/thousandsOfPapers.ts';
import { PassageSearch } from './search.ts';
import { buildTurnReference } from './turnReference.ts';

/**
 * Both limits are in milliseconds and go out as atMost beside the measured values.
 */
const FOUND_AT_MOST_MS = 50;
const PAUSE_AT_MOST_MS = 20;
const TURNS = 40;
const QUESTIONS = [
  '我们的税号和开户行？',
  '第 4711 号合同的付款方式是什么，逾期付款怎么算违约金？',
  'What does the warehouse contract say about late delivery?',
  '帮我写一封邮件，请客户在收到发票后三十天内付款，并附上我们公司的银行账号和联系电话',
];

export async function benchTurnReference() {
  const root = mkdtempSync(join(tmpdir(), 'bench-'));
  writeLibrary(root);
  writePassages(root);
  const folder = await new KnowledgeFolder({ root, isChosen: false, defaultEmbedder: '' }).open();
  // Any call for a remote embedding would fail at once, so no network time can enter the figures.
  // The search takes such a failure as a reason to go by words alone.
  using search = new PassageSearch(() => Promise.reject(new Error('No service')));
  // The delays are recorded in nanoseconds, hence the division by 1e6 below.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  // Reading thousands of papers happens before the first turn is timed, so the median holds turns
  // only. The delay is already being watched, though: reading must not hold up this thread either.
  await search.prepare(folder, 'g1');
  const times: number[] = [];
  for (let turn = 0; turn < TURNS; turn++) {
    const began = performance.now();
    // Forty turns go through the four questions ten times each.
    await buildTurnReference(folder, search, QUESTIONS[turn % QUESTIONS.length] ?? '');
    times.push(performance.now() - began);
  }
  delay.disable();
  rmSync(root, { recursive: true });
  return [
    { name: `what ${PAPERS} papers say to a turn`, value: median(times), unit: 'ms', atMost: FOUND_AT_MOST_MS },
    { name: 'how long it holds up others', value: delay.percentile(99) / 1e6, unit: 'ms', atMost: PAUSE_AT_MOST_MS },
  ];
}
