// Every question to the user goes through `askUser`, or `pickFiles` for files and folders: it appears over a window that the
// user can see, never behind a hidden one.

import type { FileQuestion, Host, Off, Question, Window } from '../../host/index.ts';

type MainWindow = () => Window | undefined;

let host: Pick<Host, 'ask' | 'pick'> | undefined;
let mainWindow: MainWindow = () => undefined;

/** Start-up hands in the host and where to find the main window. */
export function installDialogParentGuard(dialogs: Pick<Host, 'ask' | 'pick'>, resolveMainWindow: MainWindow): Off {
  host = dialogs;
  mainWindow = resolveMainWindow;
  return () => {
    host = undefined;
    mainWindow = () => undefined;
  };
}

/** Gives the index of the chosen button. Without a host nobody can answer, which counts as cancelling. */
export async function askUser(question: Question): Promise<number> {
  if (!host) return question.cancel ?? question.buttons.length - 1;
  return host.ask(await overVisibleWindow(question));
}

/** Gives the chosen paths; none when the user cancels. */
export async function pickFiles(question: FileQuestion): Promise<readonly string[]> {
  return host ? host.pick(await overVisibleWindow(question)) : [];
}

async function overVisibleWindow<Asked extends Question | FileQuestion>(question: Asked): Promise<Asked> {
  const { parent: requested, ...rest } = question;
  const parent = await resolveDialogParent(requested, mainWindow);
  return { ...rest, ...(parent && { parent }) } as Asked;
}

export function isUsableDialogParent(window: Window | undefined, main: Window | undefined): boolean {
  if (!window?.alive) return false;
  return window === main || window.state.visible;
}

/** The requested window if it can be seen, else the main window, which is brought to the front. */
export async function resolveDialogParent(
  requested: Window | undefined,
  resolveMainWindow: MainWindow,
): Promise<Window | undefined> {
  const main = resolveMainWindow();
  if (requested !== main && isUsableDialogParent(requested, main)) return requested;
  if (!main?.alive) return undefined;
  // A window that can't be brought forward still makes a better parent than none.
  await main.show().catch(() => {});
  return main;
}
