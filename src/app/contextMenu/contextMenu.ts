// The menu of a right click in the main window. Whatever goes wrong is logged and never reaches the page.

import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { askUser } from '../../base/dialogs/dialogParent.ts';
import { toNativePath, wouldRun } from '../../base/dialogs/openPath.ts';
import { saveBufferViaDialog } from '../../base/dialogs/saveFile.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { expandHome } from '../../base/places/expandHome.ts';
import { t } from '../../base/texts/translate.ts';
import type { ContextClick, Host, MenuItem, Window } from '../../host/index.ts';
import { type ContextMenuAction, contextMenuItems, type LocalPath, type MediaKind } from './items.ts';
import { defaultMediaFileName } from './mediaFile.ts';
import { askPage, sanitizeContextMenuTarget } from './pageTarget.ts';

/**
 * Bounds how long the menu waits for the disk, for instance when a path lies on a slow network
 * drive.
 */
const DISK_PATIENCE_MS = 400;
const MAX_LOGGED_LENGTH = 200;
const MAX_SHOWN_LENGTH = 300;

export interface ContextMenuNeeds {
  readonly system: Pick<Host['system'], 'clipboard' | 'openAddress' | 'openPath' | 'revealPath'>;
  readonly log: Pick<Log, 'warn'>;
}

/**
 * Takes the clicks of one window from the first question to the page up to the chosen action. The
 * handler catches everything itself, since nobody here awaits its promise.
 */
export function installContextMenu(window: Window, needs: ContextMenuNeeds): void {
  window.on('context', async (click) => {
    try {
      await showMenu(window, click, needs);
    } catch (error) {
      // A window that was closed in the meantime makes the pending steps fail as a matter of
      // course, so that isn't logged.
      if (window.alive) needs.log.warn('window', 'context-menu: 弹出失败', { error: messageOf(error) });
    }
  });
}

async function showMenu(window: Window, click: ContextClick, needs: ContextMenuNeeds): Promise<void> {
  const target = sanitizeContextMenuTarget(await askPage(window, 'take'));
  // An empty path from the page counts as none, and the selected text is tried instead.
  const path = await resolveLocalPath(target?.path || click.selection);
  const items = contextMenuItems({ click, target, path });
  if (items.length === 0) return;
  // The id is the place in items, separators included, so the answer leads straight back to the
  // item: with a separator at 1, the next entry is still "2".
  const shown = items.map((item, index): MenuItem => {
    if (item === 'separator') return item;
    return { id: String(index), label: item.label, enabled: item.enabled ?? true };
  });
  // An undefined answer becomes NaN, which finds no item, and nothing runs.
  const chosen = items[Number(await window.menu(shown, click))];
  if (typeof chosen === 'object' && chosen.action) await runContextMenuAction(window, chosen.action, needs);
}

/** Nothing for a text that is no path; the home folder may stand as "~". */
export async function resolveLocalPath(named: string, timeoutMs = DISK_PATIENCE_MS): Promise<LocalPath | undefined> {
  const path = expandHome(named.trim());
  // A selection of several lines may well begin like a path, but isn't taken for one.
  if (!isAbsolute(path) || path.includes('\n')) return undefined;
  // Both outcomes are turned into a value, so a stat that loses the race below can't end as an
  // unhandled rejection. Every failure counts as missing, denied access too.
  const state = stat(path).then(
    (found): LocalPath['state'] => (found.isDirectory() ? 'dir' : 'file'),
    (): LocalPath['state'] => 'missing',
  );
  // The timer isn't cancelled when the disk answers first; without a ref it doesn't keep the
  // process alive.
  const found = await Promise.race([state, wait(timeoutMs, undefined, { ref: false })]);
  // No state means that the disk hasn't answered in time, which is different from "missing".
  return found ? { path, state: found } : { path };
}

/**
 * Steps that report failure by returning false are logged here; those that throw are left to the
 * handler in installContextMenu.
 */
export async function runContextMenuAction(
  window: Window,
  action: ContextMenuAction,
  { system, log }: ContextMenuNeeds,
): Promise<void> {
  switch (action.kind) {
    case 'open-external':
      if (!(await system.openAddress(action.url))) log.warn('window', 'context-menu: 打开链接失败');
      break;
    case 'copy-text':
      await system.clipboard.write({ text: action.text });
      break;
    case 'open-path':
    case 'reveal-path': {
      const { path } = action;
      // What would run when opened is shown in its folder instead, even if opening was asked for.
      const isRevealed = action.kind === 'reveal-path' || wouldRun(path);
      // The page goes first. Only a plain true means that it has dealt with the path; any other
      // answer hands it to the system.
      if ((await askPage(window, 'openPath', path, isRevealed)) === true) break;
      // The chosen function is called detached from system, so neither of the two may rely on
      // "this".
      const isOpened = await (isRevealed ? system.revealPath : system.openPath)(toNativePath(path));
      if (!isOpened) log.warn('window', 'context-menu: 打开文件失败');
      break;
    }
    case 'copy-image':
      await system.clipboard.write({ picture: await window.resource(action.url) });
      break;
    case 'save-media':
      await saveMedia(window, action.url, action.media, log);
      break;
    case 'page-action':
      await askPage(window, 'run', action.token, action.id);
      break;
    case 'edit':
      await window.edit(action.command);
  }
}

async function saveMedia(window: Window, url: string, media: MediaKind, log: Pick<Log, 'warn'>): Promise<void> {
  // "data:image/png;base64,…" gives "image/png"; an address of another kind doesn't match and
  // leaves the type empty.
  const [, mimeType = ''] = /^data:([^;,]*)/i.exec(url) ?? [];
  try {
    const bytes = await window.resource(url);
    // Thrown so that empty content takes the same way as a failed read: people are told, and no
    // empty file is saved.
    if (bytes.length === 0) throw new Error(t('内容是空的'));
    await saveBufferViaDialog(defaultMediaFileName(url, media, mimeType), bytes, {
      title: t('保存文件'),
      defaultDir: join(homedir(), 'Downloads'),
      win: window,
    });
  } catch (error) {
    const reason = messageOf(error);
    log.warn('window', 'context-menu: 另存为失败', { error: reason.slice(0, MAX_LOGGED_LENGTH) });
    // Addresses are taken out before the text is cut, so they don't use up the 300 characters.
    // Should this dialog fail as well, the handler in installContextMenu catches it.
    await askUser({
      kind: 'choose',
      tone: 'error',
      parent: window,
      message: t('没有保存成功'),
      detail: reason.replace(/https?:\/\/\S+/gi, '').slice(0, MAX_SHOWN_LENGTH),
      buttons: [t('知道了')],
    });
  }
}
