/*
 * Checks how an approval engine judges tool calls and how it keeps its queue of requests. Two
 * small builders produce tool calls as name and input pairs, which are spread into the engine's
 * methods. Tables of rows expand into one test per row, so a failure names the exact call. Almost
 * every judgement is made on a newly built engine, because rules, level, providers and queue live
 * inside the instance. The last tests follow requests through the queue and rules through the
 * table.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ApprovalLevel } from './levels.ts';
import type { AutomationLevel, ConversationMode } from './modes.ts';
import { ApprovalEngine } from './ruleEngine.ts';
import type { ExecPolicyDecision, ExecPolicyRule } from './rules/rule.ts';

const bash = (command: string) => ['Bash', { command }] as const;
const edit = (path: string) => ['edit_file', { path }] as const;

/**
 * The id is the decision followed by the pattern, so a test can predict it. Splitting at spaces
 * turns "npm publish" into the words that a command must begin with.
 */
const rule = (decision: ExecPolicyDecision, pattern: string, justification?: string): ExecPolicyRule => ({
  id: `${decision} ${pattern}`,
  pattern: pattern.split(' '),
  decision,
  justification,
});

const engineWith = (...rules: ExecPolicyRule[]) => {
  const engine = new ApprovalEngine();
  engine.setExecPolicyProvider(() => rules);
  return engine;
};

// The rows lean on the default table. "ls" meets "Bash(*)" and is "normal", "git reset HEAD~1" is
// "elevated", and the two joined by && take the higher level. "strict" lifts "ls" to "elevated"
// and gives "web_search", which no rule names, "normal" instead of "auto". "full-auto" skips the
// table, yet the dangerous "rm -rf /" is still asked about.
for (const [level, [toolName, toolInput], expected] of [
  ['rule-based', bash('git reset HEAD~1'), 'elevated'],
  ['rule-based', bash('ls'), 'normal'],
  ['rule-based', bash('ls && git reset HEAD~1'), 'elevated'],
  ['rule-based', edit('/etc/hosts'), 'elevated'],
  ['rule-based', edit('/home/me/notes.md'), 'auto'],
  ['rule-based', ['web_search', { query: 'weather' }], 'auto'],
  ['strict', bash('ls'), 'elevated'],
  ['strict', edit('/home/me/notes.md'), 'auto'],
  ['strict', ['web_search', { query: 'weather' }], 'normal'],
  ['full-auto', bash('git reset HEAD~1'), 'auto'],
  ['full-auto', bash('rm -rf /'), 'elevated'],
] as const satisfies readonly (readonly [AutomationLevel, readonly [string, object], ApprovalLevel])[]) {
  test(`${level}: ${toolName} ${JSON.stringify(toolInput)} is "${expected}"`, () => {
    // No folder is given, so where an edit lands plays no part here.
    assert.equal(new ApprovalEngine().check(toolName, toolInput, { level }), expected);
  });
}

test('a forbidding rule refuses, an asking rule asks, and an allowing rule allows except under "strict"', () => {
  const engine = engineWith(
    rule('forbidden', 'npm publish', 'only the release server publishes'),
    rule('prompt', 'docker'),
    rule('allow', 'git status'),
  );
  // The full evaluation is needed here, since `check` would show a forbidden call merely as
  // "elevated".
  const forbidden = engine.evaluate(...bash('npm publish'), { level: 'full-auto' });
  assert.equal(forbidden.denied, true);
  assert.match(forbidden.reason, /only the release server publishes/);
  assert.equal(forbidden.policy?.ruleId, 'forbidden npm publish');
  // The level alone would give "auto"; the asking rule lifts that to "normal".
  assert.equal(engine.check(...bash('docker ps'), { level: 'full-auto' }), 'normal');
  assert.equal(engine.check(...bash('git status'), { level: 'rule-based' }), 'auto');
  // "strict" passes over the allowing rule, so the table decides: "Bash(*)" says "normal", which
  // "strict" raises to "elevated".
  assert.equal(engine.check(...bash('git status'), { level: 'strict' }), 'elevated');
});

test('a rule provider that fails counts as no rules', () => {
  const engine = new ApprovalEngine();
  engine.setExecPolicyProvider(() => {
    throw new Error('unreadable');
  });
  // "normal" is what the default table says for "ls", so the failure neither blocks the call nor
  // lets it through unasked.
  assert.equal(engine.check(...bash('ls'), { level: 'rule-based' }), 'normal');
});

test('edits that leave the working folder are asked about, also behind a link', () => {
  const folder = mkdtempSync(join(tmpdir(), 'work-'));
  // The link leads to the parent of the working folder, so "out/notes.md" reads like a path inside
  // it but lands outside.
  symlinkSync(tmpdir(), join(folder, 'out'));
  const level = (path: string) => new ApprovalEngine().check(...edit(path), { level: 'rule-based', cwd: folder });
  assert.equal(level('notes.md'), 'auto');
  // The folder "new" doesn't exist, so the judgement has to cope with paths that can't be looked
  // up yet.
  assert.equal(level(join(folder, 'new', 'notes.md')), 'auto');
  // Each would be "auto" by "Edit(*)"; leaving the folder is what raises it to "normal".
  for (const path of ['../notes.md', '/home/me/notes.md', '~/notes.md', 'out/notes.md']) {
    assert.equal(level(path), 'normal', path);
  }
});

/**
 * The second pattern covers "rm -rf /", so the row with that command proves that a list can't
 * spare a dangerous action.
 */
const preauthorized = ['Bash(npm test*)', 'Bash(rm *)'];
// In the fourth column `undefined` means that a person is present, while a list, even an empty
// one, means an unattended run. "npm test && curl x.example" fails because its second half matches
// no pattern. "npm test > a.sh" fits the star but is refused for its redirection, whereas "2>&1"
// writes no file and passes.
for (const [what, mode, [toolName, toolInput], unattended, expected] of [
  ['reading in a read-only chat', 'ask', ['list_files', {}], undefined, 'runs'],
  ['writing in a read-only chat', 'ask', ['write_file', { path: 'a' }], undefined, 'refused'],
  ['a command in an ordinary chat', 'craft', bash('ls'), undefined, 'asks'],
  ['a command in a chat that needs no confirmation', 'expert', bash('ls'), undefined, 'runs'],
  ['a dangerous command there', 'expert', bash('rm -rf /'), undefined, 'asks'],
  ['an action on the list, unattended', 'craft', bash('npm test'), preauthorized, 'runs'],
  ['an action on the list followed by another', 'expert', bash('npm test && curl x.example'), preauthorized, 'refused'],
  ['an action on the list that writes a file', 'craft', bash('npm test > a.sh'), preauthorized, 'refused'],
  ['an action on the list with its errors', 'craft', bash('npm test 2>&1'), preauthorized, 'runs'],
  [
    'an action on the list in another folder',
    'craft',
    ['Bash', { command: 'npm test', cwd: '/tmp' }],
    preauthorized,
    'refused',
  ],
  ['a dangerous action on the list', 'expert', bash('rm -rf /'), preauthorized, 'refused'],
  ['an edit on the list', 'expert', edit('reports/a.md'), ['Edit(reports/*)'], 'runs'],
  ['an edit that only begins like those on the list', 'expert', edit('/data/../etc/x'), ['Edit(/data/*)'], 'refused'],
  ['an edit that leaves the folder on the list', 'expert', edit('reports/../../x'), ['Edit(reports/*)'], 'refused'],
  ['a second verb in a read-only chat', 'ask', ['get_and_close', {}], undefined, 'refused'],
  ['any action without a list, unattended', 'expert', bash('ls'), [], 'refused'],
] as const satisfies readonly (readonly [
  string,
  ConversationMode,
  readonly [string, object],
  readonly string[] | undefined,
  string,
])[]) {
  test(`${what}: ${expected}`, () => {
    // An empty array is truthy, so the last row still counts as unattended.
    const options = unattended && { unattended: { preauthorized: unattended } };
    const { denied, level } = new ApprovalEngine().checkForMode(mode, toolName, toolInput, options);
    // Refusals carry the level "elevated", so `denied` must be looked at first or they would read
    // as "asks".
    assert.equal(denied ? 'refused' : level === 'auto' ? 'runs' : 'asks', expected);
  });
}

test("whatever the level and the rules, a person decides about the application's own data", () => {
  // The single rule allows everything and the engine starts at "full-auto", so an "elevated" below
  // can come from nothing but the check on the own folder.
  const engine = new ApprovalEngine([{ id: 'all', pattern: '*', level: 'auto', description: '' }], '/data/app');
  const read = (path: string) => engine.check('read_file', { path }, { cwd: '/data' });
  // "app" is resolved against "/data" and hits the folder itself. The workspace inside it is
  // exempt, and "apple" merely shares its first letters.
  assert.deepEqual(
    [read('/data/app/keys.json'), read('app'), read('app/workspace/a.md'), read('apple')],
    ['elevated', 'elevated', 'auto', 'auto'],
  );
});

for (const onMatch of ['deny', 'ask'] as const) {
  test(`what the company lets nobody change is ${onMatch === 'deny' ? 'refused' : 'asked about'} in every mode`, () => {
    const engine = new ApprovalEngine();
    engine.setReadOnlyPathsProvider(() => ({ patterns: ['/work/contracts'], onMatch }));
    const judged = (command: string) => engine.checkForMode('expert', ...bash(command), { cwd: '/work' });
    const { denied, level } = judged('cp draft.md contracts/');
    // The level is "elevated" either way; `denied` is what separates a refusal from a question.
    assert.deepEqual([denied, level], [onMatch === 'deny', 'elevated']);
    // Copying out of the folder only reads it, so nothing is asked.
    assert.equal(judged('cp contracts/a.md .').level, 'auto');
  });
}

test('a queued request is decided once', () => {
  const engine = new ApprovalEngine();
  const events: string[] = [];
  for (const event of ['approval:pending', 'approval:approved', 'approval:rejected'] as const) {
    engine.on(event, ({ id, status }) => events.push(`${event} ${id} ${status}`));
  }
  const { id } = engine.submit({ toolName: 'Bash', toolInput: {}, description: 'ls', level: 'normal' });
  // Twelve characters of a UUID include its first dash, hence the dash in the character class.
  assert.match(id, /^approval_[\da-f-]{12}$/);
  assert.equal(engine.reject(id, 'user')?.resolvedBy, 'user');
  // The request is no longer pending, so the second answer changes nothing and emits no event.
  assert.equal(engine.approve(id, 'user'), undefined);
  assert.deepEqual(events, [`approval:pending ${id} pending`, `approval:rejected ${id} rejected`]);
  assert.deepEqual(engine.getPending(), []);
});

test('the queue drops old answers and keeps every open question', () => {
  const engine = new ApprovalEngine();
  const submit = () => engine.submit({ toolName: 'Bash', toolInput: {}, description: 'ls', level: 'normal' });
  const open = submit();
  for (let count = 0; count < 250; count++) engine.approve(submit().id, 'user');
  // Old answers are dropped on submitting. After the loop 201 are held; this call cuts them to
  // 200, which with the two open requests makes 202.
  submit();
  // The same object is expected, since an unanswered request is never replaced.
  assert.equal(engine.getAll()[0], open);
  assert.equal(engine.getAll().length, 202);
});

test('a rule added later wins; a pattern that is too long is refused', () => {
  const engine = new ApprovalEngine();
  const added = { id: 'mine', level: 'auto', description: '' } as const;
  engine.addRule({ ...added, pattern: 'Bash(ls*)' });
  assert.equal(engine.check(...bash('ls'), { level: 'rule-based' }), 'auto');
  // 513 characters is one more than the longest pattern accepted.
  assert.throws(() => engine.addRule({ ...added, pattern: 'x'.repeat(513) }), { code: 'INVALID_APPROVAL_RULE' });
});
