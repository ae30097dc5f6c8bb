// Ends the application and starts it again.

import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Host, Window } from '../host/index.ts';

/**
 * `args` are those of the new start; the window to `keep` stays meanwhile. With a development server for the pages, its starter watches a file in the temporary
 * folder and starts us again.
 */
export async function relaunch(
  host: Pick<Host, 'quit'>,
  args: readonly string[],
  keep?: Window,
  developmentServer?: string,
): Promise<void> {
  if (!developmentServer) return host.quit(args, keep);
  try {
    writeFileSync(join(tmpdir(), 'quorvane-dev-relaunch'), String(Date.now()));
  } catch {
    // Then the developer starts it by hand.
  }
  return host.quit();
}
