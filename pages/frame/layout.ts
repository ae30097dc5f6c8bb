// What of the frame is open. In a narrow window the side bar lies over the place, in a middling one the panel does.

import { type ShallowRef, shallowRef } from 'vue';

/** The widths are the breakpoints of all pages. */
export const isNarrow = matches('(width < 760px)');
export const isMiddling = matches('(width < 1100px)');

/** Matters only where it isn't always there. */
export const isSideBarOpen = shallowRef(false);
export const isPanelOpen = shallowRef(false);

function matches(condition: string): Readonly<ShallowRef<boolean>> {
  const list = matchMedia(condition);
  const state = shallowRef(list.matches);
  list.addEventListener('change', () => {
    state.value = list.matches;
  });
  return state;
}
