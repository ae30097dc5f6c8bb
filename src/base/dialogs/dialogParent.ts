// Every question to the user goes through `askUser`: it appears over a window that the user can see, never behind a
// hidden one.

import type { Host, Off, Question, Window } from '../../host/index.ts';

type MainWindow = () => Window | undefined;

let ask: Host['ask'] | undefined;
let mainWindow: MainWindow = () => undefined;

/** Start-up hands in the host and where to find the main window. */
export function installDialogParentGuard(host: Pick<Host, 'ask'>, resolveMainWindow: MainWindow): Off {
  ask = (question) => host.ask(question);
  mainWindow = resolveMainWindow;
  return () => {
    ask = undefined;
    mainWindow = () => undefined;
  };
}

/** Gives the index of the chosen button. Without a host nobody can answer, which counts as cancelling. */
export async function askUser(question: Question): Promise<number> {
  if (!ask) return question.cancel ?? question.buttons.length - 1;
  const { parent: requested, ...rest } = question;
  const parent = await resolveDialogParent(requested, mainWindow);
  return ask({ ...rest, ...(parent && { parent }) });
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
