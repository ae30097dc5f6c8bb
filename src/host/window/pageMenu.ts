// A menu drawn over a page, since a browser lends none. It closes as menus do, and the page's own scripts and styles can't
// reach it.

export type MenuItem =
  | 'separator'
  | { readonly id: string; readonly label: string /** True unless it says otherwise. */; readonly enabled?: boolean };

/**
 * In viewport pixels, as the fixed-position menu is clamped against `innerWidth` and
 * `innerHeight`.
 */
interface Point {
  readonly x: number;
  readonly y: number;
}

/** Runs in the page; gives the id of the chosen item, or nothing. */
export const menuScript = (items: readonly MenuItem[], at: Point) =>
  `(${showMenu})(${JSON.stringify(items)}, ${JSON.stringify(at)})`;

/**
 * Travels to the page as its own source text, so its body may use only its parameters and the
 * page's globals; an import or a helper of this module would be undefined there. The promise stays
 * open until `close` runs, and gives undefined when nothing was chosen.
 */
function showMenu(items: readonly MenuItem[], { x, y }: Point): Promise<string | undefined> {
  const host = document.createElement('div');
  host.style.cssText = 'all: initial; position: fixed; inset: 0; z-index: 2147483647;';
  // Without dark in the page's color scheme, the menu stays light even on a dark system.
  const isDark = getComputedStyle(document.documentElement).colorScheme.includes('dark');
  const shadow = host.attachShadow({ mode: 'closed' });
  const style = new CSSStyleSheet();
  style.replaceSync(`
    menu { position: fixed; margin: 0; padding: 4px; min-width: 160px; max-width: 360px; max-height: calc(100vh - 8px);
      overflow: auto; box-sizing: border-box; border-radius: 8px; font: 13px/1.5 system-ui, sans-serif; cursor: default;
      color-scheme: ${isDark ? 'light dark' : 'light'}; background: light-dark(#fff, #2b2e34);
      color: light-dark(#1d2129, #e8eaed); border: 1px solid light-dark(#d5d8de, #484c55);
      box-shadow: 0 6px 24px #0003; user-select: none; outline: none; }
    button { all: unset; display: block; box-sizing: border-box; width: 100%; padding: 4px 12px; border-radius: 5px;
      overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
    button:focus { background: light-dark(#e6eefd, #3b4254); outline: 1px solid transparent; }
    button:disabled { opacity: .45; }
    hr { border: 0; border-top: 1px solid light-dark(#e5e7eb, #41454e); margin: 4px 8px; }`);
  shadow.adoptedStyleSheets = [style];
  const menu = document.createElement('menu');
  menu.setAttribute('role', 'menu');
  menu.dir = getComputedStyle(document.documentElement).direction;
  // Read before the menu takes the focus, as `close` has to give it back.
  const focusedBefore = document.activeElement;
  return new Promise((resolve) => {
    // Focus returns before the promise resolves, so whoever acts on the choice finds the former
    // field focused.
    const close = (chosen?: string) => {
      for (const event of ['blur', 'resize']) window.removeEventListener(event, away);
      host.remove();
      if (focusedBefore instanceof HTMLElement) focusedBefore.focus({ preventScroll: true });
      resolve(chosen);
    };
    // Drops the event, which `close` would otherwise take for the chosen id.
    const away = () => close();
    for (const item of items) {
      if (item === 'separator') {
        menu.append(document.createElement('hr'));
        continue;
      }
      const button = document.createElement('button');
      button.setAttribute('role', 'menuitem');
      button.textContent = item.label;
      button.disabled = item.enabled === false;
      button.addEventListener('click', () => close(item.id));
      button.addEventListener('pointermove', () => button.focus());
      menu.append(button);
    }
    shadow.append(menu);
    host.addEventListener('pointerdown', (event) => {
      if (!event.composedPath().includes(menu)) close();
    });
    // Kept from the window, where the listener of `keepManners` would report another context
    // click.
    host.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      event.stopPropagation();
    });
    host.addEventListener('keydown', (event) => {
      event.stopPropagation();
      const buttons = [...menu.querySelectorAll<HTMLButtonElement>('button:enabled')];
      const place = buttons.findIndex((one) => one.matches(':focus'));
      // Without a focused item `place` is -1: down gives 0, up gives -1, the last. With three
      // items, down from the last gives 3 % 3 = 0, the first.
      const next = { ArrowDown: place + 1, ArrowUp: place < 0 ? -1 : place - 1, Home: 0, End: -1 }[event.key];
      if (next !== undefined) buttons.at(next % buttons.length)?.focus();
      if (event.key === 'Escape' || event.key === 'Tab') close();
      // Enter and space keep their default, which clicks the focused button.
      if (event.key !== 'Enter' && event.key !== ' ') event.preventDefault();
    });
    for (const event of ['blur', 'resize']) window.addEventListener(event, away);
    document.documentElement.append(host);
    // Only an attached menu has a size to measure.
    const { width, height } = menu.getBoundingClientRect();
    const left = menu.dir === 'rtl' ? x - width : x;
    // With a window 800 wide and a menu of 200, x = 700 becomes 596. The outer `max` wins when the
    // menu doesn't fit, so its start stays visible.
    menu.style.left = `${Math.max(4, Math.min(left, innerWidth - width - 4))}px`;
    menu.style.top = `${Math.max(4, Math.min(y, innerHeight - height - 4))}px`;
    // Makes the menu itself focusable, so keys arrive before any item has the focus.
    menu.tabIndex = -1;
    menu.focus({ preventScroll: true });
  });
}
