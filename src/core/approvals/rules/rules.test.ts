/*
 * Pins down how command rules are matched, weighed against each other and validated. Small helpers
 * turn short texts into rules and call parts, and tables of cases feed them to the matcher, the
 * judge and the validator. Two of the tables show the two sides of matching: rules that forbid
 * catch disguised and unknown commands, while rules that allow refuse whatever goes beyond what
 * was allowed. The cases share no changing state, so their order doesn't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { evaluateExecPolicy, policyFor } from './judge.ts';
import { expandBraces, ruleMatchesCommand } from './match.ts';
import type { ExecPolicyDecision, ExecPolicyRule } from './rule.ts';
import { validateExecPolicyRules } from './validate.ts';

/**
 * Splits at blanks, and a word with "|" becomes a list of alternatives: "npm run|exec build" gives
 * ['npm', ['run', 'exec'], 'build']. The id defaults to the text, so assertions can name a rule by
 * its words.
 */
const rule = (decision: ExecPolicyDecision, text: string, id = text): ExecPolicyRule => ({
  id,
  decision,
  pattern: text.split(' ').map((word) => (word.includes('|') ? word.split('|') : word)),
});
const command = (text: string) => ({ category: 'command', text });

test('the strictest rule decides, the first of equals is named, and every asking rule is listed', () => {
  const rules = [
    rule('prompt', 'git'),
    rule('prompt', 'npm'),
    rule('forbidden', 'git push'),
    rule('forbidden', 'git', 'b'),
  ];
  const refused = evaluateExecPolicy('npm test && git push', rules);
  assert.deepEqual([refused.decision, refused.rule?.id, refused.segment], ['forbidden', 'git push', 'git push']);
  // "npm test" did meet an asking rule, but the list of those is given only when the decision is
  // "prompt".
  assert.equal(refused.promptRules, undefined);
  const asked = evaluateExecPolicy('npm test && git pull', rules.slice(0, 2));
  assert.deepEqual([asked.decision, asked.segment], ['prompt', 'npm test']);
  // The order follows the command and not the rule list, where "git" stands first.
  assert.deepEqual(
    asked.promptRules?.map(({ id }) => id),
    ['npm', 'git'],
  );
});

// "allow" needs a rule for each command: "ls" has none, which leaves the call undecided. A rule
// that asks or forbids decides even beside such a command.
for (const [commands, decision] of [
  [['make test', 'make test'], 'allow'],
  [['make test', 'ls'], undefined],
  [['make test', 'npm test', 'ls'], 'prompt'],
  [['npm test', 'make test', 'git push'], 'forbidden'],
  [[], undefined],
] as const) {
  test(`a call of ${JSON.stringify(commands)} gets ${decision ?? 'no decision'}`, () => {
    const rules = [rule('allow', 'make test'), rule('prompt', 'npm'), rule('forbidden', 'git push')];
    // The path part goes along in each call and must not change the decision, not even turn
    // "allow" into none.
    assert.equal(policyFor([...commands.map(command), { category: 'path', text: 'x' }], rules).decision, decision);
  });
}

for (const [text, pattern, given, matches] of [
  ['one of several words', 'npm run|exec build', 'npm exec build', true],
  ['options with values in between', 'git push', 'git -C a --git-dir b push', true],
  ['not a word in between', 'git push', 'git remote push', false],
  ['an unknown option with a value', 'npm publish', 'npm --tag beta publish', true],
  ['an unknown option without one', 'npm publish', 'npm --quiet publish', true],
  ['a command in a variable', 'git push', 'x=push; git $x', true],
  ['a command that nobody knows yet', 'git push', 'git "$1"', true],
  ['letter case of what is allowed', 'git branch -d', 'git branch -D x', false],
  ['a path for a path', './run', 'sub/run', false],
] as const) {
  // The title picks the decision: rows that begin with "letter" or "a path" test an allowing rule,
  // the others a forbidding one. Rewording a title can therefore change what its row tests.
  const decision = text.startsWith('letter') || text.startsWith('a path') ? 'allow' : 'forbidden';
  test(`a rule minds ${text}`, () => assert.equal(ruleMatchesCommand(rule(decision, pattern), given), matches));
}

// Joining streams or discarding output stays allowed, but writing to a file or naming a program to
// run doesn't. In the "echo" row the escaped 2 is a plain argument, so the output still lands in
// out.txt. The last row guards against taking a longer option for "--output".
for (const [allowed, given, matches] of [
  ['npm test', 'npm test 2>&1', true],
  ['npm test', 'npm test >/dev/null 2>&1', true],
  ['npm test', 'npm test > out.txt', false],
  ['echo', 'echo \\2>&1> out.txt', false],
  ['npm test', 'npm test --script-shell=./x', false],
  ['go test', 'go test --exec=./x', false],
  ['rg', 'rg --pre ./x price', false],
  ['pandoc', 'pandoc a.md --lua-filter x.lua', false],
  ['make', 'make SHELL=./x', false],
  ['git log', 'git log --output=a.txt', false],
  ['tree', 'tree -o a.txt', false],
  ['git log', 'git log --output-indicator-new=+', true],
] as const) {
  test(`who allowed "${allowed}" ${matches ? 'also' : 'never'} allowed "${given}"`, () =>
    assert.equal(ruleMatchesCommand(rule('allow', allowed), given), matches));
}

test('braces expand as in a shell, within the budget', () => {
  assert.deepEqual(expandBraces('a{b,c{d,e}}f', { left: 9 }), ['abf', 'acdf', 'acef']);
  assert.deepEqual(expandBraces('a{b}{c,d', { left: 9 }), ['a{b}{c,d']);
  // Thirty pairs would make 2^30 words, over a billion, so the budget has to stop the expansion
  // early.
  assert.ok(expandBraces('{a,b}'.repeat(30), { left: 50 }).length <= 51);
});

const valid = rule('allow', 'make test');
// Each row but the last spoils one thing in the valid rule, and the number is how many errors that
// must give.
for (const [what, given, errors] of [
  ['a list', 'make test', 1],
  ['an id', { ...valid, id: '' }, 1],
  ['a new id', [valid, valid], 1],
  ['a pattern', { ...valid, pattern: [] }, 1],
  ['words that are texts', { ...valid, pattern: ['a', 1] }, 1],
  ['no list within a list', { ...valid, pattern: [[['a']]] }, 1],
  ['a known decision', { ...valid, decision: 'maybe' }, 1],
  ['an example that it matches', { ...valid, match: ['make test', 'make deploy'] }, 1],
  ['nothing more', { ...valid, match: ['make test -j4'], justification: 'x' }, 0],
] as const) {
  test(`a rule needs ${what}`, () => {
    // A lone rule is wrapped into a list and a list stays as it is. The text goes in unwrapped, to
    // test what is no list at all.
    const rules = typeof given === 'string' ? given : [given].flat();
    assert.equal(validateExecPolicyRules(rules, { checkExamples: true }).errors.length, errors);
  });
}
