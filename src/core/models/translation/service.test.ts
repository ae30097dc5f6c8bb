/*
 * Checks the translation service from a request down to the files it leaves. `open` gives a test a
 * service over its own folder with a model played by a function, and `asked` shows what really
 * went to that model. `again` opens another service over the same folder, which stands for a
 * restart. Writes are delayed, so tests call `flushCoalescedWritesSync` before they look at files
 * or restart. Deletions go through free functions that get the folder, not the service, and still
 * have to reach what a running service holds.
 */
import assert from 'node:assert/strict';
import { existsSync, lstatSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import { silentLog } from '../../../base/log/log.ts';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { conversationFileName, entryKey } from './memory.ts';
import { ContentTranslateService, deleteConversationTranslations, deleteOwnedTranslations } from './service.ts';
import { createFileDescCache, validateTranslations } from './toolDescriptions.ts';

const folder = mkdtempSync(join(tmpdir(), 'translations-'));
after(() => rmSync(folder, { recursive: true, force: true }));

type Answer = (text: string, signal: AbortSignal) => string | Promise<string>;

/**
 * The default folder is made anew for each call, so tests share no files unless they pass one on,
 * as `again` does.
 */
function open(answer: Answer = (text) => `English of ${text.length} letters`, dir = mkdtempSync(join(folder, 'a-'))) {
  const asked: string[] = [];
  const service = new ContentTranslateService({
    dir: () => dir,
    // No text here counts as secret, so the prompts reach the model unchanged.
    secretSpans: () => [],
    concurrency: 2,
    log: silentLog,
    llm: () => async (prompt, signal) => {
      // Noted before the answer is made, so an answering function already finds its own question
      // in the list.
      asked.push(prompt.prompt);
      return answer(prompt.prompt, signal);
    },
  });
  // The new service has an `asked` list of its own, which starts empty.
  return { service, asked, dir, again: () => open(answer, dir) };
}

/**
 * Eleven characters with the punctuation: this is where the 11 in the expected answers comes from.
 */
const report = { id: '1', text: '报告写好了，请看一下。' };

// Two calls at the same time with two messages each make four wishes for one text, and the model
// is asked once.
test('a text is asked for once: afterwards it is known, also after a restart and to other chats that follow', async () => {
  const { service, asked, again } = open();
  const twice = [report, { ...report, id: '2' }];
  const [first] = await Promise.all([1, 2].map(() => service.translate('a', 'en-US', twice, true)));
  assert.deepEqual(first, {
    ok: true,
    translations: { 1: 'English of 11 letters', 2: 'English of 11 letters' },
    failed: [],
  });
  assert.equal(asked.length, 1);
  flushCoalescedWritesSync();

  const later = again();
  assert.deepEqual(later.service.state('a', 'en-US', [report]).cached, { 1: 'English of 11 letters' });
  // Chat `b` hasn't agreed to follow yet, so what chat `a` knows is not offered to it.
  assert.deepEqual(later.service.state('b', 'en-US', [report]).cached, {});
  later.service.setConsent('b', 'en-US', 'follow');
  // The same text, but written by the user: it is left out of what is found for `b`.
  const own = { ...report, id: '3', user: true };
  const { cached, consent } = later.service.state('b', 'en-US', [report, own]);
  assert.deepEqual([cached, consent], [{ 1: 'English of 11 letters' }, 'follow']);
  assert.equal((await later.service.translate('b', 'en-US', [report], false)).ok, true);
  // Chat `c` asks for the translation without a look at its state first, so `translate` has to
  // search the other chats itself.
  later.service.setConsent('c', 'en-US', 'follow');
  const { translations } = await later.service.translate('c', 'en-US', [report], false);
  assert.deepEqual(translations, { 1: 'English of 11 letters' });
  assert.equal(later.asked.length, 0);
});

// The model gives the Chinese text back, which is no English, so the text is refused. The refusal
// is stored: after the restart, two automatic runs ask nothing, while the run by hand asks once
// more.
test('what no model can translate is paid for once, unless a person asks again', async () => {
  const { service, asked, again } = open((text) => text);
  service.setConsent('a', 'en-US', 'follow');
  assert.deepEqual((await service.translate('a', 'en-US', [report], false)).failed, ['1']);
  flushCoalescedWritesSync();
  const later = again();
  // Both items hold the restarted service, so it is asked twice in a row.
  for (const { service } of [{ service: later.service }, later]) await service.translate('a', 'en-US', [report], false);
  assert.deepEqual([asked.length, later.asked.length], [1, 0]);
  await later.service.translate('a', 'en-US', [report], true);
  assert.equal(later.asked.length, 1);
});

// The missing wish and the unknown language are found before the model is asked. A model that
// fails is no refusal: the second try asks again, which makes two questions.
test('nobody is asked without a wish, nor for a language that the window does not have; a failure says so', async () => {
  const { service, asked } = open(() => Promise.reject(new Error('offline')));
  const reasonOf = async (locale: string, manual: boolean) =>
    (await service.translate('a', locale, [report], manual)).reason;
  assert.deepEqual([await reasonOf('en-US', false), await reasonOf('fr', true)], ['consent', 'language']);
  assert.equal(asked.length, 0);
  // The items are worked out from left to right, so the count is read after both tries have ended.
  assert.deepEqual([await reasonOf('en-US', true), await reasonOf('en-US', true), asked.length], ['model', 'model', 2]);
});

// One end goes through the folder alone, the other through the service; both must stop what is
// under way.
for (const [what, end] of [
  ['the chat is deleted', (dir: string) => deleteConversationTranslations('a', dir)],
  ['another account comes', (_: string, service: ContentTranslateService) => service.reset()],
] as const) {
  test(`when ${what} in the middle, nothing more is asked or written`, async () => {
    const started = Promise.withResolvers<void>();
    const answered = Promise.withResolvers<string>();
    const { service, asked, dir } = open((_text, signal) => {
      // The answer comes only through the abort, and it is good English. So it is turned down for
      // being late, not for its content.
      signal.addEventListener('abort', () => answered.resolve('Too late, but well translated.'));
      started.resolve();
      return answered.promise;
    });
    // Four texts with two questions at a time: two are out when the end comes, and the other two
    // must not follow.
    const texts = ['一', '二', '三', '四'].map((id) => ({ id, text: `${report.text}${id}` }));
    const run = service.translate('a', 'en-US', texts, true);
    // Without this wait the end could come before any question was out.
    await started.promise;
    end(dir, service);
    assert.deepEqual((await run).translations, {});
    flushCoalescedWritesSync();
    assert.equal(asked.length, 2);
    assert.equal(existsSync(join(dir, 'a.json')), false);
  });
}

// The second run still holds its store when the chat is deleted, after 60 other chats were opened.
// Its late answer must neither be handed out nor bring the file back.
test('a chat that was deleted stays so, however many others were opened during its translation', async () => {
  const answers = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
  // Questions get their answers in the order in which they are asked.
  const { service, asked, dir } = open(() => answers[asked.length - 1]?.promise ?? '');
  const [first, second] = ['一', '二'].map((id) =>
    service.translate('a', 'en-US', [{ id, text: `${report.text}${id}` }], true),
  );
  answers[0]?.resolve('The first one.');
  await first;
  for (let number = 0; number < 60; number++) service.state(`other ${number}`, 'en-US', [report]);
  deleteConversationTranslations('a', dir);
  answers[1]?.resolve('The second one.');
  assert.deepEqual((await second)?.translations, {});
  flushCoalescedWritesSync();
  assert.equal(existsSync(join(dir, 'a.json')), false);
});

// A link to itself fails on reading in another way than a missing file does. The translation is
// still handed out, and nothing is saved in place of the link.
test('a file that cannot be read now is never written over', async () => {
  const { service, dir } = open();
  symlinkSync('a.json', join(dir, 'a.json')); // leads to itself
  assert.deepEqual((await service.translate('a', 'en-US', [report], true)).failed, []);
  flushCoalescedWritesSync();
  assert.ok(lstatSync(join(dir, 'a.json')).isSymbolicLink());
});

// Nothing is flushed by the test itself: should the chat be read from its file again, the pending
// write has to be finished first.
test('a chat that was left a moment ago still knows its translations', async () => {
  const { service } = open();
  await service.translate('a', 'en-US', [report], true);
  for (let number = 0; number < 60; number++) service.state(`other ${number}`, 'en-US', [report]);
  assert.deepEqual(Object.keys(service.state('a', 'en-US', [report]).cached), ['1']);
});

// The 1000 translations of 2000 characters make about two million characters, and 300 of them are
// looked up from the other chat. 1000 entries stay below the limit of a conversation, so none is
// dropped.
test('a long chat finds hundreds of translations in another one without stopping the application', async () => {
  const { service, again } = open();
  const items = Array.from({ length: 1000 }, (_, id) => ({ id: `${id}`, text: `${report.text.repeat(100)}${id}` }));
  const store = service.store('a');
  // Stored directly under entry keys, without asking the model.
  for (const { id, text } of items) store.set(new Map([[entryKey(id, 'en', text), 'x'.repeat(2000)]]));
  flushCoalescedWritesSync();
  const later = again();
  later.service.setConsent('b', 'en-US', 'follow');
  const start = workedTime();
  assert.equal(Object.keys(later.service.state('b', 'en-US', items.slice(0, 300)).cached).length, 300);
  assert.ok(workedTime() - start < 3000);
});

// Deleting a task takes its own entries and leaves those of `task-2`. Deleting the chat also takes
// the damaged copy set aside, since that holds text of the chat. `b.json` remains because the wish
// of `b` is stored there.
test('translations go with their chat or their task, also from the other chats that look for them', async () => {
  const { service, dir } = open();
  const items = [
    { ...report, owner: 'task-1' },
    { ...report, id: '2', text: '这是另外一件事。', owner: 'task-2' },
  ];
  await service.translate('a', 'en-US', items, true);
  deleteOwnedTranslations('a', 'task-1', dir);
  assert.deepEqual(Object.keys(service.state('a', 'en-US', items).cached), ['2']);
  writeFileSync(join(dir, 'a.json.corrupt-1'), report.text);
  deleteConversationTranslations('a', dir);
  service.setConsent('b', 'en-US', 'follow');
  // The same texts were known a moment ago; the shared index must have let go of them together
  // with the chat.
  assert.deepEqual(service.state('b', 'en-US', items).cached, {});
  flushCoalescedWritesSync();
  assert.deepEqual(readdirSync(dir).sort(), ['.shared-index.json', 'b.json']);
});

// An index of another version counts as lost. While it is built again from the files of the chats,
// a damaged one among them must not keep the others from being found.
test('the index of all chats is made anew when it is lost or damaged', async () => {
  const { service, dir, again } = open();
  await service.translate('a', 'en-US', [report], true);
  flushCoalescedWritesSync();
  writeFileSync(join(dir, '.shared-index.json'), '{"version":2}');
  writeFileSync(join(dir, 'damaged.json'), '{');
  const later = again();
  later.service.setConsent('b', 'en-US', 'follow');
  assert.deepEqual(Object.keys(later.service.state('b', 'en-US', [report]).cached), ['1']);
});

// Spaces around an id don't count. The other ids would collide or be no fit file name once their
// characters are replaced, so they must still give four different names; the empty id gets one as
// well.
test('ids that differ only in unsafe characters have files of their own', () => {
  assert.equal(conversationFileName(' chat-1 '), 'chat-1.json');
  const names = ['a/b', 'a:b', '../a', ''].map(conversationFileName);
  assert.equal(new Set(names).size, 4);
  assert.ok(names.every((name) => /^[\w-]+\.json$/.test(name)));
});

test('descriptions of tools: what is fit is taken, the newest are kept', () => {
  const inputs = ['Reads a file', 'Writes a file'];
  // The second description came back unchanged in English: its place stays undefined, and the
  // first is taken all the same.
  const fenced = '```json\n{"items": ["读取文件", "Writes a file"]}\n```';
  assert.deepEqual(validateTranslations(fenced, inputs, 'zh'), ['读取文件', undefined]);
  // Here the answer as a whole is of no use: empty, an error, one item for two inputs, or plain
  // talk. One that is too short can't be matched to its inputs.
  for (const raw of ['', 'Error: 402', '["读取文件"]', 'sorry']) {
    assert.equal(validateTranslations(raw, inputs, 'zh'), undefined, raw);
  }
  const file = join(folder, 'descriptions.json');
  let clock = 1;
  // The times are 1, 2 and 3 and two entries may stay, so `a` goes.
  const cache = createFileDescCache(file, () => clock++, 2);
  for (const key of ['a', 'b', 'c']) cache.set(new Map([[key, `t${key}`]]));
  flushCoalescedWritesSync();
  const kept = createFileDescCache(file);
  assert.deepEqual(['a', 'b', 'c'].map(kept.get), [undefined, 'tb', 'tc']);
});
