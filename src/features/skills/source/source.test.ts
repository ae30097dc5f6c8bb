import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { execGit } from '../../../base/git/run.ts';
import { openBlobReader } from './blobs.ts';
import { clearStaleGitLocks, lsTree, STALE_GIT_LOCK_MS } from './git.ts';
import { gitProxies, isDeadProxyError, withDirectRetry } from './proxies.ts';
import { ChosenSource, resolveSkillSource, type SkillSource } from './source.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'source-'));
const log = { info: () => {} };
const builtin: SkillSource = {
  kind: 'archive',
  archiveUrl: 'https://ours.example/a.tar.gz',
  branch: '',
  label: 'Ours',
};

const [gitlab, github] = ['https://gitlab.example/a/b/c', 'https://github.com/a/b'];
for (const [raw, branch, resolved] of [
  ['', 'dev', builtin],
  [' acme/skills ', 'dev', gitee('dev')],
  [`${gitlab}.git`, 'main', { gitUrl: `${gitlab}.git`, archiveUrl: `${gitlab}/-/archive/main/c-main.tar.gz` }],
  [github, '', { gitUrl: `${github}.git`, archiveUrl: 'https://codeload.github.com/a/b/tar.gz/refs/heads/master' }],
  ['https://git.example/a/b/', '', { kind: 'git-https', gitUrl: 'https://git.example/a/b.git', archiveUrl: undefined }],
  ['https://github.com.example/a/b', '', { gitUrl: 'https://github.com.example/a/b.git', archiveUrl: undefined }],
  ['git@git.example:a/b.git', '', { kind: 'git-ssh', gitUrl: 'git@git.example:a/b.git' }],
  ['ssh://git@git.example:2222/a/b.git', '', { kind: 'git-ssh' }],
  ['https://x.example/a.tar.gz?key=1', '', { kind: 'archive', archiveUrl: 'https://x.example/a.tar.gz?key=1' }],
  ['C:\\skills', '', { kind: 'local', localPath: 'C:\\skills' }],
  ['file:///a/b%20c.TGZ', '', { kind: 'archive', archiveUrl: '/a/b c.TGZ' }],
] as const) {
  test(`"${raw}" is understood`, () => {
    const source: Readonly<Record<string, unknown>> = { ...resolveSkillSource({ raw, branch }, builtin) };
    for (const [name, value] of Object.entries(resolved)) assert.equal(source[name], value, name);
  });
}

function gitee(branch: string) {
  const address = 'https://gitee.com/acme/skills';
  return { gitUrl: `${address}.git`, archiveUrl: `${address}/repository/archive/${branch}.tar.gz` };
}

for (const [raw, branch, message] of [
  ['https://ann:secret@git.example/a/b', '', /不要内联/],
  ['https://token@git.example/a/b', '', /不要内联/],
  ['https://git.example/a/b', '--upload-pack=touch x', /分支名/],
  ['https://git.example/a/b', 'a:refs/heads/b', /分支名/],
  ['-oProxyCommand=x@host:a/b', '', /看不懂/],
  ['git@-oProxyCommand=x:a/b', '', /看不懂/],
  ['ext::sh -c touch% x', '', /看不懂/],
  ['some words', '', /看不懂/],
] as const) {
  test(`"${raw}" on "${branch}" is refused, and nothing is saved`, () => {
    const folder = emptyFolder();
    const chosen = new ChosenSource({ accountPath: (...names) => join(folder, ...names) }, () => builtin);
    assert.match((chosen.choose({ raw, branch }) as { message: string }).message, message);
    assert.deepEqual([readdirSync(folder), chosen.activeSkillSource()], [[], builtin]);
  });
}

test('a source that is no longer understood means the built-in one', () => {
  const folder = emptyFolder();
  writeFileSync(join(folder, 'skill-source.json'), '{"raw":"what?"}');
  const chosen = new ChosenSource({ accountPath: (...names) => join(folder, ...names) }, () => builtin);
  assert.equal(chosen.activeSkillSource(), builtin);
});

async function repository(): Promise<string> {
  const cwd = emptyFolder();
  await execGit(['init', '-q'], { cwd });
  return cwd;
}

test('files are read out of a repository whole and in order, however many ask at once', async () => {
  const cwd = await repository();
  const contents = ['', 'a\nb', '\n\n', 'x'.repeat(300_000), '文'.repeat(1000)];
  for (const [at, text] of contents.entries()) writeFileSync(join(cwd, `${at} ü.md`), text);
  await execGit(['add', '-A'], { cwd });
  const { stdout } = await execGit(['write-tree'], { cwd });
  const entries = await lsTree(cwd, stdout.trim());
  assert.equal(entries[1]?.path, '1 ü.md');
  const reader = openBlobReader(cwd);
  const missing = reader.read('0'.repeat(40));
  const read = await Promise.all(entries.map(({ sha }) => reader.read(sha)));
  assert.deepEqual([await missing, ...read.map(String)], [undefined, ...contents]);
  reader.close();
  await assert.rejects(lsTree(cwd, 'nothing'), /nothing/);
});

test('locks of a git that was killed go, those of one at work stay', async () => {
  const cwd = await repository();
  mkdirSync(join(cwd, '.git/refs/heads/a'), { recursive: true });
  const old = (Date.now() - STALE_GIT_LOCK_MS) / 1000 - 1;
  for (const path of ['index.lock', 'refs/heads/a/b.lock', 'config.lock']) writeFileSync(join(cwd, '.git', path), '');
  for (const path of ['index.lock', 'refs/heads/a/b.lock']) utimesSync(join(cwd, '.git', path), old, old);
  await clearStaleGitLocks(cwd, log);
  const left = readdirSync(join(cwd, '.git'), { recursive: true }).filter((path) => String(path).endsWith('.lock'));
  assert.deepEqual(left, ['config.lock']);
});

test('a dead proxy is left out, once, without changing any setting', async () => {
  const cwd = await repository();
  await execGit(['config', 'http.https://git.example.proxy', 'http://[::1]:7890'], { cwd });
  const proxies = await gitProxies(cwd, { PATH: process.env.PATH, HOME: cwd, HTTPS_PROXY: ' http://127.0.0.1:1 ' });
  assert.deepEqual(proxies, [
    { key: 'http.https://git.example.proxy', value: 'http://[::1]:7890' },
    'http://127.0.0.1:1',
  ]);
  const stderr = 'fatal: unable to access: Failed to connect to [::1] port 7890 after 0 ms';
  assert.equal(isDeadProxyError(stderr, ['http://[::1]:7890']), true);
  assert.equal(isDeadProxyError(stderr, ['http://[::1]:1']), false);
  const runs: (readonly string[])[] = [];
  const run = async (args: readonly string[]) => {
    runs.push(args);
    return { ok: runs.length > 1, stdout: '', stderr };
  };
  assert.equal((await withDirectRetry(run, ['fetch'], log, async () => proxies)).ok, true);
  assert.deepEqual(runs[1], [
    ...['-c', 'http.proxy=', '-c', 'https.proxy=', '-c', 'http.https://git.example.proxy='],
    'fetch',
  ]);
});
