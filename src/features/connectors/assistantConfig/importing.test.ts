import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { ExecPolicy } from '../../../core/approvals/rules/inForce.ts';
import { Governance } from '../../../core/governance/governance.ts';
import { type AssistantImportNeeds, type ImportItem, importItems } from './importing.ts';

interface Connector {
  readonly id: string;
}
const item = (id: string, fields: Partial<ImportItem<Connector>>): ImportItem<Connector> => ({
  id,
  title: id,
  sourceLabel: 'Claude Code',
  kind: 'command-rule',
  importable: true,
  ...fields,
});

function open(items: readonly ImportItem<Connector>[], changes: Partial<AssistantImportNeeds<Connector>> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'import-'));
  const saved: Connector[] = [];
  const execPolicy = new ExecPolicy({
    scope: { accountPath: (name = '') => join(folder, name) },
    governance: new Governance(),
  });
  const instructionsPath = join(folder, 'global-instructions.md');
  const needs: AssistantImportNeeds<Connector> = {
    scanAssistantConfigs: () => ({ files: [], items }),
    connectors: () => ({ list: () => [], save: (connector) => saved.push(connector) }),
    execPolicy,
    globalInstructionsPath: () => instructionsPath,
    log: silentLog,
    ...changes,
  };
  const run = async (...ids: unknown[]) =>
    (await importItems(needs, ids)).map(({ status, message = '' }) => `${status} ${message}`.trim());
  return { run, saved, execPolicy, instructionsPath };
}

test('a ban and a permission are taken over once', async () => {
  const { run, execPolicy } = open([
    item('deny', { rule: { prefix: ['git', 'push'], decision: 'deny' } }),
    item('allow', { rule: { prefix: ['npm', 'test'], decision: 'allow' } }),
    item('broad', { rule: { prefix: ['git'], decision: 'allow' } }),
  ]);
  const [denied, allowed, broad = ''] = await run('deny', 'allow', 'broad');
  assert.deepEqual([denied, allowed], ['imported', 'imported']);
  assert.match(broad, /^failed 「git」太宽泛/);
  assert.deepEqual(await run('deny', 'allow'), Array(2).fill('skipped 本机已有相同的命令规则'));
  assert.deepEqual(
    execPolicy.rulesEverywhere().map(({ pattern, decision }) => [pattern.join(' '), decision]),
    [
      ['git push', 'forbidden'],
      ['npm test', 'allow'],
    ],
  );
});

test('instructions are added behind what people wrote themselves, once', async () => {
  const { run, instructionsPath } = open([item('text', { kind: 'instructions', instructions: 'Answer briefly.' })]);
  writeFileSync(instructionsPath, 'My own');
  assert.deepEqual(await run('text', 'text'), ['imported', 'skipped 个人全局说明里已有相同内容']);
  const whole = 'My own\n\n<!-- imported-from: Claude Code -->\nAnswer briefly.\n';
  assert.equal(readFileSync(instructionsPath, 'utf8'), whole);
});

test('instructions that can not be read now are not written over, and the other items still come', async () => {
  const rule = { prefix: ['git', 'push'], decision: 'deny' };
  const { run, instructionsPath } = open([
    item('text', { kind: 'instructions', instructions: 'x' }),
    item('deny', { rule }),
  ]);
  mkdirSync(instructionsPath);
  const [first = '', second] = await run('text', 'deny');
  assert.match(first, /^failed /);
  assert.equal(second, 'imported');
});

test('a connector whose secrets are missing says so; what the fresh scan does not show is refused', async () => {
  const connector = { id: 'crm' };
  const { run, saved } = open([
    item('crm', { kind: 'connector', connector, secretsToFill: ['API_KEY', 'TOKEN'] }),
    item('odd', { importable: false, reason: '无法识别' }),
  ]);
  assert.deepEqual(await run('crm', 'odd', 'gone', 5), [
    'imported 已导入但暂未启用：请在「连接器」里补填 API_KEY, TOKEN 后启用',
    'skipped 无法识别',
    'failed 来源配置已变化，请重新扫描',
  ]);
  assert.deepEqual(saved, [connector]);
  const early = open([item('crm', { kind: 'connector', connector })], { connectors: () => undefined });
  assert.deepEqual(await early.run('crm'), ['failed 连接器服务尚未就绪，请稍后再试']);
});
