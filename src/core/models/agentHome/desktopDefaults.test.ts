/*
 * Runs the functions that fill in desktop settings against small configurations in homes of their
 * own, and compares the resulting text to the letter, comments and indentation included. A table
 * covers single runs and their repetition. A second group puts a replaced default back and expects
 * it to survive, which relies on the marker kept in the home between the two calls. The last test
 * follows the cap on tool output from refusal through setting to removal.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { agentConfigPath } from './configFile.ts';
import {
  ensureQuorvaneBackgroundReviewDefaults,
  ensureQuorvaneBrowserDefaults,
  ensureQuorvaneCompressionThreshold,
  ensureQuorvaneCronCleanDelivery,
  ensureQuorvaneDelegationConcurrencyFromEnv,
  ensureQuorvaneDesktopMaxTurns,
  ensureQuorvaneRunBudget,
  ensureQuorvaneToolMaxOutputChars,
  ensureQuorvaneToolOutputDefaults,
  readQuorvaneToolMaxOutputChars,
} from './desktopDefaults.ts';
import { agentHome, configOf } from './testing/homes.ts';

type Ensure = (home: string) => boolean;

const turns: Ensure = (home) => ensureQuorvaneDesktopMaxTurns(home, 200);
const budget: Ensure = (home) => ensureQuorvaneRunBudget(home, 1500);
const threshold: Ensure = (home) => ensureQuorvaneCompressionThreshold(home);

/**
 * Equal texts mean that nothing may be written. For turns, 500 gives way as the agent's own
 * default and "many" as no number, while `agent: {}` stays because replaceOnce skips sections kept
 * on one line. The budget doesn't take that path, so it does edit such a section. For threshold,
 * 0.6 is a valid share and stays, but 1.5 is not below 1 and becomes 0.8.
 */
const cases: readonly [ensure: Ensure, before: string, after: string][] = [
  [budget, '', 'agent:\n  run_budget_seconds: 1500\n'],
  [budget, 'agent: {run_budget_seconds: 0}\n', 'agent: {run_budget_seconds: 1500}\n'],
  [budget, 'agent:\n    run_budget_seconds: 60\n', 'agent:\n    run_budget_seconds: 60\n'],
  [turns, 'agent:\n    max_turns: 500 # mine\n', 'agent:\n    max_turns: 200 # mine\n'],
  [turns, 'agent:\n  max_turns: many\n', 'agent:\n  max_turns: 200\n'],
  [turns, 'agent: {}\n', 'agent: {}\n'],
  [threshold, 'compression:\n  threshold: 0.5\n', 'compression:\n  threshold: 0.8\n'],
  [threshold, 'compression:\n  threshold: 0.6\n', 'compression:\n  threshold: 0.6\n'],
  [threshold, 'compression:\n  threshold: 1.5\n', 'compression:\n  threshold: 0.8\n'],
  [ensureQuorvaneCronCleanDelivery, 'cron:\n  wrap_response: TRUE\n', 'cron:\n  wrap_response: false\n'],
  [ensureQuorvaneCronCleanDelivery, 'cron:\n  wrap_response: no\n', 'cron:\n  wrap_response: no\n'],
  [
    ensureQuorvaneBackgroundReviewDefaults,
    'memory:\n  nudge_interval: 5\n',
    'memory:\n  nudge_interval: 5\nskills:\n  creation_nudge_interval: 0\n',
  ],
  [
    ensureQuorvaneBrowserDefaults,
    'browser: {}\n',
    'browser:\n  cloud_provider: local\n  profiles:\n    default:\n      headless: false\n',
  ],
  [ensureQuorvaneBrowserDefaults, 'browser: off\n', 'browser: off\n'],
  [
    ensureQuorvaneBrowserDefaults,
    'browser:\n  cloud_provider: mine\n  profiles:\n    default:\n      headless: true\n',
    'browser:\n  cloud_provider: mine\n  profiles:\n    default:\n      headless: true\n',
  ],
  [
    ensureQuorvaneDelegationConcurrencyFromEnv,
    'delegation:\n  max_concurrent_children: 3\n  depth: 1\n',
    'delegation:\n  depth: 1\n',
  ],
  [
    ensureQuorvaneToolOutputDefaults,
    'tools:\n  turn_budget_chars: 9\n',
    'tools:\n  turn_budget_chars: 9\n  result_size_chars: 40000\n  preview_size_chars: 2000\n',
  ],
];

for (const [ensure, before, after] of cases) {
  test(`${JSON.stringify(before)} starts as ${JSON.stringify(after)}`, () => {
    const home = agentHome(before);
    // The return value must tell whether the file changed, so it is derived from the two texts.
    assert.equal(ensure(home), before !== after);
    assert.equal(configOf(home), after);
    // A second run has to find nothing left to do, or settings would be rewritten at every start.
    assert.equal(ensure(home), false);
  });
}

// These values are the agent's own defaults, which are replaced or removed the first time only.
for (const [ensure, config] of [
  [turns, 'agent:\n  max_turns: 500\n'],
  [threshold, 'compression:\n  threshold: 0.5\n'],
  [ensureQuorvaneDelegationConcurrencyFromEnv, 'delegation:\n  max_concurrent_children: 3\n'],
] as const) {
  test(`a user who goes back to ${JSON.stringify(config)} keeps it`, () => {
    const home = agentHome(config);
    assert.equal(ensure(home), true);
    // Writing the file directly leaves the marker from the first call in place, so the default now
    // counts as the user's choice.
    writeFileSync(agentConfigPath(home), config);
    assert.equal(ensure(home), false);
    assert.equal(configOf(home), config);
  });
}

test('a cap on tool answers keeps within its bounds and can be lifted', () => {
  const home = agentHome('a: 1\n');
  // 499 is under the minimum of 500, 50000 is not below the hard cap, and 600.5 is not whole.
  for (const chars of [499, 50_000, 600.5]) assert.equal(ensureQuorvaneToolMaxOutputChars(home, chars), false);
  assert.equal(ensureQuorvaneToolMaxOutputChars(home, 49_999), true);
  assert.equal(readQuorvaneToolMaxOutputChars(home), 49_999);
  // Lifting the cap empties the tools section, which then goes too, so the file ends as it began.
  assert.equal(ensureQuorvaneToolMaxOutputChars(home, undefined), true);
  assert.equal(configOf(home), 'a: 1\n');
});
