// How far the reading of papers is, also for whoever looks at another place.

import { shallowRef } from 'vue';
import type { KnowledgeEvent } from '../../src/bridge/requests/knowledge.ts';
import { quorvane } from '../bridge.ts';

/** In percent, by the paper's id; those that wait stand at 0. */
export const reading = shallowRef<ReadonlyMap<string, number>>(new Map());

/** Gives the function that ends it. Whoever comes next may be somebody else. */
export function followReading(): () => void {
  const end = quorvane.knowledge.onEvent(note);
  return () => {
    end();
    reading.value = new Map();
  };
}

function note(event: KnowledgeEvent): void {
  if (event.type !== 'build-progress') return;
  const changed = new Map(reading.value);
  if (['built', 'failed', 'canceled'].includes(event.stage)) changed.delete(event.docId);
  else changed.set(event.docId, event.percent);
  reading.value = changed;
}

/** Papers that were read stay known. */
export const stopReading = (): Promise<unknown> => quorvane.knowledge.cancelBuild();
