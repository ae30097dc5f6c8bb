/*
 * Checks which messages classifyEngineStartFailure takes for a failed start of the engine, and
 * with which cause and system code. What blockedStartGuidance writes is fed back in, so the two
 * must keep agreeing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { blockedStartGuidance, classifyEngineStartFailure } from './engineStart.ts';
import { IPC_META_SENTINEL } from './ipcMeta.ts';

/**
 * Holds all fixed parts of the first crash marker. Text appended to it can refine the cause or, as
 * with a refused API key, rule out a failed start.
 */
const crash = 'quorvane-agent 启动失败 (退出码 1)：';

// E2BIG has no cause of its own, so that row begins as 'crash' until "disk full" turns it into
// 'disk'.
for (const [text, cause, sysCode] of [
  ['', undefined],
  ['请输入名称', undefined],
  ['spawn ffmpeg ENOENT', undefined],
  ['spawn UNKNOWN', 'blocked', 'UNKNOWN'],
  ['spawn /opt/quorvane/bin/quorvane-agent ENOENT', 'missing_files', 'ENOENT'],
  ['spawn C:\\Users\\李 雷\\quorvane-agent.exe EACCES', 'permission', 'EACCES'],
  ['spawn quorvane-agent E2BIG: disk full', 'disk', 'E2BIG'],
  ['Quorvane 运行时缺失，当前安装无法启动单聊。\n\n', 'missing_files', 'UNKNOWN'],
  ['智能引擎启动失败，正在自动修复…', 'crash', 'UNKNOWN'],
  [crash, 'crash', 'UNKNOWN'],
  [`${crash}WinError 225 contains a virus`, 'blocked', 'UNKNOWN'],
  [`${crash}address already in use`, 'conflict', 'UNKNOWN'],
  [`${crash}BILLING_INSUFFICIENT_BALANCE`, undefined],
  [`${crash}Incorrect API key provided`, undefined],
] as const) {
  test(`"${text}" ${cause ? `is a failed start: ${cause}` : 'is no failed start'}`, () => {
    const failure = classifyEngineStartFailure({ message: text });
    assert.deepEqual([failure?.cause, failure?.sysCode], [cause, sysCode]);
  });
}

test('a block is recognised from what people were told about it', () => {
  for (const kind of ['app_control', 'antivirus', 'unknown'] as const) {
    const guidance = blockedStartGuidance(kind, '%LOCALAPPDATA%\\Quorvane');
    const expected = { cause: 'blocked', sysCode: 'UNKNOWN', blockKind: kind, guidance, detail: guidance };
    assert.deepEqual(classifyEngineStartFailure(guidance), expected);
  }
});

test('an error that came back from a page is judged by its source, and shown as it was', () => {
  // The crash text stands only in the metadata, so it decides the cause while the detail stays the
  // visible line.
  const meta = JSON.stringify({ channel: 'chat', sourceMessage: crash });
  const failure = classifyEngineStartFailure(`Something went wrong\n${IPC_META_SENTINEL}${meta}`);
  assert.deepEqual([failure?.cause, failure?.detail], ['crash', 'Something went wrong']);
});
