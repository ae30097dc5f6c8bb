// The page in the application's main window, as a person has it: looks at it, clicks, types and presses keys. It may load
// anew, and the application start again, at any moment.

import type { TestWish } from '../src/app/testChannel.ts';
import { until } from './until.ts';

export interface Page {
  /** Runs a script in the page; gives its value, awaited. */
  run<T>(script: string): Promise<T>;
  /** Waits until the script gives something true; gives that. */
  until<T>(script: string): Promise<T>;
  /**
   * For what may be gone before anybody looks: called first, it watches the page; what it gives waits until the script has
   * given something true at any moment since.
   */
  glimpse(script: string): Promise<() => Promise<unknown>>;
  /** Clicks an element as soon as it can be seen. */
  click(selector: string): Promise<void>;
  /** Replaces what stands in a field, as soon as that can be seen. */
  type(selector: string, text: string): Promise<void>;
  /** Presses a key where the last text was typed. */
  press(key: string): Promise<void>;
  /** A PNG of the window. */
  picture(): Promise<Buffer>;
}

const visible = (selector: string) => `(() => {
  const found = document.querySelector(${JSON.stringify(selector)});
  return found?.checkVisibility() && !found.disabled ? found : undefined;
})()`;

export function pageOver(ask: (wish: TestWish) => Promise<unknown>): Page {
  const run = <T>(script: string) => ask({ script }) as Promise<T>;
  const shown = async () => `The page shows: ${await run('document.body.innerText').catch(String)}`;
  const untilTrue = async <T>(script: string) => {
    const answer = await until(
      () => run<T>(script),
      async () => `${script}\n${await shown()}`,
    );
    return answer as T;
  };
  const act = async (selector: string, action: string) => {
    await untilTrue(`(() => { const element = ${visible(selector)}; if (element) { ${action} } return !!element; })()`);
  };
  return {
    run,
    until: untilTrue,
    glimpse: async (script) => {
      const seen = `globalThis.glimpsed_${crypto.randomUUID().replaceAll('-', '')}`;
      await run(`(() => {
        const look = () => { ${seen} ||= !!(${script}); };
        const anything = { subtree: true, childList: true, attributes: true, characterData: true };
        new MutationObserver(look).observe(document, anything);
        look();
      })()`);
      return () => untilTrue(seen);
    },
    click: (selector) => act(selector, 'element.click();'),
    type: (selector, text) => {
      const replaced = `element.select?.(); document.execCommand('insertText', false, ${JSON.stringify(text)});`;
      return act(selector, `element.focus(); ${replaced}`);
    },
    press: async (key) => {
      const event = `new KeyboardEvent('keydown', { key: '${key}', bubbles: true, cancelable: true })`;
      await run(`void document.activeElement.dispatchEvent(${event})`);
    },
    picture: async () => Buffer.from(String(await ask('picture')), 'base64'),
  };
}
