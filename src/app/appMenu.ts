// The application's own menu: standard commands for editing, the view and the window. The browser that draws our windows keeps
// its system's menu bar for itself, so this one opens at the product's name, with what the host can carry out.

import { brandDisplay } from '../base/brand/current.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import { number } from '../base/loose.ts';
import { t } from '../base/texts/translate.ts';
import type { Registrar } from '../bridge/handlers.ts';
import type { EditCommand, MenuItem, Window } from '../host/index.ts';
import { isPackagedApp } from './installation.ts';

/** What the system's menus call a command. */
export type MenuRole =
  | EditCommand
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen'
  | 'minimize'
  | 'zoom'
  | 'close'
  | 'front'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools';

/**
 * An entry names a role and not an action, so the template stays plain data that can be compared
 * without a window.
 */
export type MenuEntry = 'separator' | { readonly label: string; readonly role: MenuRole };

export interface TopMenu {
  readonly label: string;
  readonly items: readonly MenuEntry[];
}

export interface AppMenuOptions {
  readonly platform: NodeJS.Platform;
  readonly appName: string;
  readonly devTools: boolean;
}

const item = (label: string, role: MenuRole): MenuEntry => ({ label, role });

/**
 * Lists the full menus whether or not the host can carry out each command; showMenu later drops
 * what has no action. Only a Mac gets the application's menu, in front, and the development menu
 * comes last.
 */
export function appMenuTemplate({ platform, appName, devTools }: AppMenuOptions): readonly TopMenu[] {
  const isMac = platform === 'darwin';
  const application: TopMenu = {
    label: appName,
    items: [
      item(t('关于 {p0}', { p0: appName }), 'about'),
      'separator',
      item(t('服务'), 'services'),
      'separator',
      item(t('隐藏 {p0}', { p0: appName }), 'hide'),
      item(t('隐藏其他'), 'hideOthers'),
      item(t('全部显示'), 'unhide'),
      'separator',
      item(t('退出 {p0}', { p0: appName }), 'quit'),
    ],
  };
  const edit: TopMenu = {
    label: t('编辑'),
    items: [
      item(t('撤消'), 'undo'),
      item(t('重做'), 'redo'),
      'separator',
      item(t('剪切'), 'cut'),
      item(t('复制'), 'copy'),
      item(t('粘贴'), 'paste'),
      item(t('粘贴为纯文本'), 'pasteAndMatchStyle'),
      item(t('全选'), 'selectAll'),
    ],
  };
  const view: TopMenu = {
    label: t('视图'),
    items: [
      item(t('实际大小'), 'resetZoom'),
      item(t('放大'), 'zoomIn'),
      item(t('缩小'), 'zoomOut'),
      'separator',
      item(t('切换全屏'), 'togglefullscreen'),
    ],
  };
  const close = item(t('关闭窗口'), 'close');
  // Without "as const" the separators would widen to string and no longer fit MenuEntry.
  const onMac = [item(t('缩放'), 'zoom'), 'separator', close, 'separator', item(t('全部置于顶层'), 'front')] as const;
  const window: TopMenu = {
    label: t('窗口'),
    items: [item(t('最小化'), 'minimize'), ...(isMac ? onMac : [close])],
  };
  const development: TopMenu = {
    label: t('开发'),
    items: [
      item(t('重新加载'), 'reload'),
      item(t('强制重新加载'), 'forceReload'),
      item(t('开发者工具'), 'toggleDevTools'),
    ],
  };
  return [...(isMac ? [application] : []), edit, view, window, ...(devTools ? [development] : [])];
}

/**
 * A role that is absent here has no action, and its entry is then left out of the menu.
 */
type Roles = Partial<Record<MenuRole, () => unknown>>;

/**
 * The type catches a wrong name but not a forgotten one: a command missing here would silently
 * vanish from the menu.
 */
const EDITING: readonly EditCommand[] = ['undo', 'redo', 'cut', 'copy', 'paste', 'pasteAndMatchStyle', 'selectAll'];

/** What the host can do; the browser has keys of its own for the size of the page. */
function rolesFor(window: Window, quit: () => Promise<void>): Roles {
  return {
    ...Object.fromEntries(EDITING.map((command) => [command, () => window.edit(command)])),
    // The state is read when the command runs, not when the menu opens, so it toggles what holds
    // at that moment.
    togglefullscreen: () => window.setFullscreen(!window.state.fullscreen),
    minimize: () => window.hide(),
    zoom: () => window.maximize(),
    close: async () => {
      // Only an explicit false keeps the window open. A window without mayClose yields undefined
      // and closes.
      if ((await window.mayClose?.()) !== false) await window.close();
    },
    reload: () => window.reload(),
    quit,
  };
}

export function registerAppMenu({ handle }: Registrar, quit: () => Promise<void>, log: Pick<Log, 'warn'>): void {
  handle('APP_MENU_SHOW', ({ x, y }, window) => {
    // Built anew at each opening, so the labels are translated at that time.
    const options = { platform: process.platform, appName: brandDisplay().windowTitle, devTools: !isPackagedApp };
    const at = { x: number(x), y: number(y) };
    // The page needn't wait until somebody has chosen.
    showMenu(window, appMenuTemplate(options), rolesFor(window, quit), at).catch((error) => {
      // A window that went away while its menu was open makes the call fail as a matter of course,
      // so that isn't logged.
      if (window.alive) log.warn('window', 'app-menu: 执行失败', { error: messageOf(error) });
    });
    return undefined;
  });
}

/**
 * Joins all menus into one flat list without their headings, waits for the choice and runs its
 * action. On Linux without developer tools that gives seven editing commands, full screen,
 * minimize and close, with two separators between the groups: 12 entries.
 */
async function showMenu(
  window: Pick<Window, 'menu'>,
  menus: readonly TopMenu[],
  roles: Roles,
  at: { readonly x: number; readonly y: number },
): Promise<void> {
  const shown = menus
    .map(({ items }) => items.flatMap((one): MenuItem[] => menuItem(one, roles)))
    .filter((items) => items.length > 0)
    .flatMap((items, index) => (index > 0 ? ['separator' as const, ...items] : items));
  const chosen = await window.menu(shown, at);
  // An answer that matches no role, such as undefined, runs nothing.
  await roles[chosen as MenuRole]?.();
}

/**
 * Gives a list of one or none, so that flatMap drops what can't be done. The template's own
 * separators go as well, because showMenu sets new ones between the menus. The role serves as the
 * id, by which the answer finds its action again.
 */
const menuItem = (entry: MenuEntry, roles: Roles): MenuItem[] =>
  entry !== 'separator' && roles[entry.role] ? [{ id: entry.role, label: entry.label }] : [];
