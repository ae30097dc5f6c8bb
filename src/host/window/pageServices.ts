// What a page of ours lends to the main process: its way to the clipboard, to notices on the desktop, to menus and editing
// commands, and what it has loaded.

import type { Session } from '../browser/browser.ts';
import type { EditCommand } from '../index.ts';
import { type ClipboardContent, clipboardScript } from '../system/clipboard.ts';
import type { Notice, ShownNotice } from '../system/notice.ts';
import { within } from '../within.ts';
import type { PageChannel } from './channel.ts';
import { type MenuItem, menuScript } from './pageMenu.ts';

/** A page that hangs takes nothing to the clipboard. */
const CLIPBOARD_PATIENCE_MS = 5000;
/** The system may keep a notice back without a word. */
const NOTICE_PATIENCE_MS = 10_000;

export class PageServices {
  readonly #channel: PageChannel;
  readonly #devtools: Session['send'];
  /** Id of the page's main frame. */
  readonly #frame: string;
  readonly #notices = new Map<number, Notice>();
  #lastNotice = 0;

  constructor(channel: PageChannel, devtools: Session['send'], frame: string) {
    this.#channel = channel;
    this.#devtools = devtools;
    this.#frame = frame;
  }

  menu(items: readonly MenuItem[], at: { readonly x: number; readonly y: number }): Promise<string | undefined> {
    return this.#channel.run(menuScript(items, at));
  }

  async edit(command: EditCommand): Promise<void> {
    // The browser takes the command from a key, whatever that is.
    await this.#devtools('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
    await this.#devtools('Input.dispatchKeyEvent', { type: 'keyUp' });
  }

  async resource(url: string): Promise<Buffer> {
    if (/^(?:data|blob):/i.test(url)) {
      const bytes = `fetch(${JSON.stringify(url)}).then((answer) => answer.bytes()).then((bytes) => bytes.toBase64())`;
      return Buffer.from(await this.#channel.run<string>(bytes), 'base64');
    }
    const { content, base64Encoded } = await this.#devtools('Page.getResourceContent', { frameId: this.#frame, url });
    return Buffer.from(content, base64Encoded ? 'base64' : 'utf8');
  }

  /** False when the page doesn't take it in time. */
  writeClipboard(content: ClipboardContent, hasFocus: boolean): Promise<boolean> {
    const emulateFocus = (enabled: boolean) => this.#devtools('Emulation.setFocusEmulationEnabled', { enabled });
    const write = async () => {
      if (!hasFocus) await emulateFocus(true);
      try {
        return await this.#channel.run<boolean>(clipboardScript(content));
      } finally {
        if (!hasFocus) await emulateFocus(false);
      }
    };
    return within(CLIPBOARD_PATIENCE_MS, write(), false);
  }

  /** Undefined when the system doesn't show it in time. */
  async notify(notice: Notice): Promise<ShownNotice | undefined> {
    const { title, body = '', silent = false } = notice;
    this.#lastNotice += 1;
    const id = this.#lastNotice;
    this.#notices.set(id, notice);
    const shown = this.#channel.call('notify', id, title, { body, silent });
    if (await within(NOTICE_PATIENCE_MS, shown, false)) {
      return { close: () => void this.#channel.call('closeNotice', id).catch(() => {}) }; // gone with its page
    }
    this.#notices.delete(id);
    return undefined;
  }

  /** The page tells what became of a notice. */
  noticed(id: number, event: 'clicked' | 'closed'): void {
    const notice = this.#notices.get(id);
    if (event === 'closed') this.#notices.delete(id);
    notice?.[event]?.();
  }
}
