// The day, for whatever shows times in a window that stays open overnight. A sleeping computer misses midnight, but looks
// again soon after it wakes.

import { shallowRef } from 'vue';

const LOOK_EVERY_MS = 30_000;

const midnight = () => new Date().setHours(0, 0, 0, 0);
const began = shallowRef(midnight());
setInterval(() => {
  began.value = midnight();
}, LOOK_EVERY_MS);

/** Whoever reads it is drawn anew when another day begins. */
export const today = (): Date => new Date(began.value);
