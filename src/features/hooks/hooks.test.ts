/*
 * Drives the hooks feature mostly through a real HooksService: hooks are shell scripts in
 * temporary folders, and the agent's side is a config.yaml whose registered command is run with
 * /bin/sh. A typical test opens a service with openHooks, saves and confirms a hook with
 * addTrusted, sends the sample call `rm` through runEvent and looks at the verdict. Confirmation
 * is tied to a content hash, so several tests alter a script and compare computeHookHash before
 * and after. Some refusals are recognised by a Chinese fragment of their message: 相对路径 is
 * "relative path", 企业下发 "issued by the company", 重名 "same name".
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { parse } from 'yaml';
import { until } from '../../../tests/until.ts';
import { silentLog } from '../../base/log/log.ts';
import { isPidAlive } from '../../base/processes/alive.ts';
import type { HookDef } from '../../bridge/requests/hooks.ts';
import { runnerBudgetForVetoLimit } from './agentSync.ts';
import { normalizeHookDef } from './hookDef.ts';
import { computeHookHash, matchesTool } from './hookRunner.ts';
import { bundleHookId, type HooksNeeds, HooksService } from './hooksService.ts';
import { ManagedHooks, managedFileTrust, problemInAccessList } from './managedHooks.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'hooks-'));

/**
 * Gives the absolute path of an executable script. It has to be absolute, since a hook with a
 * relative path is refused, and the mode 0o755 lets the path itself serve as the command.
 */
function script(content: string, folder = newFolder()): string {
  const path = join(folder, 'guard.sh');
  writeFileSync(path, `#!/bin/sh\n${content}\n`);
  chmodSync(path, 0o755);
  return path;
}

/**
 * The call arrives as JSON on standard input, where the command `rm -rf old` appears as a quote
 * followed by `rm `. Then the script exits with 2, a refusal with standard error as its reason;
 * otherwise it exits with 0.
 */
const refusesRm = () => script(`grep -q '"rm ' && { echo 'Nothing is deleted here' >&2; exit 2; }; exit 0`);

/**
 * Opens a service over its own account folder and an agent home whose config.yaml already holds a
 * foreign hook, `mine`. Needs passed in replace the defaults because they are spread last;
 * `policy` is taken out first, as it feeds the governance lookup.
 */
function openHooks(needs: Partial<HooksNeeds> & { readonly policy?: Readonly<Record<string, unknown>> } = {}) {
  const folder = newFolder();
  const home = join(folder, 'quorvane-agent');
  mkdirSync(home);
  writeFileSync(join(home, 'config.yaml'), 'hooks:\n  pre_tool_call:\n    - command: mine\n');
  const { policy = {}, ...others } = needs;
  const hooks = new HooksService({
    scope: { accountPath: (...parts) => join(folder, ...parts) },
    governance: {
      getGovernanceOverride: (key) => ({ locked: key in policy, hasValue: key in policy, value: policy[key] }) as never,
    },
    managed: { read: () => [] },
    runsOnlyManaged: () => false,
    runsChatHooks: () => true,
    agentHome: () => home,
    runtime: () => process.execPath,
    log: silentLog,
    ...others,
  });
  const configured = () => parse(readFileSync(join(home, 'config.yaml'), 'utf8')).hooks;
  return { hooks, home, configured };
}

/**
 * A new hook is appended at the end of the list, hence `at(-1)`. The hash listed there is passed
 * straight back, as `trust` accepts no other.
 */
function addTrusted(hooks: HooksService, hook: Partial<HookDef>): string {
  const { contentHash = '', id = '' } = hooks.save({ event: 'pre-tool-use', ...hook }).at(-1) ?? {};
  hooks.trust(id, contentHash);
  return id;
}

const rm = { toolName: 'terminal', toolInput: { command: 'rm -rf old' }, sessionId: 'conv-1' };

test('a hook runs only as somebody has confirmed it: a changed script waits for that again', async () => {
  const { hooks } = openHooks();
  const command = refusesRm();
  const [hook] = hooks.save({ name: 'No deletions', event: 'pre-tool-use', command, onFailure: 'abort' });
  assert.equal(hook?.trusted, false);
  // Not confirmed so far, the hook doesn't run, and the call goes through in spite of `onFailure:
  // 'abort'`.
  assert.equal((await hooks.runEvent('pre-tool-use', rm)).decision, 'allow');
  assert.throws(() => hooks.trust(hook?.id ?? '', 'seen earlier'), { code: 'HOOK_CHANGED' });
  hooks.trust(hook?.id ?? '', hook?.contentHash ?? '');
  const refused = await hooks.runEvent('pre-tool-use', rm);
  assert.equal(refused.decision, 'deny');
  assert.match(refused.reason, /No deletions.*Nothing is deleted here/);

  // The path takes a detour through /usr/.. but ends at the same file, so the hash has to follow
  // the file's content and not just the command's text.
  const roundabout = { event: 'pre-tool-use', command: `/usr/..${command}` } as const;
  const before = computeHookHash(roundabout);
  // Comes after an `exit 0`, so the script behaves as before; the hash changes all the same.
  appendFileSync(command, 'exit 0\n');
  assert.notEqual(computeHookHash(roundabout), before);
  assert.equal(hooks.list()[0]?.trusted, false);
  const changed = await hooks.runEvent('pre-tool-use', rm);
  assert.deepEqual([changed.decision, changed.runs[0]?.outcome], ['deny', 'changed']);
  assert.deepEqual(
    hooks.runs().map(({ outcome }) => outcome),
    ['changed', 'deny'],
  );
});

test('an agent finds the hooks in its settings, beside those of its user, and runs them by the small program there', () => {
  const { configured, home, hooks } = openHooks();
  const id = addTrusted(hooks, { name: 'Guard', command: refusesRm(), toolMatcher: ['term*'] });
  const [mine, ours] = configured().pre_tool_call;
  assert.equal(mine.command, 'mine');
  // The glob `term*` has become a regular expression that ignores case. Anchored at both ends, as
  // here, it takes `TERMINAL` but not `my_terminal`.
  assert.deepEqual(
    ['terminal', 'TERMINAL', 'my_terminal'].map((tool) => new RegExp(`^(?:${ours.matcher})$`).test(tool)),
    [true, true, false],
  );
  const ask = (question: object) =>
    JSON.parse(execFileSync('/bin/sh', ['-c', ours.command], { input: JSON.stringify(question), encoding: 'utf8' }));
  const answer = ask(rm);
  assert.deepEqual([answer.decision, /Guard/.test(answer.reason)], ['deny', true]);
  // The input still contains `rm -rf`, so the script itself would refuse. No decision means that
  // the tool pattern has kept it from running.
  assert.equal(ask({ ...rm, toolName: 'read_file' }).decision, undefined);
  // This run was made by the small program in a process of its own; `runs` finds it by reading the
  // records in the agent's home.
  assert.equal(hooks.runs()[0]?.sessionKey, 'conv-1');

  const settings = readFileSync(join(home, 'config.yaml'), 'utf8');
  assert.equal(parse(settings).plugins.hook_timeout_seconds, 315, 'the agent waits longer than its hooks may take');
  const before = statSync(join(home, 'config.yaml')).mtimeMs;
  assert.equal(hooks.syncAgent()?.configChanged, false);
  assert.equal(statSync(join(home, 'config.yaml')).mtimeMs, before);
  hooks.remove(id);
  assert.deepEqual(configured(), { pre_tool_call: [{ command: 'mine' }] });
  const { approvals } = JSON.parse(readFileSync(join(home, 'shell-hooks-allowlist.json'), 'utf8'));
  assert.deepEqual(approvals, []);
});

test('whoever asks the application through the small program gets a no while nobody answers', () => {
  const gates = () => ({ connectorApprovals: [{ approval: 'ask' }] });
  const { configured, hooks } = openHooks({ gates });
  hooks.syncAgent();
  const [, ours] = configured().pre_tool_call;
  assert.equal(ours.matcher, 'mcp_.*');
  const answer = execFileSync('/bin/sh', ['-c', ours.command], { input: JSON.stringify(rm), encoding: 'utf8' });
  assert.equal(JSON.parse(answer).decision, 'deny');
});

// SCRIPT stands for a path made without a blank, BLANK for one in the folder `My hooks`, which
// holds together only in quotes.
for (const line of [
  '/bin/sh SCRIPT',
  'cd / && SCRIPT --strict',
  'sh "SCRIPT"',
  "eval '/bin/sh SCRIPT'",
  "'BLANK'",
  'sh "BLANK"',
]) {
  test(`the script in the command line ${line} belongs to what was confirmed`, () => {
    const folder = join(newFolder(), 'My hooks');
    mkdirSync(folder);
    const path = line.includes('BLANK') ? script('exit 0', folder) : script('exit 0');
    const hook = { event: 'pre-tool-use', command: 'sh', args: ['-c', line.replace(/SCRIPT|BLANK/, path)] } as const;
    const { contentHash } = openHooks().hooks.save(hook)[0] ?? {};
    // The bare definition and the saved one hash alike, so what saving adds, such as the id,
    // doesn't enter the hash.
    assert.equal(computeHookHash(hook), contentHash);
    appendFileSync(path, 'exit 2\n');
    assert.notEqual(computeHookHash(hook), contentHash);
  });
}

// A `.jsonl` file counts as a program where the command line runs it, and as a record where it is
// merely an argument, as after `--log` or `tee -a`. The ending alone doesn't decide.
for (const [line, isProgram] of [
  ['FILE', true],
  ['sh FILE', true],
  ['python3 -W ignore "FILE" --strict', true],
  ['sh -c "cd / && FILE"', true],
  ['sh -c "LANG=C sh FILE"', true],
  ['/opt/guard --log FILE', false],
  ['python3 /opt/guard.py FILE', false],
  ['sh -c "tee -a FILE"', false],
  ['node --log-file FILE /opt/guard.js', false],
] as const) {
  test(`in "${line}" a file named like a record is ${isProgram ? 'a program, which must be confirmed' : 'one'}`, () => {
    const file = join(newFolder(), 'guard.jsonl');
    writeFileSync(file, 'exit 0\n');
    // Splits the line into words but keeps a quoted part together: `sh -c "cd / && FILE"` gives
    // three words, the last with the path filled in.
    const [command = '', ...args] = (line.match(/"[^"]*"|\S+/g) ?? []).map((word) =>
      word.replaceAll('"', '').replace('FILE', file),
    );
    const hook = { event: 'pre-tool-use', command, args } as const;
    const before = computeHookHash(hook);
    appendFileSync(file, 'exit 2\n');
    assert.equal(computeHookHash(hook) !== before, isProgram);
  });
}

// Even after `cd /tmp` a relative path is refused, and the ending `.log` doesn't excuse a file
// that `sh` is to run.
for (const line of ['./guard.sh', '/bin/sh guard.sh', 'cd /tmp && ./guard', 'sh guard.log']) {
  test(`a script that depends on the folder is refused: ${line}`, () => {
    const hook = { event: 'pre-tool-use', command: 'sh', args: ['-c', line] };
    assert.throws(() => openHooks().hooks.save(hook), /相对路径/);
  });
}

test('a hook that keeps a record of its own stays confirmed', async () => {
  const { hooks } = openHooks();
  const folder = newFolder();
  // Each run adds to `calls` by redirection and to `calls.log` through `tee`. If their content
  // entered the hash, the second run would no longer match what was confirmed.
  const command = `cat >> ${folder}/calls; echo x | tee -a ${folder}/calls.log >/dev/null; echo no >&2; exit 2`;
  addTrusted(hooks, { command: 'sh', args: ['-c', command] });
  const runs = [await hooks.runEvent('pre-tool-use', rm), await hooks.runEvent('pre-tool-use', rm)];
  assert.deepEqual(
    runs.map(({ decision }) => decision),
    ['deny', 'deny'],
  );
});

// Columns: title, script body, `onFailure`, expected decision and outcome. Exit 1 is allowed under
// `continue` and denied under `abort`, while a clear refusal denies even under `continue`. The row
// with `sleep 60 & exit 0` shows that the verdict follows the script's own exit, not that of its
// children.
for (const [what, lines, onFailure, decision, outcome] of [
  ['fails', 'exit 1', 'continue', 'allow', 'failed'],
  ['fails and must not', 'exit 1', 'abort', 'deny', 'failed'],
  ['takes too long', 'sleep 60', 'abort', 'deny', 'timeout'],
  ['leaves a program behind', 'sleep 60 & exit 0', 'abort', 'allow', 'allow'],
  ['refuses in its answer', `echo '{"decision":"deny","reason":"no"}'`, 'continue', 'deny', 'deny'],
  ['writes half an answer', `printf '{"decision":"deny","rea'`, 'abort', 'deny', 'failed'],
  ['says a word that nobody knows', `echo '{"decision":"block"}'`, 'abort', 'deny', 'failed'],
  ['adds something', `echo '{"context":"Mind the gap"}'`, 'continue', 'allow', 'context'],
  ['changes the call', `echo '{"input":{"command":"ls"}}'`, 'continue', 'allow', 'modified'],
] as const) {
  test(`a hook that ${what}: ${decision}`, async () => {
    const { hooks } = openHooks();
    // Only the row that expects a timeout gets the short limit, so that a slow start doesn't turn
    // the others into timeouts.
    addTrusted(hooks, { command: script(lines), onFailure, ...(outcome === 'timeout' && { timeoutMs: 1000 }) });
    const verdict = await hooks.runEvent('pre-tool-use', rm);
    assert.deepEqual([verdict.decision, verdict.runs[0]?.outcome], [decision, outcome]);
    assert.deepEqual(verdict.input, outcome === 'modified' ? { command: 'ls' } : undefined);
    assert.equal(verdict.contexts[0]?.text, outcome === 'context' ? 'Mind the gap' : undefined);
  });
}

test('a hook that takes too long ends with all that it has started', async () => {
  // Stays 0 until a script has got as far as writing the pid of its `sleep`. Each round without
  // one starts over with a doubled limit: 1000, 2000, 4000 and so on.
  let pid = 0;
  // On a busy computer it may take longer until it has started anything.
  for (let timeoutMs = 1000; pid === 0; timeoutMs *= 2) {
    const { hooks } = openHooks();
    const started = join(newFolder(), 'started');
    addTrusted(hooks, { command: script(`sleep 60 & echo $! > ${started}; wait`), timeoutMs });
    assert.equal((await hooks.runEvent('pre-tool-use', rm)).runs[0]?.outcome, 'timeout');
    if (existsSync(started)) pid = Number(readFileSync(started, 'utf8'));
  }
  // The child may outlive the verdict by a moment, so its end is awaited rather than asserted at
  // once.
  await until(() => !isPidAlive(pid));
});

test('the hooks of chats run when they are switched on; a refused end says what is still to be done, once', async () => {
  let isOn = false;
  const { hooks } = openHooks({ runsChatHooks: () => isOn });
  addTrusted(hooks, { event: 'turn-end', command: script('echo "Run the tests" >&2; exit 2'), toolMatcher: ['x'] });
  assert.equal(hooks.list()[0]?.toolMatcher, undefined);
  const end = (stopHookActive = false) => hooks.runTurnEnd({ lastReply: 'Done', stopHookActive });
  assert.equal((await end()).continueWith, undefined);
  isOn = true;
  assert.equal((await end()).continueWith, 'Run the tests');
  // A hook had already asked for this turn; granting a second request could keep the conversation
  // going round without end.
  assert.equal((await end(true)).continueWith, undefined);
});

test('what hooks add stays within its budget; the rest lies in a file', () => {
  const { hooks } = openHooks();
  const long = { hookId: 'a', name: 'A', text: 'x'.repeat(20_000) };
  const fitted = hooks.fitContext([{ hookId: 'b', name: 'B', text: 'short' }, long, long, long, long]);
  assert.ok(fitted.startsWith('[B]\nshort\n\n[A]\nxxx') && fitted.length <= 12_000);
  const [, file = ''] = /：(\/\S+\.txt)/.exec(fitted) ?? [];
  assert.equal(readFileSync(file, 'utf8'), long.text);
});

test("a company's hooks need no confirmation, and may take the place of all others", async () => {
  const companys = normalizeHookDef({ id: 'dlp', event: 'pre-tool-use', command: refusesRm() }, 'managed');
  const { hooks } = openHooks({ managed: { read: () => [companys] } });
  assert.equal((await hooks.runEvent('pre-tool-use', rm)).decision, 'deny');
  assert.throws(() => hooks.remove('dlp'), /企业下发/);
  assert.throws(() => hooks.save({ ...companys, command: 'true' }), /企业下发/);
  // Though confirmed, a user's hook doesn't run here and the call passes, but it stays listed,
  // marked as barred.
  const alone = openHooks({ runsOnlyManaged: () => true });
  addTrusted(alone.hooks, { command: refusesRm() });
  assert.deepEqual(
    [(await alone.hooks.runEvent('pre-tool-use', rm)).decision, alone.hooks.list()[0]?.barred],
    ['allow', true],
  );
  // A policy value of false puts an empty list in the place of the user's hooks, and the lock
  // refuses a new one.
  const without = openHooks({ policy: { hooks: false } });
  assert.deepEqual(without.hooks.list(), []);
  assert.throws(() => without.hooks.save({ event: 'pre-tool-use', command: 'true' }), { code: 'GOVERNANCE_LOCKED' });
});

test('a managed file that others can write counts for nothing', () => {
  const folder = newFolder();
  writeFileSync(join(folder, 'hooks.json'), JSON.stringify([{ event: 'pre-tool-use', command: 'true' }]));
  const warnings: unknown[] = [];
  const log = { ...silentLog, warn: (_: string, message: string) => void warnings.push(message) };
  const managed = new ManagedHooks({ folder, trust: managedFileTrust(() => {}, { platform: 'linux' }), log });
  chmodSync(folder, 0o777);
  // Array elements are evaluated in order, so the count is taken after both reads: the second one
  // repeats no warning.
  assert.deepEqual([managed.read(), managed.read(), warnings.length], [[], [], 1]);
  const trusted = new ManagedHooks({ folder, trust: () => undefined, log });
  // The file gives no id, so the one made up for it has to be the same at each read.
  assert.equal(trusted.read()[0]?.id, trusted.read()[0]?.id);
  const acl = (sid: string, rights: string, type = 'Allow') =>
    problemInAccessList(JSON.stringify({ sid, rights, type }));
  assert.equal(acl('S-1-5-32-545', 'Modify, Synchronize'), 'writable-by-users:S-1-5-32-545');
  assert.equal(acl('S-1-5-21-1-2-3-513', 'FullControl'), 'writable-by-users:S-1-5-21-1-2-3-513');
  assert.equal(acl('S-1-5-32-545', 'ReadAndExecute, Synchronize'), undefined);
  assert.equal(acl('S-1-5-32-544', 'FullControl'), undefined);
  // An empty answer can't be judged, so it is reported as a problem instead of passing as a list
  // without entries.
  assert.equal(problemInAccessList(''), 'acl-unreadable');
});

test('hooks of a bundle start unconfirmed, replace only those of bundles, and go with it', () => {
  const { hooks } = openHooks();
  const [id = ''] = hooks.installBundleHooks('safe', [{ id: 'guard', event: 'pre-tool-use', command: refusesRm() }]);
  const [installed] = hooks.list();
  assert.deepEqual([id, installed?.source, installed?.trusted], ['bundle.safe.guard', 'bundle', false]);
  hooks.trust(id, installed?.contentHash ?? '');
  // The command is the same as before, yet installing again drops the confirmation.
  hooks.installBundleHooks('safe', [{ id: 'guard', event: 'pre-tool-use', command: installed?.command }]);
  assert.equal(hooks.list()[0]?.trusted, false);
  // Has the form of a bundle's id but is a user's hook, so the bundle `other` can't take it over
  // and `removeHooks` below leaves it.
  hooks.save({ id: 'bundle.other.guard', event: 'pre-tool-use', command: 'true' });
  assert.throws(
    () => hooks.installBundleHooks('other', [{ id: 'guard', event: 'pre-tool-use', command: 'true' }]),
    /重名/,
  );
  hooks.removeHooks([id, 'bundle.other.guard']);
  assert.deepEqual(
    hooks.list().map((hook) => hook.id),
    ['bundle.other.guard'],
  );
  // `bundle.safe.` adds 12 characters, so the first two ids would have 77. They are cut to the
  // same 55 characters, and only the digest behind these tells them apart.
  const long = 'x'.repeat(64);
  assert.notEqual(bundleHookId('safe', `${long}1`), bundleHookId('safe', `${long}2`));
  assert.equal(bundleHookId('safe', long).length, 64);
});

// A relative file is refused as an argument, inside `sh -c` and as the value of an option. An
// absolute path with a blank, a glob pattern and a web address are accepted.
for (const [command, args, isRefused] of [
  ['node', ['check.js'], true],
  ['./check.sh', [], true],
  ['sh', ['-c', 'cd /tmp && python3 tools/check.py'], true],
  ['node', ['--require=./hook.js', '/opt/check.js'], true],
  ['python3', ['/opt/my tools/check.py', '--pattern', '*.py', 'https://a.example/x.js'], false],
  ['grep', ['-q', 'rm -rf'], false],
] as const) {
  test(`"${[command, ...args].join(' ')}" is ${isRefused ? 'refused: its content depends on the folder' : 'a hook'}`, () => {
    const make = () => normalizeHookDef({ event: 'pre-tool-use', command, args }, 'user');
    if (isRefused) assert.throws(make, /相对路径/);
    else assert.equal(make().command, command);
  });
}

test('patterns of tools, and how long the small program may take', () => {
  // `write_file*e`, in the next list, fails because nothing is left after the whole name for its
  // last `e`.
  const fits = ['*', 'write_*', '*_file', 'w*e*e', 'WRITE_FILE'].every((pattern) => matchesTool(pattern, 'write_file'));
  assert.ok(
    fits && !['write', '*_files', 'w*x*', 'write_file*e'].some((pattern) => matchesTool(pattern, 'write_file')),
  );
  // A limit in seconds gives two budgets in milliseconds. 60 leaves 50 and 55 seconds, 10 and 5
  // below it; 315 would leave 305 and 310 that way, but the budgets stop at 280 and 285, and 0
  // gives those two as well.
  assert.deepEqual(
    [0, 315, 60].map((limit) => Object.values(runnerBudgetForVetoLimit(limit))),
    [
      [280_000, 285_000],
      [280_000, 285_000],
      [50_000, 55_000],
    ],
  );
});
