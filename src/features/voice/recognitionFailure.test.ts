/*
 * Checks which failures lead to the offer of a model, which to a plain message and which to no
 * notice.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildLocalFailure } from './recognitionFailure.ts';

const model = (id: string, installed: boolean) => ({ id, installed, label: id, sizeMb: 9 });
const models = [model('small', true), model('base', false)];

test('a missing model is offered, other failures are told', () => {
  // The capitals and the line break are deliberate: `not.*cached` matches this text only with its
  // flags `i` and `s`.
  const missing = { unavailable: true, error: 'Model is NOT yet\ncached' };
  const notice = buildLocalFailure(missing, models);
  assert.ok(notice && 'modelId' in notice);
  assert.deepEqual([notice.modelId, notice.modelSizeMb], ['base', 9]);
  assert.equal(buildLocalFailure(missing, [model('small', true)]), undefined);
  assert.equal(buildLocalFailure({ unavailable: true, error: 'out of memory' }, models), undefined);
  assert.deepEqual(buildLocalFailure({ error: '没听清' }, models), { ok: false, message: '没听清' });
  assert.deepEqual(buildLocalFailure({}, models), { ok: false, message: '语音识别失败' });
});
