/*
 * Checks which tool calls enter the audit trail and in what form. Most tests call ExecutionAudit
 * directly, with a time or company rules of their own; the last one sends a message through a
 * whole chat. The entries are read back with listAudit, so each test needs a trail of its own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { listAudit, openAuditTrail } from '../../../../base/log/auditTrail.ts';
import { noCompany } from '../../../../core/accounts/companyRules.ts';
import { openChat } from '../testing/chat.ts';
import { ExecutionAudit } from './executionAudit.ts';

// A new directory before each test keeps the entries of one out of the lists of the next.
beforeEach(() => void openAuditTrail(mkdtempSync(join(tmpdir(), 'audit-'))));

const shell = { toolName: 'shell', toolInput: { command: 'ls' }, status: 'ok', conversationId: 'c' } as const;

test('the same call is told once within two seconds, with another outcome again', () => {
  const executionAudit = new ExecutionAudit({ company: noCompany });
  const record = (status: string, at: number) => executionAudit.recordToolExecution({ ...shell, status }, at);
  // At 1999 the same call is too recent, but "error" makes another key. At 2000 the distance is
  // exactly 2000 and no longer below the limit. At 1000 it is -1000, and a negative distance
  // doesn't count as a repeat.
  assert.deepEqual(
    // At the end the clock was set back.
    [record('ok', 0), record('ok', 1999), record('error', 1999), record('ok', 2000), record('ok', 1000)],
    [true, false, true, true, true],
  );
});

test('a refused call is told with where it ran and how long it took', () => {
  // 1234.6 is rounded to 1235 in the reason.
  const refused = { ...shell, status: 'denied', durationMs: 1234.6, channel: 'workflow', message: 'no' };
  new ExecutionAudit({ company: noCompany }).recordToolExecution(refused, 5);
  assert.deepEqual(listAudit(), [
    {
      at: 5,
      actor: 'agent',
      action: 'agent.exec.denied',
      result: 'deny',
      subject: 'shell: ls',
      reason: 'workflow · 1235ms · no',
      sessionId: 'c',
      source: 'agent',
    },
  ]);
});

// Chosen names match despite blanks around them, and a choice of nothing but blanks counts as
// none, so everything is recorded.
for (const [what, isEnabled, tools, recorded] of [
  ['switched off', false, undefined, []],
  ['without a choice of tools', true, undefined, ['shell', 'read_file']],
  ['with one chosen tool', true, [' shell '], ['shell']],
  ['with an empty choice', true, ['', ' '], ['shell', 'read_file']],
] as const) {
  test(`an audit that is ${what} records ${recorded.join(', ') || 'nothing'}`, () => {
    const executionAudit = new ExecutionAudit({
      company: { decisionOn: (name) => ({ value: name === 'audit.agentExecution' ? isEnabled : tools }) },
    });
    const isRecorded = (toolName: string) => executionAudit.recordToolExecution({ ...shell, toolName });
    // The empty tool name is refused in all four cases.
    assert.deepEqual(['shell', 'read_file', ''].filter(isRecorded), recorded);
  });
}

test('every tool call of a turn stands in the audit trail as it ended', async () => {
  // Two outputs contain "Permission denied", but only the user's refusal is told as denied; the
  // shell's own message is an ordinary error.
  const chat = await openChat((agent) => {
    for (const [id, output, isError] of [
      ['a', 'fine', false],
      ['b', 'Permission denied by the user. Nothing was done.', true],
      ['c', 'bash: x: Permission denied', true],
    ] as const) {
      agent.use(id, 'bash', { command: id });
      agent.emit('toolResult', { toolUseId: id, output, isError });
    }
    agent.end('Done.');
  });
  await chat.send('Go');
  const told = listAudit().map(({ action, subject, sessionId }) => [action, subject, sessionId === chat.id]);
  // The trail lists the newest entry first, so it is reversed to compare in the order of the
  // calls.
  assert.deepEqual(told.reverse(), [
    ['agent.exec.ok', 'bash: a', true],
    ['agent.exec.denied', 'bash: b', true],
    ['agent.exec.error', 'bash: c', true],
  ]);
});
