// Where a reader is in a long text that goes on being written. At its end they see what is new; anywhere else nothing moves
// under their eye, neither when the text grows nor when earlier lines come in above: the browser keeps to what it shows.

import { onUnmounted, type ShallowRef, shallowRef, watch } from 'vue';

/** Further from the end than this, people want a way back. */
const AWAY_PX = 300;
/** Whoever comes so close to the end wants to be there. */
const NEAR_PX = 8;

export interface Reader {
  /** Far from the newest line. */
  readonly isAway: Readonly<ShallowRef<boolean>>;
  /** At once: a smooth way there would end wherever the next words meet it. */
  goToEnd(): void;
  /** To be called before something comes in above: at the very top the browser would show that instead. */
  holdPlace(): void;
}

/** `view` scrolls, and the text is its only child. `onMove` hears of every scrolling and every change of size. */
export function followText(view: Readonly<ShallowRef<HTMLElement | null>>, onMove: () => void): Reader {
  const isAway = shallowRef(false);
  let isAtEnd = true;
  let top = 0;

  function look(): void {
    const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = view.value ?? {};
    const below = scrollHeight - clientHeight - scrollTop;
    // A slow way up begins with a pixel, and a text that grows moves nobody.
    if (scrollTop < top) isAtEnd = below <= 1;
    else if (below < NEAR_PX) isAtEnd = true;
    top = scrollTop;
    isAway.value = below > AWAY_PX;
    onMove();
  }
  /** What somebody opens stays under their pointer. */
  function stayAtOpened({ target }: Event): void {
    if (target instanceof Element && target.closest('summary')) isAtEnd = false;
  }
  function goToEnd(): void {
    isAtEnd = true;
    view.value?.scrollTo(0, view.value.scrollHeight);
  }

  const sizes = new ResizeObserver(() => {
    if (isAtEnd) goToEnd();
    look();
  });
  watch(view, (element, _, onCleanup) => {
    if (!element?.firstElementChild) return;
    sizes.observe(element);
    sizes.observe(element.firstElementChild);
    element.addEventListener('scroll', look, { passive: true });
    element.addEventListener('click', stayAtOpened);
    onCleanup(() => {
      element.removeEventListener('scroll', look);
      element.removeEventListener('click', stayAtOpened);
    });
  });
  onUnmounted(() => sizes.disconnect());

  const holdPlace = () => {
    if (view.value?.scrollTop === 0) view.value.scrollTop = 1;
  };
  return { isAway, goToEnd, holdPlace };
}
