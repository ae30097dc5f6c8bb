/*
 * Runs git, and small shell scripts in its place, through execGit and isGitAvailable. The scripts
 * bring about what real git seldom does on demand: endless output, a hanging child, a stream held
 * open. The other tests need an installed git and check what its settings and environment let
 * through.
 */
import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../../tests/until.ts';
import { isPidAlive } from '../processes/alive.ts';
import { isGitAvailable } from './available.ts';
import { execGit, liveGitProcesses } from './run.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'git-'));

/** Stands in for git. */
function program(script: string): string {
  const path = join(newFolder(), 'git');
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

test('output ends at the limit, errors tell themselves, and a missing program is told apart', async () => {
  // 100000 bytes are offered and 100 kept: the chunk that crosses the limit is cut, and the
  // program ended.
  const long = await execGit([], { gitPath: program('yes | head -c 100000'), maxBytes: 100 });
  assert.deepEqual([long.stdout.length, long.truncated], [100, true]);
  const failed = await execGit(['no-such-command']);
  assert.deepEqual([failed.code, failed.missing], [1, false]);
  assert.match(failed.stderr, /is not a git command/);
  assert.equal((await execGit([], { gitPath: join(newFolder(), 'git') })).missing, true);
});

test('a run that takes too long is ended with all that it has started', async () => {
  // Prints the process number of the background sleep, so the test can follow a grandchild that
  // execGit never sees.
  const gitPath = program('sleep 60 & echo $!; sleep 60');
  let pid = 0;
  // On a busy computer it may take longer until it has started anything.
  for (let timeoutMs = 500; pid === 0; timeoutMs *= 2) {
    // The result comes at the timeout, before the program has exited, hence the null code. Without
    // output the number stays 0, and the next round waits twice as long.
    const { code, stdout, timedOut } = await execGit([], { gitPath, timeoutMs });
    assert.deepEqual([code, timedOut], [null, true]);
    pid = Number(stdout);
  }
  // Ending the tree goes on after the result is given, so this has to wait for it.
  await until(() => !isPidAlive(pid) && liveGitProcesses() === 0);
});

test('a run is over soon after its end, though somebody still holds its output open', async () => {
  // The background sleep inherits stdout and delays its closing by 3 seconds; the result comes
  // from the timer that starts at exit, after 2.
  const { code, stdout } = await execGit([], { gitPath: program('sleep 3 & echo done') });
  assert.deepEqual([code, stdout], [0, 'done\n']);
});

test("a repository's hooks don't run, and neither do those of whoever started the application", async () => {
  const cwd = newFolder();
  await execGit(['init', '-q'], { cwd });
  // Git skips hooks that aren't executable, so without this mode the test would prove nothing.
  writeFileSync(join(cwd, '.git/hooks/pre-commit'), '#!/bin/sh\ntouch hooked\n', { mode: 0o755 });
  // If this variable reached git, the commit would look for its repository in an empty folder and
  // fail.
  const env = { ...process.env, GIT_DIR: newFolder() };
  const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b.example'];
  const { code, stderr } = await execGit([...identity, 'commit', '--allow-empty', '-m', 'x'], { cwd, env });
  assert.equal(code, 0, stderr);
  assert.equal(existsSync(join(cwd, 'hooked')), false);
});

test("the Mac's stand-in for git is never started", async () => {
  const on = (hasTools: boolean) => ({ platform: 'darwin' as const, hasMacTools: async () => hasTools });
  // The answer comes before any program is started; with the tools present, the next line really
  // runs the git at that path.
  assert.equal(await isGitAvailable('/usr/bin/git', on(false)), false);
  assert.equal(await isGitAvailable('/usr/bin/git', on(true)), true);
  assert.equal(await isGitAvailable(null), false);
});
