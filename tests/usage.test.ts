/*
 * Talks to an employee and checks what the application counts for it: tokens, cost, the budget
 * alert and an estimate. Each stage compares new totals with those of an earlier stage, so the
 * checks rely on growth and not on exact prices. One chat serves the whole test, and replies are
 * prepared in the cloud just before they are asked for.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { BudgetAlert, CostEstimate, TokenStats } from '../src/bridge/requests/usage.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication({ cloud: { pace: 5 } });
const { page, cloud, stop } = application;
const person = new Person(application);
after(stop);

test('people see what a chat took and cost, and are told once that their budget is reached', async () => {
  await person.signIn('ann@example.com');
  await page.run(`quorvane.modelsSetDefault({ provider: 'quorvane', model: 'quorvane-pro' })`);
  // The daily limit is so small that the first reply already exceeds it. The weekly and monthly
  // ones are zero and must not cause alerts of their own.
  await page.run(`quorvane.setTokenBudget({
    enabled: true, dailyLimitUSD: 0.000001, weeklyLimitUSD: 0, monthlyLimitUSD: 0 })`);
  // Listens before the first message, since the alert comes while the first reply is counted.
  await page.run('window.alerts = []; quorvane.onTokenBudgetAlert((alert) => { window.alerts.push(alert); })');
  const id = await person.openNewChat();
  // Sends one message, checks that the prepared text came back as the last line, and gives the
  // totals after it.
  const talk = async (text: string) => {
    await cloud.prepare({ text });
    await person.say('Hello');
    assert.equal((await person.linesOf(id)).at(-1), `general_assistant: ${text}`);
    return page.run<TokenStats>('quorvane.getTokenStats()');
  };
  const first = await talk('One');
  await page.until('window.alerts.length > 0');
  const second = await talk('Two');
  assert.ok(Number(second.byConversation[id]?.totalTokens) > first.total.totalTokens);
  assert.ok(second.today.estimatedCostUSD > first.today.estimatedCostUSD);
  assert.deepEqual(Object.keys(second.byModel), ['quorvane-pro']);
  const alerts = await page.run<readonly BudgetAlert[]>('window.alerts');
  // Two replies went over the limit, yet there is one alert. A second entry here would mean that
  // people are told again.
  assert.deepEqual(
    alerts.map(({ period }) => period),
    ['daily'],
  );

  await cloud.prepare({ calls: [{ tool: 'terminal', input: { command: 'rm -rf precious.txt' } }] });
  await person.say('Clean up');
  // The turn ends with the refusal, but the model was already asked for it, so the total must
  // still rise.
  await page.click('.approval [name=deny_abort]');
  await page.until(`quorvane.getTokenStats().then(({ total }) => total.totalTokens > ${second.total.totalTokens})`);

  // A reply that somebody stops in the middle is paid as far as it came.
  const before = await page.run<number>('quorvane.getTokenStats().then(({ total }) => total.tokensOut)');
  // 25,000 characters, long enough to be stopped on the way.
  await cloud.prepare({ text: 'word '.repeat(5000) });
  await person.say('Tell me everything');
  // More than 500 characters are about 100 words of "word ", so a good part of the reply has
  // arrived before Escape stops it.
  await page.until(`document.querySelector('.live .markdown')?.textContent.length > 500`);
  await page.press('Escape');
  await person.linesOf(id);
  // The part that arrived must be counted, by more than 100 tokens beyond the total from before.
  await page.until(`quorvane.getTokenStats().then(({ total }) => total.tokensOut > ${before + 100})`);

  const estimate = await page.run<CostEstimate>(
    `quorvane.estimateTokenCost({ shape: 'workflow', model: 'quorvane-pro', steps: 3 })`,
  );
  // The estimate is a real range: above zero, with its upper end over its lower one.
  assert.ok(estimate.lowCNY > 0 && estimate.highCNY > estimate.lowCNY);

  await page.run(`location.hash = '/data-board'`);
  await page.until(`document.querySelector('.usage-table a')`);
});
