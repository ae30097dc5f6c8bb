// A page may offer its own items for what was clicked, and name a file: it sets a hook object under `PAGE_HOOK`. What the
// page says is cut to size here, and a page that hangs is waited for only a moment.

import { list, record, text } from '../../base/loose.ts';
import type { Window } from '../../host/index.ts';

/**
 * Global name of an object with `take()`, which gives the target of the click under way, `run(token, id)`, which carries out
 * an item of it, and `openPath(path, reveal)`, which answers true when the page shows the file itself.
 */
export const PAGE_HOOK = 'quorvaneContextMenu';

const PATIENCE_MS = 300;
const MAX_ITEMS = 16;
const MAX_ID_LENGTH = 64;
const MAX_LABEL_LENGTH = 60;
const MAX_PATH_LENGTH = 4096;

export interface PageItem {
  readonly id: string;
  readonly label: string;
  readonly enabled: boolean;
}

export interface PageTarget {
  /** Names the page's pending menu. */
  readonly token: string;
  readonly path: string;
  readonly items: readonly (PageItem | 'separator')[];
}

/** Undefined when the page has no such hook or no answer. */
export async function askPage(
  window: Pick<Window, 'run'>,
  operation: 'take' | 'run' | 'openPath',
  ...args: readonly unknown[]
): Promise<unknown> {
  const call = `globalThis.${PAGE_HOOK}?.${operation}?.(${args.map((one) => JSON.stringify(one)).join()})`;
  const { promise, resolve } = Promise.withResolvers<unknown>();
  const patience = setTimeout(resolve, PATIENCE_MS);
  window.run(call).then(resolve, () => resolve(undefined));
  return promise.finally(() => clearTimeout(patience));
}

/** Nothing for a target with neither a path nor items. */
export function sanitizeContextMenuTarget(answer: unknown): PageTarget | undefined {
  const target = record(answer);
  const path = text(target.path).trim();
  const token = text(target.token).slice(0, MAX_ID_LENGTH);
  const items = list(target.items).slice(0, MAX_ITEMS).flatMap(pageItem);
  const kept = { token, path: path.length > MAX_PATH_LENGTH ? '' : path, items: token ? items : [] };
  return kept.path || kept.items.length > 0 ? kept : undefined;
}

function pageItem(stated: unknown): (PageItem | 'separator')[] {
  const { type, id, label, enabled } = record(stated);
  if (type === 'separator') return [type];
  const item = {
    id: text(id).slice(0, MAX_ID_LENGTH),
    label: text(label).replace(/\s+/g, ' ').trim().slice(0, MAX_LABEL_LENGTH),
    enabled: enabled !== false,
  };
  return item.id && item.label ? [item] : [];
}
