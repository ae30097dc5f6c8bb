// What it takes of the main thread to record one chat message.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { median } from '../../../base/median.ts';
import { openTelemetryClient } from './client.ts';

const TASKS = 500;

/**
 * Runs against a real database in a temporary directory. The median keeps a few slow rounds, such
 * as the first ones, from deciding the result.
 */
export function benchTaskRecords() {
  const directory = mkdtempSync(join(tmpdir(), 'tasks-bench-'));
  const client = openTelemetryClient({
    directory,
    source: { environment: 'bench', appVersion: '', os: '', edition: '' },
    baseUrl: () => '',
    identity: () => ({ userId: 'ann', orgId: null, token: '' }),
  });
  const times = Array.from({ length: TASKS }, (_, index) => {
    const startedAt = performance.now();
    // Each index is a request id of its own, so every round records a new task from beginning to
    // end.
    client.finish(client.begin({ scope: 'chat', requestId: String(index) }), 'success');
    return performance.now() - startedAt;
  });
  // Closes the database before its directory is deleted; some systems refuse to remove files that
  // are still open.
  client.stop();
  rmSync(directory, { recursive: true });
  return { name: 'record of a chat message as a task', value: median(times), unit: 'ms', atMost: 1 };
}
