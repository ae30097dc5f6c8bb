import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { installDialogParentGuard } from '../../base/dialogs/dialogParent.ts';
import { audit, listAudit, openAuditTrail } from '../../base/log/auditTrail.ts';
import type { Host, Window } from '../../host/index.ts';
import { exportAudit } from './auditExport.ts';
import { auditActionLabel, auditReasonLabel, auditSubjectLabel } from './auditLabels.ts';

for (const [action, subject, label] of [
  ['', '', '— / —'],
  ['admin-gate.computerUse', 'open_app', '被企业策略拦下的操作 / open_app'],
  ['constructor', 'x', '其它操作 / x'],
  ['model.combination.save', 'team', '修改多模型组合 / team'],
  ['删除单条消息', 'm1', '删除单条消息 / m1'],
  ['config.change', 'brain.profiles.a.model, brain.x , locale=ar', '修改设置 / AI 模型、语言'],
  ['config.change', 'unheard.of', '修改设置 / 其它设置'],
  ['config.change', ' , ', '修改设置 / ,'],
  ['approval.decision', 'forbidden:git-push', '审批决定 / 禁止规则「git-push」'],
  ['approval.decision', 'echo forbidden:git-push', '审批决定 / echo forbidden:git-push'],
] as const) {
  test(`"${action}" on "${subject}" reads ${label}`, () =>
    assert.equal(`${auditActionLabel(action)} / ${auditSubjectLabel(action, subject)}`, label));
}

test('rules that a reason names read like rules, wherever they stand', () => {
  const reason = 'terminal · x（forbidden:a），prompt:b, allow:c';
  assert.equal(auditReasonLabel(reason), 'terminal · x（禁止规则「a」），询问规则「b」, 允许规则「c」');
});

test('the trail goes where the person says, oldest first, and can do nothing in a spreadsheet', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'trail-'));
  let clock = 0;
  const close = openAuditTrail(join(folder, 'audit'), () => clock++);
  let chosen: readonly string[] = [];
  const host = { pick: async () => chosen } as unknown as Host;
  const forget = installDialogParentGuard(host, () => undefined);
  const save = (name?: string) => {
    chosen = name ? [join(folder, name)] : [];
    return exportAudit({} as Window);
  };
  audit({ actor: 'agent', action: 'approval.decision', result: 'deny', subject: '=cmd|"/c calc"', reason: 'first' });
  audit({ actor: 'user', action: 'keymap.change', subject: '-5' });
  assert.deepEqual(await save(), { ok: false, canceled: true });
  assert.equal((await save('trail.txt')).ok, true);
  const [heading, first, second] = readFileSync(join(folder, 'trail.txt'), 'utf8').split('\r\n');
  assert.equal(heading, '\ufeff时间,谁,操作,结果,对象,原因,会话');
  assert.equal(first, `1970-01-01T00:00:00.000Z,agent,审批决定,拒绝,"'=cmd|""/c calc""",first,`);
  assert.match(second ?? '', /,-5,—,$/);
  assert.equal((await save('trail.JSONL')).ok, true);
  assert.equal(readFileSync(join(folder, 'trail.JSONL'), 'utf8').trim().split('\n').length, 3);
  assert.equal((await save(join('audit', 'x.jsonl'))).ok, false);
  const exports = listAudit({ action: 'audit.export' });
  assert.deepEqual(
    exports.map(({ result }) => result),
    ['fail', 'ok', 'ok'],
  );
  forget();
  close();
});
