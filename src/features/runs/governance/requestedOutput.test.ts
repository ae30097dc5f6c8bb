/*
 * Checks which folders a request's wording claims for results, and which files in such a folder
 * count as a run's results. A table of requests drives one test per row and needs no disk. The
 * last test writes real files with set times, looks up earlier runs from a small in-memory record,
 * and passes the scope it gets from `requestedOutputScope` on to `runDeliverableNames`.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WorkflowRun } from '../../workflow/engine/run.ts';
import { requestedOutputDirs, requestedOutputScope, runDeliverableNames } from './requestedOutput.ts';

for (const [request, ...folders] of [
  ['写一份周报，保存到 /data/reports。', '/data/reports'],
  ['把 /data/in 里的表整理后保存到 /data/out/2026/，不要发出去', '/data/out/2026'],
  ['根据 /data/in/sales.xlsx 生成报告', ...[]],
  ['结果放在 ~/work/team/ 下；日志写到 "/data/my logs/run"', '/home/ann/work/team', '/data/my logs/run'],
  ['在 /srv/share/reports 目录下生成三个文件', '/srv/share/reports'],
  ['输出目录：/data/a/b', '/data/a/b'],
  ['把报告写到 /data/out/summary.md', '/data/out'],
  ['Save the summary to `/srv/team/reports` and read /srv/team/input', '/srv/team/reports'],
  ['写到 /data/out，但 /data/archive 只读', '/data/out'],
  ['读取 /data/in/a.csv 和 /data/in/b.csv', ...[]],
  ['保存到 C:\\Users\\ann\\work\\reports', 'C:\\Users\\ann\\work\\reports'],
  ['Lưu báo cáo vào thư mục /data/bao-cao/tuan', '/data/bao-cao/tuan'],
  ['Simpan laporan dalam folder /data/laporan/minggu', '/data/laporan/minggu'],
  ['احفظ التقرير في المجلد /data/reports/week', '/data/reports/week'],
  ['Upload it to https://example.com/reports/week', ...[]],
  // More than results lies there, or what runs by itself.
  ['保存到 / 或 /home 或 ~/', ...[]],
  ['保存到 /home/ann/Documents', ...[]],
  ['把配置写到 /etc/nginx/conf.d', ...[]],
  ['写到 ~/.config/autostart/app 和 ~/Library/LaunchAgents/x', ...[]],
  [`保存到 /data/x/workflow-runs/${'0a'.repeat(12)}`, ...[]],
] as const) {
  test(`${request} → ${folders.join(', ') || 'no folder'}`, () => {
    // The home is passed in, so `~/work/team/` becomes `/home/ann/work/team` on whatever machine
    // this runs.
    assert.deepEqual(requestedOutputDirs(request, '/home/ann'), folders);
  });
}

test('what earlier runs of the same work left in a named folder counts as a result, older files do not', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'results-'));
  for (const [name, seconds] of [
    ['old.md', 100],
    ['first.md', 300],
    ['second.md', 500],
  ] as const) {
    writeFileSync(join(folder, name), name);
    // `utimesSync` takes seconds while runs count milliseconds: 300 here is 300_000 there.
    utimesSync(join(folder, name), seconds, seconds);
  }
  // Run b goes on with a, so the earliest start is min(450_000, 400_000, 200_000) = 200_000.
  // `old.md` at 100_000 falls before it, the other two after.
  const runs: Record<string, Partial<WorkflowRun>> = {
    b: { id: 'wfrun_b', workflowId: 'w', startedAt: 400_000, rerunOf: { runId: 'a' } },
    a: { id: 'wfrun_a', workflowId: 'w', startedAt: 200_000 },
  };
  // Finds a run by its bare key as well as by its `wfrun_` id.
  const snapshots = { loadById: async (id: string) => runs[id.replace('wfrun_', '')] as WorkflowRun | undefined };
  const scope = await requestedOutputScope([folder], 450_000, snapshots, 'b');
  // The empty name is filtered out, and a folder that doesn't exist adds no names.
  assert.deepEqual((await runDeliverableNames(['', join(folder, 'none')], scope)).toSorted(), [
    'first.md',
    'second.md',
  ]);
});
