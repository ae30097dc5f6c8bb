import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { flushCoalescedWritesSync } from '../../base/files/coalescedWrite.ts';
import { silentLog } from '../../base/log/log.ts';
import { emptyDevice } from '../../core/accounts/testing/homes.ts';
import { type DescriptionModel, ToolDescriptions } from './toolDescriptions.ts';

test('each description is translated once, and stays as it is without a model', async () => {
  const file = join(emptyDevice(), 'descriptions.json');
  const open = (model?: DescriptionModel) => new ToolDescriptions({ file, model: () => model, log: silentLog });
  const texts = ['Lists all tickets', '关闭工单', 'Closes a ticket'];
  assert.deepEqual(await open().translate(texts, 'zh-CN'), {});
  const asked: string[] = [];
  const known = await open(async ({ prompt }) => {
    asked.push(prompt);
    return '{"items": ["列出所有工单", "Closes a ticket"]}';
  }).translate(texts, 'zh-CN');
  assert.deepEqual([known, asked.length], [{ 'Lists all tickets': '列出所有工单' }, 1]);
  flushCoalescedWritesSync();
  assert.deepEqual(await open(() => assert.fail('asked again')).translate(texts.slice(0, 2), 'zh-CN'), known);
});
