// Makes a page of ours behave like an application's window instead of a browser's: links lead outside, what is dropped
// beside its place does nothing, the browser's own keys and menu stay away. Sent as text like `connectPage`, so it uses
// nothing from outside itself.

import type { ContextClick } from '../index.ts';

export type Manners =
  /** Somebody wants this address; `followed` tells that it was the user. */
  | readonly ['leave', address: string, followed: boolean]
  | readonly ['context', click: ContextClick]
  | readonly ['reload'];

export function keepManners(tell: (...message: Manners) => void): void {
  /** Has the page's own listeners decide first, also those that it adds to the window later. */
  const lastly = <E extends keyof WindowEventMap>(type: E, judge: (event: WindowEventMap[E]) => void) => {
    const goLast = () => {
      window.removeEventListener(type, judge);
      window.addEventListener(type, judge);
    };
    window.addEventListener(type, goLast, true);
  };

  // Windows that pages open and links that lead elsewhere are the main process's business. One click leads to one address.
  const clickMs = 500;
  let leftAt = Number.NEGATIVE_INFINITY;
  const leave = (address: string) => {
    const url = URL.parse(address, location.href);
    if (!url) return;
    const followed = navigator.userActivation.isActive && performance.now() - leftAt > clickMs;
    if (followed) leftAt = performance.now();
    tell('leave', url.href, followed);
  };
  window.open = (address = '') => {
    leave(String(address));
    return null;
  };
  const linkAt = (event: Event) => {
    const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement && element.href !== '');
    return link instanceof HTMLAnchorElement ? link : undefined;
  };
  const follow = (event: MouseEvent) => {
    const link = linkAt(event);
    if (!link || event.defaultPrevented || event.button > 1 || link.download) return;
    const opensWindow =
      event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || !['', '_self'].includes(link.target);
    const [thisDocument] = location.href.split('#', 1);
    if (link.href.startsWith(`${thisDocument}#`) && !opensWindow) return;
    event.preventDefault();
    leave(link.href);
  };
  lastly('click', follow);
  lastly('auxclick', follow);

  // Else the browser opens what is dropped in a window of its own.
  const refuse = (event: DragEvent) => {
    const [target] = event.composedPath();
    if (event.defaultPrevented || !event.dataTransfer) return;
    const takesFiles = target instanceof HTMLInputElement && target.type === 'file';
    const takesText = target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
    if (event.dataTransfer.types.includes('Files') ? takesFiles : takesText && !takesFiles) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  lastly('dragover', refuse);
  lastly('drop', refuse);

  // New windows and tabs, printing, saving, history and the like.
  const isMac = navigator.platform.startsWith('Mac');
  const browserKeys = isMac ? 'dnopstuy' : 'dhjnopstu';
  lastly('keydown', (event) => {
    const key = event.key.toLowerCase();
    const isCommand = (isMac ? event.metaKey : event.ctrlKey) && !event.altKey;
    const reloads = event.key === 'F5' || (isCommand && key === 'r');
    if (event.defaultPrevented || !(reloads || (isCommand && key.length === 1 && browserKeys.includes(key)))) return;
    event.preventDefault();
    if (reloads && !event.repeat) tell('reload');
  });

  lastly('contextmenu', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    const path = event.composedPath();
    const [target] = path;
    const link = linkAt(event);
    const media = path.find((element) => element instanceof HTMLImageElement || element instanceof HTMLMediaElement);
    const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : undefined;
    const isEditable = field
      ? !field.readOnly && !field.disabled
      : target instanceof HTMLElement && target.isContentEditable;
    const inField = field?.selectionStart != null && field.selectionEnd != null && field.type !== 'password';
    const selection = inField
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : String(getSelection() ?? '');
    tell('context', {
      x: event.clientX,
      y: event.clientY,
      selection,
      isEditable,
      canUndo: document.queryCommandEnabled('undo'),
      canRedo: document.queryCommandEnabled('redo'),
      ...(link && { link: { address: link.href, text: link.textContent?.trim() ?? '' } }),
      ...(media && {
        media: {
          kind: media instanceof HTMLImageElement ? 'image' : media instanceof HTMLVideoElement ? 'video' : 'audio',
          address: media.currentSrc,
        },
      }),
    });
  });
}
