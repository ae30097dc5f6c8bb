// What the menu of a right click offers, from what lies under the pointer. Nothing here acts: `contextMenu.ts` does.

import { basename } from 'node:path';
import { isExecutableLikePath } from '../../base/dialogs/openPath.ts';
import { t } from '../../base/texts/translate.ts';
import type { ContextClick, EditCommand } from '../../host/index.ts';
import { isAppOwnUrl } from '../mainWindow/ownAddress.ts';
import type { PageTarget } from './pageTarget.ts';

export type MediaKind = NonNullable<ContextClick['media']>['kind'];

/**
 * Plain data that says what to do once the item is chosen, told apart by kind. A page action
 * carries just the token and id by which the page knows its own item.
 */
export type ContextMenuAction =
  | { readonly kind: 'open-external'; readonly url: string }
  | { readonly kind: 'copy-text'; readonly text: string }
  | { readonly kind: 'open-path' | 'reveal-path'; readonly path: string }
  | { readonly kind: 'copy-image'; readonly url: string }
  | { readonly kind: 'save-media'; readonly url: string; readonly media: MediaKind }
  | { readonly kind: 'page-action'; readonly token: string; readonly id: string }
  | { readonly kind: 'edit'; readonly command: EditCommand };

export interface ContextMenuItem {
  readonly label: string;
  readonly enabled?: boolean;
  /** Absent for a mere remark. */
  readonly action?: ContextMenuAction;
}

type Items = readonly (ContextMenuItem | 'separator')[];

export interface LocalPath {
  readonly path: string;
  /** Absent when the disk didn't answer in time. */
  readonly state?: 'file' | 'dir' | 'missing';
}

export interface ContextMenuInput {
  readonly click: ContextClick;
  /** What the page says about the element. */
  readonly target?: PageTarget | undefined;
  readonly path?: LocalPath | undefined;
}

/** The groups that have something to offer, with a line between them. */
export function contextMenuItems({ click, target, path }: ContextMenuInput): Items {
  // The general edit items step back when the click hit something with its own entries. A target
  // that brings a path but no items doesn't count here unless path is set too.
  const isReduced = path !== undefined || (target?.items.length ?? 0) > 0;
  const groups = [
    path ? pathItems(path) : [],
    target ? pageItems(target) : [],
    click.link ? linkItems(click.link) : [],
    click.media ? mediaItems(click.media) : [],
    editItems(click, isReduced),
  ];
  // Empty groups go first, so index counts just the remaining ones and the first of them gets no
  // line above it. A link and the edit group give link items, one line, edit items.
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index ? ['separator', ...group] : group));
}

const copy = (label: string, text: string): ContextMenuItem => ({ label, action: { kind: 'copy-text', text } });

function pathItems({ path, state }: LocalPath): Items {
  // An unknown state is treated like an existing file: just 'missing' disables entries, and just
  // 'dir' selects the folder wording.
  const enabled = state !== 'missing';
  const isFolder = state === 'dir';
  const name = basename(path);
  const open = (label: string): ContextMenuItem => ({ label, enabled, action: { kind: 'open-path', path } });
  // A missing path gets a remark without an action on top, while copying stays possible. A path
  // that looks executable gets no entry to open it, so /a/setup.EXE offers revealing and copying
  // alone. The name is left out where basename gives nothing, as for the root.
  return [
    ...(enabled ? [] : [{ label: t('文件已不在原来的位置'), enabled }]),
    ...(isFolder ? [open(t('打开文件夹'))] : isExecutableLikePath(path) ? [] : [open(t('打开文件'))]),
    { label: t('打开所在位置'), enabled, action: { kind: 'reveal-path', path } },
    copy(isFolder ? t('复制文件夹路径') : t('复制文件路径'), path),
    ...(!isFolder && name && name !== path ? [copy(t('复制文件名'), name)] : []),
  ];
}

/** Without a line at either end, or two in a row. */
function pageItems({ token, items }: PageTarget): Items {
  // Runs are reduced before the end is checked, so at most one line is left there to remove: -, a,
  // -, -, b, - becomes a, -, b, - and then a, -, b.
  return items
    .filter((item, index) => item !== 'separator' || (index > 0 && items[index - 1] !== 'separator'))
    .filter((item, index, kept) => item !== 'separator' || index < kept.length - 1)
    .map((item) =>
      item === 'separator'
        ? item
        : { label: item.label, enabled: item.enabled, action: { kind: 'page-action', token, id: item.id } },
    );
}

function linkItems({ address: url, text }: NonNullable<ContextClick['link']>): Items {
  if (/^mailto:/i.test(url)) {
    const address = decoded(url.slice('mailto:'.length).split('?', 1)[0] ?? '');
    const write: ContextMenuItem = { label: t('发送邮件'), action: { kind: 'open-external', url } };
    return address ? [write, copy(t('复制邮箱地址'), address)] : [write];
  }
  // Other schemes and the application's own pages get no entries, and the empty group vanishes
  // from the menu.
  if (!/^https?:/i.test(url) || isAppOwnUrl(url)) return [];
  return [
    { label: t('在浏览器中打开链接'), action: { kind: 'open-external', url } },
    copy(t('复制链接地址'), url),
    ...(text && text !== url ? [copy(t('复制链接文字'), text)] : []),
  ];
}

export function decoded(text: string): string {
  try {
    // Throws on a malformed escape such as a lone %; the text then comes back as it was.
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

function mediaItems({ kind, address: url }: NonNullable<ContextClick['media']>): Items {
  if (!url) return [];
  const labels = {
    image: [t('图片另存为…'), t('复制图片地址')],
    video: [t('视频另存为…'), t('复制视频地址')],
    audio: [t('音频另存为…'), t('复制音频地址')],
  } as const;
  const [save, copyAddress] = labels[kind];
  // A blob: picture can only be copied as an image. A data: picture can also be saved, but its
  // address isn't offered for copying.
  return [
    ...(kind === 'image' ? [{ label: t('复制图片'), action: { kind: 'copy-image', url } } as const] : []),
    ...(url.startsWith('blob:') ? [] : [{ label: save, action: { kind: 'save-media', url, media: kind } } as const]),
    ...(/^https?:/i.test(url) && !isAppOwnUrl(url) ? [copy(copyAddress, url)] : []),
  ];
}

function editItems({ isEditable, selection, canUndo, canRedo }: ContextClick, isReduced: boolean): Items {
  // Blanks alone don't count as a selection.
  const hasSelection = selection.trim() !== '';
  const edit = (label: string, command: EditCommand, enabled = true): ContextMenuItem => ({
    label,
    enabled,
    action: { kind: 'edit', command },
  });
  const copySelection = edit(t('复制'), 'copy', hasSelection);
  const selectAll = edit(t('全选'), 'selectAll');
  // With other entries above, copying appears just when text is selected, and selecting all is
  // dropped. An editable field gets the full list below regardless.
  if (!isEditable) return isReduced ? (hasSelection ? [copySelection] : []) : [copySelection, selectAll];
  return [
    edit(t('撤消'), 'undo', canUndo),
    edit(t('重做'), 'redo', canRedo),
    'separator',
    edit(t('剪切'), 'cut', hasSelection),
    copySelection,
    edit(t('粘贴'), 'paste'),
    edit(t('粘贴为纯文本'), 'pasteAndMatchStyle'),
    'separator',
    selectAll,
  ];
}
