/*
 * Runs the reports about a workflow run against real files in temporary folders: the table of
 * facts, the diagnostic package with its readme and log lines, and the export that people start
 * from a page. The tests of the package and the export share one failed trace and one workflow.
 * Both of these carry the same secret, so a text that skips the masking shows up in the package.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { entriesOf } from '../../../base/files/zip.ts';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import type { RunTrace } from '../../../core/telemetry/traces/runTrace.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { buildDiagnosticReadme, buildDiagnosticZip, pickRunLogLines } from './diagnostics.ts';
import { registerRunExport } from './exportRun.ts';
import { buildRunFactsTable } from './runFacts.ts';

test('the facts of a run tell each step’s result and files', () => {
  // An empty list of files and a missing one differ: the second fact says that no files were
  // written, the third says nothing about files.
  const facts = [
    { name: '收集', done: true, outputChars: 12, files: ['a.md', 'b.md'] },
    { name: '核对', done: false, outputChars: 0, files: [] },
    { name: '总结', done: true, outputChars: 0 },
  ];
  assert.equal(
    buildRunFactsTable(facts),
    [
      '【本次运行事实表】（系统根据运行记录生成）',
      '1. 「收集」：已完成；产出 12 字；写出的文件：a.md、b.md',
      '2. 「核对」：未执行；没有产出；没有写出文件',
      '3. 「总结」：已完成；没有产出',
    ].join('\n'),
  );
  assert.equal(buildRunFactsTable([]), '');
});

/** Looks like no secret, and JSON writes it in another way. */
const secret = 'pa"ss\\wörd';
const trace: RunTrace = {
  ...{ runId: 'run-7', workflowId: 'w', status: 'failed', startedAt: Date.UTC(2026, 0, 2, 3, 4), seatEvents: [] },
  totals: { tokensIn: 3, tokensOut: 4, costCny: 0.5, durationMs: 62_000 },
  error: `login with ${secret} failed`,
  nodes: {
    a: {
      ...{ nodeId: 'a', name: '收集', type: 'llm_call' },
      attempts: [{ startedAt: 0, durationMs: 5, status: 'failed', costCny: 0.5, prompt: `use ${secret}` }],
    },
  },
};
const workflow: WorkflowDefinition = {
  ...{ id: 'w', name: '周报', version: 1 },
  nodes: [{ id: 'a', type: 'llm_call', next: [], config: { goal: secret } }],
};

/**
 * One JSON object per line, as the log readers under test take it.
 */
function logOf(lines: readonly object[]): string {
  const file = join(mkdtempSync(join(tmpdir(), 'run-log-')), 'app.log');
  writeFileSync(file, lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
  return file;
}

test('the exported package tells what went wrong, and holds no configured secret', async () => {
  // Here the secret is JSON within JSON, so its quote and backslashes are escaped twice. The line
  // of run-8 must not get into the package.
  const logFile = logOf([{ runId: 'run-7', data: JSON.stringify({ secret }) }, { runId: 'run-8' }]);
  const meta = { appVersion: '1', platform: 'linux' };
  // The path "/gone" does not exist; a missing log file must not keep the package from being
  // built.
  const zip = await buildDiagnosticZip({ trace, workflow, logFiles: ['/gone', logFile], meta, secrets: [secret] });
  const texts = new Map(entriesOf(zip).map(({ path, read }) => [path, String(read())]));
  assert.deepEqual([...texts.keys()], ['analysis.json', 'logs.txt', 'README.txt', 'trace.json', 'workflow.json']);
  // Looks for the tail only, because escaping changes the quote and the backslashes before it but
  // leaves "wörd" as it is. A search for the whole secret would miss an escaped copy.
  assert.ok(![...texts.values()].some((text) => text.includes('wörd')));
  assert.match(
    texts.get('README.txt') ?? '',
    /run-7[\s\S]*failed — login with \*\*\* failed[\s\S]*1m 2s[\s\S]*失败的节点: 收集/,
  );
  // Without flags the dot stops at a line break and the dollar sign matches only the very end, so
  // this also proves that there is just one line.
  assert.match(texts.get('logs.txt') ?? '', /^\{"runId":"run-7".*$/);
});

test('a quiet run has neither failed, slow nor dear steps', () => {
  const readme = buildDiagnosticReadme({ ...trace, nodes: {} }, { platform: 'linux' });
  assert.match(readme, /失败的节点: -\n慢节点: -\n最贵的节点: -\n/);
});

test('of a long log the newest whole lines stay', async () => {
  const file = logOf([1, 2, 3].map((place) => ({ runId: 'r', place })));
  // Each line has 23 characters. Two with a break between them make 47 and fit into 50; three
  // would make 71, so the oldest is dropped whole.
  assert.equal(await pickRunLogLines([file], 'r', 50), '{"runId":"r","place":2}\n{"runId":"r","place":3}');
  assert.equal(await pickRunLogLines([file], 'other'), '');
});

test('people choose where the package goes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'run-export-'));
  const { registry, ask } = openRegistry();
  const saved: (string | undefined)[] = [];
  registerRunExport(registry, {
    ...{ logFiles: [], meta: { platform: 'linux' }, findWorkflow: () => workflow, log: silentLog, secrets: () => [] },
    runTraces: () => ({ load: async (runId) => (runId === 'run-7' ? trace : undefined) }),
    async saveDialog({ at }) {
      saved.push(at);
      // The first call picks a file and later ones pick nothing, which the second export below
      // reports as canceled.
      return saved.length > 1 ? [] : [join(folder, 'run.zip')];
    },
  });
  const exported = await ask('WORKFLOW_RUN_EXPORT_DIAG', { runId: 'run-7' });
  assert.ok(exported.ok && readFileSync(exported.filePath).length === exported.bytes);
  // The proposed name carries the start of the trace; month 0 of Date.UTC appears as 01.
  assert.match(saved[0] ?? '', /quorvane-run-2026-01-02-03-04\.zip$/);
  assert.deepEqual(await ask('WORKFLOW_RUN_EXPORT_DIAG', { runId: 'run-7' }), { ok: false, canceled: true });
  await assert.rejects(ask('WORKFLOW_RUN_EXPORT_DIAG', { runId: 'gone' }), { code: 'RUN_TRACE_MISSING' });
});
