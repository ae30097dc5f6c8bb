/*
 * Deletes a chat in a real temporary account home and looks at the disk to see which files went.
 * Each test builds a home in which the chat names one attached file, adds whatever else may hold
 * that file, and then purges. The attached file may go only if the search through everything else
 * finished without finding its key, while the transcript goes either way. The last test leaves the
 * purger out and gives the queue of postponed deletions paths that it has to refuse.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { writeFileCoalesced } from '../../../base/files/coalescedWrite.ts';
import { silentLog as log } from '../../../base/log/log.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { conversationFilesPurger } from './conversationFiles.ts';
import { PendingDeletes } from './pendingDeletes.ts';

/**
 * Thirteen digits, six hex digits and both underscores: the shape that INPUT_KEY accepts, which
 * asks for at least ten digits.
 */
const KEY = '1767000000000_a1b2c3_';

/** A chat that names an attached file. */
function newHome(fileName = `${KEY}offer.pdf`) {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'files-')));
  const transcripts = new TranscriptStore({ scope, log });
  // Gives the absolute path back, so that a test can use it as the content of another file or put
  // it in the queue.
  const put = (path: string, content: string) => {
    const file = scope.accountPath(path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
    return file;
  };
  const say = (id: string, content: string) =>
    transcripts.appendUtterance(id, { speakerId: 'user', speakerName: '我', content, kind: 'trigger' });
  // The path includes the key, so the message below is enough for the chat to name the file.
  const attached = put(`attachments/_input/${fileName}`, 'x');
  say('chat', `Read ${attached}`);
  const purge = (furtherTexts?: () => AsyncGenerator<string>) =>
    conversationFilesPurger({ scope, transcripts, log, ...(furtherTexts && { furtherTexts }) })('chat');
  const isThere = () => existsSync(attached);
  return { scope, transcripts, attached, put, say, purge, isThere };
}
type Home = ReturnType<typeof newHome>;

test('what only a deleted chat used goes with it', async () => {
  const { isThere, purge, say, transcripts } = newHome();
  // This transcript is searched without a match, so it neither saves the file nor goes itself.
  say('other', 'Nothing about it');
  assert.deepEqual(await purge(), []);
  assert.equal(isThere(), false);
  assert.equal(existsSync(transcripts.transcriptFilePath('chat')), false);
  assert.equal(existsSync(transcripts.transcriptFilePath('other')), true);
});

/**
 * Each entry makes the file needed in another place that otherHolders covers. In chat-2 the
 * similar id matters: a chat's own transcripts are told by how their names begin, and this one
 * must not be skipped as one of them.
 */
const holders: Readonly<Record<string, (home: Home) => unknown>> = {
  'another chat': ({ attached, say }) => say('other', attached),
  'a chat whose id begins alike': ({ attached, say }) => say('chat-2', attached),
  'a task': ({ attached, put }) => put('workspaces.json', JSON.stringify([attached])),
  'a scheduled job': ({ attached, put }) => put('quorvane-agent/cron/jobs.json', JSON.stringify([attached])),
  'an old run': ({ attached, put }) => put('workspace-run-archive/task.jsonl', JSON.stringify([attached])),
  'a list that can’t be written now': ({ put }) =>
    writeFileCoalesced(
      put('workspaces.json', '[]'),
      () => {
        // Nothing here names the file. It stays because a list whose new content can't reach the
        // disk makes the search fail, and a failed search deletes nothing.
        throw new Error('The disk is full');
      },
      { onError: () => {} },
    ),
  'a run that waits for a person': ({ attached, put }) => put('super-task-choice-gates/run.json', attached),
};
for (const [what, use] of Object.entries(holders)) {
  test(`an attached file that ${what} uses stays`, async () => {
    const home = newHome();
    use(home);
    await home.purge();
    assert.equal(home.isThere(), true);
  });
}

test('a file that the text of a run names stays, and so does one without a key of ours', async () => {
  const named = newHome();
  await named.purge(async function* () {
    yield `{"input":"${KEY}offer.pdf"}`;
  });
  assert.equal(named.isThere(), true);
  // Nine digits are one too few for a key, so the file is no candidate for deletion even though
  // the chat names it.
  const own = newHome('176700000_a1b2c3_my own notes.txt');
  await own.purge();
  assert.equal(own.isThere(), true);
});

test('while it can’t be told who uses a file, it stays; the transcript goes all the same', async () => {
  const { isThere, purge, transcripts } = newHome();
  // The stream breaks off before all texts were seen. The purger turns that error into an empty
  // list of unused files, and by then the transcript is already deleted.
  await purge(async function* () {
    yield '';
    throw new Error('locked');
  });
  assert.equal(isThere(), true);
  assert.equal(existsSync(transcripts.transcriptFilePath('chat')), false);
});

test('what couldn’t be deleted is tried again; nothing else is ever removed', async () => {
  const { put, scope, isThere, attached } = newHome();
  const queue = new PendingDeletes({ scope, log });
  const outside = join(mkdtempSync(join(tmpdir(), 'own-')), 'letter.txt');
  writeFileSync(outside, 'x');
  const mine = put('settings.json', '{}');
  // Once normalized, none of these lies directly in transcripts or attachments/_input:
  // 'transcripts/..' becomes '.', for example.
  const hostile = ['', '.', '..', 'transcripts', 'transcripts/..', 'settings.json', `../../${outside}`, outside];
  put('pending-deletes.json', JSON.stringify([...hostile, 'transcripts/../settings.json', 'attachments/_input/..']));
  // A refused entry leaves the queue as well, so all 8 + 2 count although nothing was removed.
  assert.equal(await queue.retryPendingDeletes(), hostile.length + 2);
  assert.ok(existsSync(outside) && existsSync(mine) && isThere());
  assert.ok(readdirSync(scope.accountPath('transcripts')).length > 0);

  queue.queuePendingDeletes([attached, outside, mine]);
  // A new instance has to read the queue from disk. The result is 1, not 3, because the other two
  // paths were turned away when they were queued.
  assert.equal(await new PendingDeletes({ scope, log }).retryPendingDeletes(), 1);
  assert.ok(!isThere() && existsSync(outside) && existsSync(mine));
});
