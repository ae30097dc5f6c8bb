// Ends the application and starts it again.

import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Host } from '../host/index.ts';

/**
 * `args` are those of the new start. With a development server for the pages, its starter watches a file in the temporary
 * folder and starts us again.
 */
export async function relaunch(
  host: Pick<Host, 'quit'>,
  args: readonly string[],
  developmentServer?: string,
): Promise<void> {
  if (!developmentServer) return host.quit(args);
  try {
    writeFileSync(join(tmpdir(), 'quorvane-dev-relaunch'), String(Date.now()));
  } catch {
    // Then the developer starts it by hand.
  }
  return host.quit();
}
