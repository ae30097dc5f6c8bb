/*
 * Runs the import from another assistant against real files in a temporary home. `open` writes
 * that assistant's settings, scans them once and hands back the ids; `run` imports ids and puts
 * each outcome into one line of status and message. The tests then look at the rules, connectors
 * or instructions that came of it, also on a second import and with files that can't be read.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { ExecPolicy } from '../../../core/approvals/rules/inForce.ts';
import { Governance } from '../../../core/governance/governance.ts';
import type { ConnectorDef } from '../definition/connectorDef.ts';
import { type AssistantImportNeeds, importItems, scanNow } from './importing.ts';

/** `rules` and `servers` stand in another assistant's settings. */
function open(settings: { readonly rules?: object; readonly servers?: object; readonly instructions?: string }) {
  const home = mkdtempSync(join(tmpdir(), 'import-'));
  mkdirSync(join(home, '.claude'));
  // `JSON.stringify` leaves out undefined values, so a test that gives no servers gets an empty
  // object, and its scan finds only what the test did set.
  writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers: settings.servers }));
  writeFileSync(join(home, '.claude', 'settings.json'), JSON.stringify({ permissions: settings.rules }));
  writeFileSync(join(home, '.claude', 'CLAUDE.md'), settings.instructions ?? '');
  const saved: ConnectorDef[] = [];
  // The rules are kept in the same temporary home, which is why a test can damage
  // `exec-policy.json` there.
  const execPolicy = new ExecPolicy({
    scope: { accountPath: (name = '') => join(home, name) },
    governance: new Governance(),
  });
  const instructionsPath = join(home, 'global-instructions.md');
  const needs: AssistantImportNeeds = {
    home,
    connectors: { list: () => saved.map((def) => ({ def })), save: (connector) => saved.push(connector) },
    execPolicy,
    globalInstructionsPath: () => instructionsPath,
    log: silentLog,
  };
  const run = (...ids: unknown[]) =>
    importItems(needs, ids).map(({ status, message = '' }) => `${status} ${message}`.trim());
  // Scanned once, before the test goes on, so the ids stay the same over several runs.
  const ids = scanNow(needs).items.map(({ id }) => id);
  return { home, run, ids, saved, execPolicy, instructionsPath };
}

test('a ban and a permission are taken over once', () => {
  const { run, ids, execPolicy } = open({
    rules: { deny: ['Bash(git push:*)'], allow: ['Bash(npm test)', 'Bash(git:*)'] },
  });
  // The ban comes first, then the permissions in their order. The last one would allow all of
  // `git`; it is refused, and so it is missing from the rules below.
  const [denied, allowed, broad = ''] = run(...ids);
  assert.deepEqual([denied, allowed], ['imported', 'imported 命令要运行脚本时，第一次仍会问你']);
  assert.match(broad, /^failed 「git」太宽泛/);
  // Only the two that were taken over are run again; now the rules already hold them.
  assert.deepEqual(run(...ids.slice(0, 2)), Array(2).fill('skipped 本机已有相同的命令规则'));
  assert.deepEqual(
    execPolicy.rulesEverywhere().map(({ pattern, decision }) => [pattern.join(' '), decision]),
    [
      ['git push', 'forbidden'],
      ['npm test', 'allow'],
    ],
  );
});

test('a ban does not take the place of rules that can not be read now', () => {
  const { run, ids, home } = open({ rules: { deny: ['Bash(git push)'] } });
  const path = join(home, 'exec-policy.json');
  writeFileSync(path, '{"rules": [{"id": "mine"');
  assert.deepEqual(run(...ids), ['failed 命令策略文件无法读取，已暂停生效']);
  // The damaged file must stay as it was, byte for byte, since people may still mend the rules in
  // it.
  assert.equal(readFileSync(path, 'utf8'), '{"rules": [{"id": "mine"');
});

test('instructions are added behind what people wrote themselves, once', () => {
  const { run, ids, instructionsPath } = open({ instructions: 'Answer briefly.\n\n' });
  writeFileSync(instructionsPath, 'My own');
  // The same id stands twice in one call, so the second must already see what the first has
  // written.
  assert.deepEqual(run(...ids, ...ids), ['imported', 'skipped 个人全局说明里已有相同内容']);
  assert.deepEqual(run(...ids), ['skipped 个人全局说明里已有相同内容']);
  // One blank line parts the people's own text from the import, a remark names the source, and the
  // blank lines at the end of the source shrink to a single line break.
  const whole = 'My own\n\n<!-- imported-from: Claude Code -->\nAnswer briefly.\n';
  assert.equal(readFileSync(instructionsPath, 'utf8'), whole);
});

test('instructions that can not be read now are not written over, and the other items still come', () => {
  const { run, ids, instructionsPath } = open({ instructions: 'x', rules: { deny: ['Bash(git push)'] } });
  // A folder in the place of the file makes reading fail in a way that differs from a missing
  // file, which would simply be written.
  mkdirSync(instructionsPath);
  // The results come in the order of the ids: the ban first, which is imported, and then the
  // instructions, which fail.
  const [second, first = ''] = run(...ids);
  assert.match(first, /^failed /);
  assert.equal(second, 'imported');
});

test('a connector whose secrets are missing says so, none replaces another, and unknown ids are refused', () => {
  const { run, ids, saved } = open({
    servers: { crm: { command: 'crm', env: { API_KEY: 'x', TOKEN: 'y' } }, CRM: { command: 'other' }, odd: {} },
  });
  // `crm` and `CRM` count as the same name, so the later one is skipped. Five ids go in and four
  // results come out: of the two unknown ones, only one gets an answer.
  assert.deepEqual(run(...ids, 'gone', 5), [
    'imported 已导入但暂未启用：请在「连接器」里补填 API_KEY, TOKEN 后启用',
    'skipped 已有同名的连接器',
    'skipped 既没有启动命令也没有地址，无法识别',
    'failed 来源配置已变化，请重新扫描',
  ]);
  // Saved, but turned off until people fill in the secrets that the message names.
  assert.deepEqual(
    saved.map(({ id, enabled }) => [id, enabled]),
    [['crm', false]],
  );
});
