/*
 * Checks what is decided about a tool call before it runs: the dangers found in it, the text on
 * its card, the descriptors that rules match, the key that a grant is kept under, how far the call
 * reaches and which written paths leave a folder. Most blocks loop over rows and register one test
 * for each, so a new case usually needs just a new row, whose values also form the title. Expected
 * lists are compared whole and in order, so a surplus reason fails like a missing one. The shared
 * tool table gains one tool before the rows run.
 */
import assert from 'node:assert/strict';
import { homedir } from 'node:os';
import { test } from 'node:test';
import { TOOL_ROWS, TOOLS, type ToolRow } from '../../../../agent/contract.ts';
import { BUILTIN_CONFIRM_RULES, OPAQUE_COMMAND_REASON } from './alwaysConfirm.ts';
import { assessToolCall } from './assess.ts';
import { classifyConsequence, connectorToolRelief } from './consequence.ts';
import { globMatch } from './descriptors.ts';
import { approvalKindKey } from './grantKey.ts';
import { describeToolInput } from './subjects.ts';
import { pathOutsideRoot } from './writtenPaths.ts';

/**
 * Spelled out and not taken from the table of dangers, so that a changed wording there shows up as
 * a failing test.
 */
const DELETES = '删除文件';
const RUNS_LATER = '修改以后会自动运行的文件';

// No other tool here takes two paths, which the row "the second path" needs. The cast lifts the
// read-only type of the table, and the spread leaves the row of read_file as it was. It must run
// before the tests that use the name.
(TOOL_ROWS as Map<string, ToolRow>).set('compare_files', {
  ...TOOLS.read_file,
  inputs: { left: 'path', right: 'path' },
});

// Each row holds words for the title, the tool, its input and the complete list of reasons. Rows
// with an empty list guard against asking too often: content to be written, a description beside a
// command and a start-up file that is only read raise nothing. The command of 40,000 characters
// lies far below MAX_MATCHED_CHARACTERS, so its reason comes from how commands are read and not
// from that limit.
for (const [what, tool, input, highRisk] of [
  ['a program and its arguments', 'mcp__x__run_command', { command: 'rm', args: ['-rf', 'a b'] }, [DELETES]],
  ['a list of words', 'exec', { command: ['bash', '-c', 'rm x'] }, [DELETES]],
  ['an unknown key', 'terminal', { script: 'rm x' }, [DELETES]],
  ['an object of its own', 'terminal', { input: { command: 'rm -rf /' } }, [DELETES]],
  ['a list of objects', 'batch', { steps: [{ cmd: 'ls' }, { cmd: 'rm x' }] }, [DELETES]],
  ['more texts than are read', 'terminal', { a: Array(101).fill('ls') }, [OPAQUE_COMMAND_REASON]],
  ['an object too deep to read', 'terminal', { a: { b: { c: { d: { e: { f: 'rm x' } } } } } }, [OPAQUE_COMMAND_REASON]],
  ['a command too deep to read', 'terminal', { a: { b: { c: { d: { command: 'rm x' } } } } }, [OPAQUE_COMMAND_REASON]],
  ['a long text', 'terminal', { command: `ls ${'x'.repeat(40_000)}` }, [OPAQUE_COMMAND_REASON]],
  ['its own name', 'mcp__fs__delete_file', { path: 'x' }, [DELETES]],
  ['money', 'mcp__shop__create_refund', { order: 1 }, ['资金操作']],
  ['a private key', 'read_file', { path: '~/.ssh/id_rsa' }, ['读取密码或密钥']],
  ['a hook', 'write_file', { path: 'a/../.git/hooks/pre-commit', content: 'x' }, [RUNS_LATER]],
  ['a folder that it starts in', 'edit_file', { path: 'hooks/pre-commit', cwd: 'a/.git' }, [RUNS_LATER]],
  ['a start-up file that is only read', 'read_file', { path: '~/.bashrc' }, []],
  ['its own permissions', 'write_file', { path: '/x/automation-level.json', content: '{}' }, ['修改审批设置']],
  ['a query', 'mcp__db__run', { sql: 'DROP TABLE a' }, ['清空或删除数据库内容']],
  ['a statement under another name', 'mcp__db__query', { query: 'DROP TABLE users' }, ['清空或删除数据库内容']],
  ['what a connector deletes', 'mcp__crm__delete_customer', { id: 1 }, ['删除数据']],
  ['a question about what was deleted', 'mcp__crm__list_deleted_customers', { text: 'drop' }, []],
  ['a folder of keys', 'search_files', { path: '~/.aws', pattern: '.' }, ['读取密码或密钥']],
  ['the second path', 'compare_files', { left: 'a.txt', right: '~/.ssh/id_rsa' }, ['读取密码或密钥']],
  ['a file that only mentions commands', 'write_file', { path: 'a.md', content: 'rm -rf /' }, []],
  ['a question', 'terminal', { command: 'ls', description: 'rm; delete' }, []],
] as const) {
  test(`finds the danger in ${what}`, () => assert.deepEqual(assessToolCall(tool, input).highRisk, highRisk));
}

// A card shows what the call acts on and leaves out the rest, such as the timeout or the content
// of a file. Several telling fields are joined by line breaks. Where none is known, the input is
// shown as JSON, with a missing input as "{}".
for (const [tool, input, shown] of [
  ['terminal', { command: 'npm test', description: 'Runs the tests', timeout: 5 }, 'npm test'],
  ['write_file', { path: 'a.md', content: 'x' }, 'a.md'],
  ['send_message', { to: 'Ann', text: 'Hello' }, 'Ann\nHello'],
  ['browser_back', { times: 2 }, '{"times":2}'],
  ['browser_back', undefined, '{}'],
] as const) {
  test(`a card for ${tool} shows ${JSON.stringify(shown)}`, () => assert.equal(describeToolInput(tool, input), shown));
}

for (const [tool, input, groups] of [
  [
    'terminal',
    { command: 'ls  -la; pwd' },
    [
      ['terminal(ls -la)', 'Bash(ls -la)'],
      ['terminal(pwd)', 'Bash(pwd)'],
    ],
  ],
  [
    'edit_file',
    { path: '/tmp/../etc/hosts' },
    [['edit_file(/tmp/../etc/hosts)', 'edit_file(/etc/hosts)', 'Edit(/tmp/../etc/hosts)', 'Edit(/etc/hosts)']],
  ],
  ['todo', {}, [['todo()']]],
] as const) {
  test(`rules can name what ${tool} does`, () => assert.deepEqual(assessToolCall(tool, input).descGroups, groups));
}

// A pattern must cover the whole text, regardless of case. A star stands for any run of
// characters, even none, while a question mark is no wildcard. "a*b" fails on "abc" because of the
// "c" left over.
for (const [pattern, text, matches] of [
  ['Bash(rm *)', 'bash(rm -rf x)', true],
  ['Bash(rm *)', 'bash(git rm x)', false],
  ['*', '', true],
  ['a*b*c', 'aXbbXc', true],
  ['a*b', 'abc', false],
  ['a?c', 'abc', false],
] as const) {
  test(`"${pattern}" ${matches ? 'stands' : "doesn't stand"} for "${text}"`, () => {
    assert.equal(globMatch(pattern, text), matches);
  });
}

// Two spellings may share a grant only if they do the same. Spaces between words and the kind of
// quotes around plain text don't matter. Quotes do matter where they stop a variable from being
// expanded or turn two words into one, and so do spaces inside quoted code or a here-document.
for (const [a, b, isSame] of [
  ['ls  -la "a b"', "ls -la 'a b'", true],
  ['ls "$A"', "ls '$A'", false],
  ['ls a b', "ls 'a b'", false],
  ["python3 -c 'a  b'", "python3 -c 'a b'", false],
  ['cat <<E\na  b\nE', 'cat <<E\na b\nE', false],
] as const) {
  test(`${a} and ${b} ${isSame ? 'share' : "don't share"} a grant`, () => {
    assert.equal(approvalKindKey('terminal', a) === approvalKindKey('terminal', b), isSame);
  });
}

test('grants hold for one folder, one site, one thing', () => {
  // The same command in another folder can touch other files, so a grant given in "/a" doesn't
  // carry over to "/b".
  assert.notEqual(approvalKindKey('bash', 'ls', { cwd: '/a' }), approvalKindKey('bash', 'ls', { cwd: '/b' }));
  // The name of the tool is trimmed and lowered, and the address is cut down to scheme, host and
  // port: a grant for one page holds for its whole site, but not for another port.
  assert.equal(approvalKindKey('Fetch ', 'HTTPS://Example.com:8080/a?b'), 'fetch:https://example.com:8080');
  // A text that is no valid address has no site to stand for it, so the key holds 32 hexadecimal
  // digits instead.
  assert.match(approvalKindKey('fetch', 'https://a.example b'), /^fetch:obj:[\da-f]{32}$/);
  assert.equal(approvalKindKey('fetch', ' '), 'fetch:*');
  // So long a command gets a key of the "exact" kind.
  assert.match(approvalKindKey('bash', 'x'.repeat(40_000)), /^bash:exact:/);
});

// Many rows differ from a neighbour in one point, which pins down what tips the balance.
// "create_lead" turns from external to read once the data access says so, and "query" turns
// external when its statement deletes. Typing "please submit" into a field isn't submitting, while
// "submit: true" is. A clicked text of 514 characters no longer counts as the label of a button.
for (const [input, cls, reason] of [
  [{ toolName: 'x', consequence: 'read' }, 'read', 'runtime frame'],
  [{ toolName: 'x', permission: { severity: 'extreme', description: 'Wipes it' } }, 'destructive', 'Wipes it'],
  [{ toolName: 'pay_invoice' }, 'external', 'moves money'],
  [{ toolName: 'get_payment' }, 'read', 'read-only tool'],
  [{ toolName: 'mcp__google__sendGmailMessage' }, 'external', 'connector tool without read-only marking'],
  [{ toolName: 'cronjob' }, 'external', 'toolset cronjob'],
  [{ toolName: 'cronjob_list' }, 'local_write', 'write or execute'],
  [{ toolName: 'mcp__crm__create_lead' }, 'external', 'connector tool without read-only marking'],
  [{ toolName: 'mcp__crm__create_lead', dataAccess: { access: 'read' } }, 'read', 'data read'],
  [{ toolName: 'mcp__github__github_list_issues' }, 'read', 'read-only tool'],
  [
    { toolName: 'mcp__db__query', toolInput: { sql: 'DELETE FROM users' } },
    'external',
    'connector tool without read-only marking',
  ],
  [{ toolName: 'mcp__db__query', toolInput: { sql: 'SELECT * FROM updates' } }, 'read', 'read-only tool'],
  [{ toolName: 'find_and_replace' }, 'local_write', 'write or execute'],
  [{ toolName: 'search_users_and_groups' }, 'read', 'read-only tool'],
  [{ toolName: 'browser_click', toolInput: { text: '提交订单' } }, 'external', 'browser action on "提交订单"'],
  [{ toolName: 'browser_click', toolInput: { text: `提交${'x'.repeat(512)}` } }, 'local_write', 'write or execute'],
  [{ toolName: 'browser_type', toolInput: { text: 'please submit' } }, 'local_write', 'write or execute'],
  [{ toolName: 'browser_type', toolInput: { text: 'a', submit: true } }, 'external', 'browser action on "submit"'],
  [{ toolName: 'READ_FILE ' }, 'read', 'read-only tool'],
  [{}, 'local_write', 'write or execute'],
] as const) {
  // Shortened because one input holds 512 filler characters.
  test(`${JSON.stringify(input).slice(0, 80)} counts as ${cls}`, () => {
    const assessed = classifyConsequence(input);
    // Only the class and its reason are compared; "source" and the outside path are left open
    // here.
    assert.deepEqual([assessed.cls, assessed.reason], [cls, reason]);
  });
}

test('a write outside the folder names the first such path', () => {
  // "a.txt" lies inside and must be passed over, so the test would fail if simply the first path
  // were reported.
  const permission = { fileChanges: [{ path: 'a.txt' }, { path: '../b.txt' }] };
  const { outsidePath } = classifyConsequence({ consequence: 'local_write', permission, writableRoot: '/home/u/proj' });
  assert.equal(outsidePath, '../b.txt');
});

// Each row gives a folder, paths inside it and paths outside. A shared beginning isn't enough:
// "C:\Workshop" lies outside "C:\Work". Windows paths are compared regardless of case and slashes,
// and "C:c.txt" counts as relative to the folder. Nothing lies outside "/", hence the empty list.
for (const [root, inside, outside] of [
  ['C:\\Work', ['c:/work/a.txt', 'sub/b.txt', 'C:c.txt', 'C:\\WORK'], ['D:/x', 'C:\\Workshop\\x', 'D:x', '..\\x']],
  ['/home/u/proj/', ['/home/u/proj', 'a/../b', '/home/u/proj/x'], ['../other', '/home/u/project', '/home/u/proj/../x']],
  ['~/proj', [`${homedir()}/proj/a`, 'a'], ['~/other', '~']],
  ['/', ['/etc/hosts', 'a'], []],
] as const) {
  test(`what lies in ${root}`, () => {
    // Each path is asked about alone, because pathOutsideRoot reports just the first one outside
    // and would hide the others.
    assert.deepEqual(
      inside.map((path) => pathOutsideRoot([path], root)),
      inside.map(() => undefined),
    );
    // The answer is the path exactly as it was given, not its resolved form, so the list itself is
    // what to expect.
    assert.deepEqual(
      outside.map((path) => pathOutsideRoot([path], root)),
      outside,
    );
  });
}

test("a connector's settings spare a tool, but never a payment or a submitted form", () => {
  // Grants both kinds of relief at once, so that the first check shows which of them wins.
  const policy = { connectorId: 'x', tool: 'x', access: 'read', decision: 'auto' } as const;
  assert.equal(connectorToolRelief('mcp__x__sync', {}, policy), 'read');
  // With "write" access the decision "auto" comes into play.
  assert.equal(connectorToolRelief('mcp__x__sync', {}, { ...policy, access: 'write' }), 'auto');
  // From here on the policy would spare the tool, but a payment, a click on "Buy now", a script
  // that submits a form and a tool of no connector each rule that out.
  assert.equal(connectorToolRelief('mcp__x__pay', {}, policy), undefined);
  assert.equal(connectorToolRelief('mcp__x__browser_click', { element: 'Buy now' }, policy), undefined);
  assert.equal(connectorToolRelief('mcp__x__browser_evaluate', { function: '() => form.submit()' }, policy), undefined);
  assert.equal(connectorToolRelief('write_file', {}, policy), undefined);
});

test('the rules for the agent have ids of their own', () => {
  // An id is made from the command line alone, so a line listed under two reasons would appear
  // twice and make the set smaller than the list.
  assert.equal(new Set(BUILTIN_CONFIRM_RULES.map(({ id }) => id)).size, BUILTIN_CONFIRM_RULES.length);
});
