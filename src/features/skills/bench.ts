// What finding the fitting skill among thousands takes from a turn, and what everything else notices of it while the index
// is built.

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { median } from '../../base/median.ts';
import { parseMetaJsonl } from './routing/metadata.ts';
import { SkillRouter } from './routing/router.ts';

const SKILLS = 5000;
const TURNS = 50;
/**
 * Bounds the median, so a few slow turns don't count.
 */
const HINT_AT_MOST_MS = 30;
/** Nobody sees a shorter pause in a reply that streams. */
const STRETCH_AT_MOST_MS = 50;

export async function benchSkillHints() {
  const library = mkdtempSync(join(tmpdir(), 'bench-'));
  const shipped = join(import.meta.dirname, '../../../resources/bundled-skills/.routing/meta.jsonl');
  const rows = [...parseMetaJsonl(readFileSync(shipped, 'utf8'))];
  // The shipped rows are repeated in turn until there are 5000; the number at the end keeps each
  // path and summary different.
  const copies = Array.from({ length: SKILLS }, (_, at) => {
    const row = rows[at % rows.length];
    return JSON.stringify({ ...row, path: `${row?.path}-${at}`, summary: `${row?.summary} ${at}` });
  });
  mkdirSync(join(library, '.routing'));
  writeFileSync(join(library, '.routing/meta.jsonl'), copies.join('\n'));
  // `buildSkillHint` gives an empty text and events go nowhere, so neither adds to the times.
  const router = new SkillRouter({
    library: () => library,
    settings: { readSkillRoutingSettings: () => ({ enabled: true, judge: false }) },
    events: { appendRoutingEvent: async () => {} },
    exclusions: async () => () => false,
    buildSkillHint: async () => '',
    disabledSkills: () => [],
  });
  const delay = monitorEventLoopDelay({ resolution: 1 });
  // Only the indexing is watched. The files above are written synchronously and would show as one
  // long pause.
  delay.enable();
  await router.warmUp();
  delay.disable();
  const times: number[] = [];
  // Runs after `warmUp`, so building the index isn't in the times. The turn's number makes every
  // request a new one.
  for (let turn = 0; turn < TURNS; turn++) {
    const began = performance.now();
    await router.routeSkillHintForTurn(`${rows[turn % rows.length]?.triggers[0]}，第 ${turn} 次，请写得短一些`);
    times.push(performance.now() - began);
  }
  rmSync(library, { recursive: true });
  return [
    { name: `a turn's hint from ${SKILLS} skills`, value: median(times), unit: 'ms', atMost: HINT_AT_MOST_MS },
    {
      name: `how long indexing ${SKILLS} skills holds up others`,
      value: delay.percentile(99) / 1e6,
      unit: 'ms',
      atMost: STRETCH_AT_MOST_MS,
    },
  ];
}
