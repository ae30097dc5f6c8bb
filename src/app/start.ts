// The start-up chain.
import type { Host } from '../host/index.ts';
import { createWindow } from './mainWindow/mainWindow.ts';

export async function start(host: Host): Promise<void> {
  await createWindow(host);
}
