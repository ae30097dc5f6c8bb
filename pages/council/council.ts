// The council that runs or ran last. It goes on wherever people are in the meantime.

import { computed, shallowRef } from 'vue';
import type { Council } from '../../src/bridge/requests/council.ts';
import { COUNCIL_PLACE } from '../../src/bridge/vocabulary/places.ts';
import { quorvane } from '../bridge.ts';
import { openPlace } from '../place.ts';

export const council = shallowRef<Council | null>(null);
export const isDiscussing = computed(() => isUnderWay(council.value));
/** It has ended, and nobody has looked since. */
export const isNews = computed(() => council.value !== null && !isDiscussing.value && seen.value !== council.value);

const seen = shallowRef<Council | null>(null);

const isUnderWay = (one: Council | null) => ['stage1', 'stage2', 'chairman'].includes(one?.stage ?? '');

export function markSeen(): void {
  seen.value = council.value;
}

/** Gives the function that ends it. */
export function followCouncil(): () => void {
  const end = quorvane.onZedevedProgress((now) => {
    council.value = now;
  });
  return () => {
    end();
    council.value = null;
  };
}

/** What was there before this page. */
export async function readCouncil(): Promise<void> {
  council.value = await quorvane.zedevedGet();
  markSeen();
}

let question = '';

/** Takes a question that somebody wrote elsewhere to several models. */
export function discuss(text: string): void {
  question = text;
  openPlace(COUNCIL_PLACE);
}

export function takeQuestion(): string {
  const taken = question;
  question = '';
  return taken;
}
