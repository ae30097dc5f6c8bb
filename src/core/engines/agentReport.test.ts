/*
 * Feeds a fresh `AgentReport` in each test with ready notes or health answers, then checks its
 * getters or the listener that it calls. The order of the calls is what counts, since a later note
 * may replace what an earlier one left, keep it, or be passed over. The two fixtures have the
 * shape in which the report hands things out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { AgentReport } from './agentReport.ts';

const status = { sources: ['desktop-policy'], issues: [] };
const sandbox = { backend: 'bubblewrap', guarantees: { writeConfined: true }, degraded: [] };

test('a worker, which says nothing of the policy, keeps what the agent said', () => {
  const report = new AgentReport({ log: silentLog });
  report.noteAgentReady({ channel: 'engine', capabilities: ['policy_sync'], policyStatus: status }, 1);
  report.noteAgentReady({ channel: 'worker', capabilities: [] }, 2);
  assert.deepEqual(report.getAgentPolicyReport(), { at: 2, channel: 'worker', policySync: false, status });
  // An engine speaks for itself: when it names no status, the one kept until now is dropped.
  report.noteAgentReady({ channel: 'engine', capabilities: [] }, 3);
  assert.equal(report.getAgentPolicyReport()?.status, undefined);
});

test('the service tells of the sandbox until an agent does', () => {
  const report = new AgentReport({ log: silentLog });
  report.noteAgentSandboxFromHealth({ version: '1' });
  assert.equal(report.getAgentSandboxReport(), undefined);
  // Snake-case names come in, the mapped form comes out, and the absent `degraded` turns into an
  // empty list.
  report.noteAgentSandboxFromHealth({ sandbox: { backend: 'seatbelt', guarantees: { write_confined: true } } });
  assert.deepEqual(report.getAgentSandboxReport(), { ...sandbox, backend: 'seatbelt' });
  report.noteAgentReady({ channel: 'worker', capabilities: [], sandbox });
  assert.equal(report.getAgentSandboxReport()?.backend, 'seatbelt');
  report.noteAgentReady({ channel: 'engine', capabilities: [], sandbox });
  // Neither a later engine that is silent nor a health answer displaces what an engine has told.
  report.noteAgentReady({ channel: 'engine', capabilities: [] });
  report.noteAgentSandboxFromHealth({ sandbox: { backend: 'none' } });
  assert.deepEqual(report.getAgentSandboxReport(), sandbox);
});

test('policy synchronisation hears of every agent, and its failure is not the agent’s', () => {
  const heard: boolean[] = [];
  const onPolicySupport = (isSupported: boolean) => {
    // Noted before the throw; the second call is reached only because `noteAgentReady` catches the
    // error.
    heard.push(isSupported);
    throw new Error('not written');
  };
  const report = new AgentReport({ log: silentLog, onPolicySupport });
  report.noteAgentReady({ channel: 'engine', capabilities: ['policy_sync'] });
  report.noteAgentReady({ channel: 'worker', capabilities: [] });
  assert.deepEqual(heard, [true, false]);
});
