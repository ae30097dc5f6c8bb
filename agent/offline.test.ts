/*
 * Starts the agent with the offline switch on and an address outside, then checks the refusal
 * twice: in the failure that the chat gets, and in the log, whose anchored pattern admits exactly
 * one line.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { AgentProcess, emptyFolder } from './testing/agentProcess.ts';

test('in the offline edition a model outside the company’s network is refused at once', async () => {
  const logFile = join(emptyFolder(), 'refused.log');
  const environment = { QUORVANE_OFFLINE: '1', QUORVANE_OFFLINE_EGRESS_LOG: logFile };
  await using agent = new AgentProcess({ address: 'https://models.example/v1', environment });
  const { failure } = await agent.say('Hello');
  assert.match(JSON.stringify(failure), /offline edition/);
  assert.match(readFileSync(logFile, 'utf8'), /^\S+\tfetch\tmodels\.example\n$/);
});
