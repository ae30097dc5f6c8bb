/*
 * Lets the wrapped rules fail after one good answer and checks what steady gives then: the
 * remembered decision for a name asked before, an empty one for a name not yet asked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { type CompanyDecision, noCompany, steady } from './companyRules.ts';

test('rules that can’t be read leave the last answer in force, each matter its own', () => {
  let decide = (name: string): CompanyDecision => ({ value: `${name} decided` });
  const company = steady({ ...noCompany, decisionOn: (name) => decide(name) }, silentLog);
  const answers = () => [company.decisionOn('instructions').value, company.decisionOn('closedTools').value];
  // Only this name gets a remembered answer.
  company.decisionOn('instructions');
  decide = () => {
    throw new Error('locked');
  };
  assert.deepEqual(answers(), ['instructions decided', undefined]);
});
