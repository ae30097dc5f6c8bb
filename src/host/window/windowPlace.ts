// Where a window stands on the screen. `state` mirrors the real window, so that it can be read at once; it follows within
// a quarter of a second.

import type { Session } from '../browser/browser.ts';
import type { Look, Rect, WindowState } from '../index.ts';
import type { PageLook } from './pageLink.ts';

interface Placement {
  readonly left?: number;
  readonly top?: number;
  readonly width?: number;
  readonly height?: number;
  readonly windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

/**
 * Takes over just the sides that were given, so that the browser leaves the others as they are.
 * The test is for `undefined`, not for falsiness, because 0 is a real position. The protocol wants
 * whole numbers: `{ x: 0, width: 800.6 }` gives `{ left: 0, width: 801 }`.
 */
export const placementOf = ({ x, y, width, height }: Partial<Rect>): Placement => ({
  ...(x !== undefined && { left: Math.round(x) }),
  ...(y !== undefined && { top: Math.round(y) }),
  ...(width !== undefined && { width: Math.round(width) }),
  ...(height !== undefined && { height: Math.round(height) }),
});

const nowhere: Rect = { x: 0, y: 0, width: 0, height: 0 };

export class WindowPlace {
  state: WindowState = {
    bounds: nowhere,
    normal: nowhere,
    visible: true,
    focused: false,
    maximized: false,
    fullscreen: false,
  };
  readonly #send: Session['send'];
  readonly #changed: (state: WindowState) => void;
  #windowId = 0;
  /** Not every system tells that a window is out of sight. */
  #hidden = false;

  constructor(send: Session['send'], changed: (state: WindowState) => void) {
    this.#send = send;
    this.#changed = changed;
  }

  /**
   * Has to finish before the other methods are called, as it fetches the window id that their
   * commands carry. Hiding comes before maximising: `maximize` then finds the window out of sight
   * and merely notes the wish, which `show` fulfils later.
   */
  async begin(bounds: Partial<Rect>, { hidden, maximized }: Look): Promise<void> {
    this.#windowId = (await this.#send('Browser.getWindowForTarget')).windowId;
    await this.#set(placementOf(bounds));
    if (hidden) await this.hide();
    if (maximized) await this.maximize();
  }

  async show(): Promise<void> {
    // Read before the first `#set`, whose measuring overwrites `maximized` with false once the
    // window is back to normal.
    const { visible, maximized } = this.state;
    if (!visible) {
      this.#hidden = false;
      await this.#set({ windowState: 'normal' });
      if (maximized) await this.#set({ windowState: 'maximized' });
    }
    await this.#send('Page.bringToFront');
  }

  async hide(): Promise<void> {
    // Goes first, since `#set` measures at once and would otherwise report the window as visible
    // on its way out of full screen.
    this.#hidden = true;
    if (this.state.fullscreen) await this.#set({ windowState: 'normal' });
    await this.#set({ windowState: 'minimized' });
  }

  async setBounds(bounds: Partial<Rect>): Promise<void> {
    // The browser refuses a position or size for a maximised or full-screen window, so it becomes
    // normal first.
    if (this.state.maximized || this.state.fullscreen) await this.#set({ windowState: 'normal' });
    await this.#set(placementOf(bounds));
  }

  /** A hidden window stays hidden and will come back maximised. */
  async maximize(): Promise<void> {
    const { visible, fullscreen } = this.state;
    if (fullscreen) await this.#set({ windowState: 'normal' });
    if (visible) await this.#set({ windowState: 'maximized' });
    else this.state = { ...this.state, maximized: true };
  }

  /** Only a window that stands by itself can fill the screen. */
  async setFullscreen(on: boolean): Promise<void> {
    if (on === this.state.fullscreen) return;
    if (this.state.maximized || !on) await this.#set({ windowState: 'normal' });
    if (on) await this.#set({ windowState: 'fullscreen' });
  }

  async measure(look?: PageLook): Promise<void> {
    const { bounds: found } = await this.#send('Browser.getWindowBounds', { windowId: this.#windowId });
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = 'normal' } = found;
    if (look?.visible) this.#hidden = false;
    const bounds = { x, y, width, height };
    const visible = windowState !== 'minimized' && !this.#hidden;
    // `normal` keeps the last rectangle that was measured in the normal state. A window of 800 by
    // 600 that is maximised to 1920 by 1080 has the latter in `bounds` and still 800 by 600 in
    // `normal`.
    const state: WindowState = {
      bounds,
      normal: windowState === 'normal' ? bounds : this.state.normal,
      visible,
      focused: look?.focused ?? this.state.focused,
      // A minimised window comes back as it was.
      maximized: visible ? windowState === 'maximized' : this.state.maximized,
      fullscreen: windowState === 'fullscreen',
    };
    // Comparing the text works because the keys stand in the same order each time. Without this
    // return every measuring would call the listener.
    if (JSON.stringify(state) === JSON.stringify(this.state)) return;
    this.state = state;
    this.#changed(state);
  }

  async #set(bounds: Placement): Promise<void> {
    await this.#send('Browser.setWindowBounds', { windowId: this.#windowId, bounds });
    await this.measure();
  }
}
