// A notice on the desktop, which people see whatever window is in front.

import type { Window } from './index.ts';

export interface Notice {
  readonly title: string;
  readonly body?: string;
}

/** The system may keep a notice back without a word. */
const PATIENCE_MS = 10_000;

/** The window's page lends its right to notify; false when the notice wasn't shown. */
export async function showNotice(window: Pick<Window, 'run'>, { title, body = '' }: Notice): Promise<boolean> {
  try {
    return await window.run<boolean>(`new Promise((resolve) => {
      const notice = new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body })});
      notice.onshow = () => resolve(true);
      notice.onerror = () => resolve(false);
      setTimeout(() => resolve(false), ${PATIENCE_MS});
    })`);
  } catch {
    return false; // the window closed meanwhile
  }
}
