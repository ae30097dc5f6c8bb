/*
 * Runs `allowConnector` on a task in a temporary store and compares the task's connectors
 * afterwards. The three rows cover no choice, a choice that lacks the connector and one that has
 * it already. No chat is found, so only the task's side is at work.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { storeWith } from '../tasks/testing/tasks.ts';
import { allowConnector } from './allowConnector.ts';

for (const [chosen, then] of [
  [undefined, undefined],
  [['mail'], ['mail', 'crm']],
  [['crm'], ['crm']],
] as const) {
  test(`a task with ${chosen ?? 'all connectors'} gets one more: ${then ?? 'it has them all'}`, async () => {
    const root = mkdtempSync(join(tmpdir(), 'allow-connector-'));
    const { tasks, workspaceId, departmentId } = storeWith({ accountPath: (...names) => join(root, ...names) }, 1);
    const taskId = tasks.listWorkspaces()[0]?.departments[0]?.tasks[0]?.id ?? assert.fail();
    // Without a choice nothing is set: `connectorIds` must stay undefined, as a list of one would
    // take the other connectors away.
    if (chosen) tasks.setTaskRunSettings(workspaceId, departmentId, taskId, { connectorIds: chosen });
    const conversations = { findByTaskId: async () => undefined, update: async () => assert.fail() };
    await allowConnector({ conversations, log: silentLog, tasks }, taskId, 'crm');
    assert.deepEqual(tasks.findTaskLocation(taskId)?.task.connectorIds, then);
  });
}
