// The mark in the title of the main window, as long as something waits for people.

import { localeForms, t } from '../../base/texts/translate.ts';
import type { Window } from '../../host/index.ts';

type TitledWindow = Pick<Window, 'title' | 'setTitle'>;

export class AttentionMark {
  readonly #window: () => TitledWindow | undefined;

  constructor(window: () => TitledWindow | undefined) {
    this.#window = window;
  }

  set(isOn: boolean): void {
    const window = this.#window();
    if (!window) return;
    // It may have been set in another language.
    const mark = localeForms('【需要确认】').find((form) => window.title.startsWith(form)) ?? '';
    const title = (isOn ? t('【需要确认】') : '') + window.title.slice(mark.length);
    if (title !== window.title) window.setTitle(title).catch(() => {}); // a page that is going needs none
  }
}
