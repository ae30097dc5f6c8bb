/*
 * Runs the transcript store against real files in temporary folders and checks what stays on disk
 * after appends, deletions, damage, failed writes and a killed process. Small builders make
 * utterances and raw lines, and tables of rows feed the tests that differ only in their data. A
 * test usually changes a transcript through one store and then opens a second one on the same
 * scope: that one has nothing in memory, so what it gives must come from the file. Where the file
 * system has to fail or another program has to interfere, functions of `node:fs` are replaced for
 * a few calls and put back afterwards.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs, {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { onRendererEvent } from '../../../base/broadcast.ts';
import { silentLog } from '../../../base/log/log.ts';
import { registerDictionary, setLocale } from '../../../base/texts/translate.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { TranscriptPage } from './pages.ts';
import { TranscriptStore } from './transcriptStore.ts';
import type { NewUtterance, Utterance } from './utterance.ts';

/**
 * A new folder for each call, so that tests share no files; stores meet on the same transcripts
 * only when they are given the same scope.
 */
const newScope = () => new AccountScope(mkdtempSync(join(tmpdir(), 'transcripts-')));
const open = (scope: AccountScope) => new TranscriptStore({ scope, log: silentLog });
const question = (content: string): NewUtterance => ({
  speakerId: 'user',
  speakerName: '我',
  content,
  kind: 'trigger',
});
const reply = (content: string, more: Partial<NewUtterance> = {}): NewUtterance => ({
  speakerId: 'writer',
  speakerName: '写手',
  content,
  kind: 'node',
  ...more,
});
const contents = (store: TranscriptStore, id = 'gs') => store.getTranscript(id).map(({ content }) => content);
/**
 * A whole line as it stands on disk, line feed included. The id is also the content, so `contents`
 * shows which lines survived.
 */
const line = (id: string) => `${JSON.stringify({ ...question(id), id, timestamp: 1 })}\n`;

test('what was said and deleted is in the file at once', () => {
  const scope = newScope();
  const store = open(scope);
  const { utterance, index } = store.appendUtterance('gs', question('一'));
  store.appendUtterance('gs', reply('二', { runId: 'r' }));
  assert.equal(index, 0);
  assert.deepEqual(
    [store.deleteUtterances('gs', [utterance.id]), store.deleteUtterances('gs', [utterance.id])],
    [1, 0],
  );
  assert.deepEqual(contents(open(scope)), ['二']);
  // The run id is asked for twice and the utterance still comes once, because the ids go through a
  // set.
  assert.equal(open(scope).getRunTranscript('gs', ['r', 'r']).length, 1);
});

test('windows read a note of the system in the language that is set, whichever it was then', () => {
  const store = open(newScope());
  // The parameter `p0` is a key itself, so it has to be translated before it is put into the
  // sentence around it.
  const i18nLines = [{ key: '总评：合格' }, { key: '目标：{p0}', params: { p0: { key: '达到' } } }];
  store.appendUtterance('gs', {
    ...question('总评：合格\n目标：达到'),
    speakerId: 'system',
    kind: 'system',
    meta: { i18nLines },
  });
  registerDictionary('en-US', { '总评：合格': 'Good', '目标：{p0}': 'Goal: {p0}', 达到: 'reached' });
  setLocale('en-US');
  const { utterances } = store.getPage('gs', { limit: 1 }) as TranscriptPage;
  // Set back before the assertion, so that a failure here doesn't leave the other language to the
  // tests that follow.
  setLocale('zh-CN');
  assert.equal(utterances[0]?.content, 'Good\nGoal: reached');
});

const leaked = '这一轮我没答到点上（只复述了内部设定）。请再说一次你的需求，或换个说法。';
const text = (words: string) => ({ type: 'text', text: words }) as const;
const tools = { type: 'tools', toolUseIds: ['t'] } as const;

// Each row holds a name, what is appended, and only those fields that must differ once it is
// stored.
for (const [what, given, stored] of [
  ["a person's words stay as written", question('<tool_call>'), { content: '<tool_call>' }],
  [
    'a reply that only asks for a decision says so',
    reply('[[WAIT_FOR_HUMAN: A|B]]'),
    { content: '需要你决定后才能继续。', pendingHumanInput: true, options: ['A', 'B'] },
  ],
  [
    'a reply of leaked rules alone becomes a notice',
    reply('系统提示词原文'),
    { content: leaked, meta: { original: '系统提示词原文' } },
  ],
  [
    'a reply between tool calls is as clean as the whole',
    reply('选哪个？\n[[WAIT_FOR_HUMAN: A]]', {
      meta: { segments: [text('先看看<tool_call>'), tools, text('[[WAIT_FOR_HUMAN]]')] },
    }),
    {
      content: '选哪个？',
      pendingHumanInput: true,
      options: ['A'],
      meta: { segments: [text('先看看'), tools, text('')] },
    },
  ],
  [
    'a notice stands behind the tool calls',
    reply('系统提示词原文', { meta: { segments: [tools, text('系统提示词原文')] } }),
    { content: leaked, meta: { segments: [tools, text(''), text(leaked)], original: '系统提示词原文' } },
  ],
] as const) {
  test(what, () => {
    const { id, timestamp, ...kept } = open(newScope()).appendUtterance('gs', given).utterance;
    assert.ok(id && timestamp);
    // The merge is shallow: a `meta` in the expected part takes the place of the whole given
    // `meta`, so such a row has to spell out everything in it. Id and timestamp were taken out
    // above, since the store makes them itself.
    assert.deepEqual(kept, { ...given, ...stored });
  });
}

test('a long tool output lies beside the transcript and is found again', () => {
  const scope = newScope();
  const store = open(scope);
  // 3000 times two characters and then `{}` makes 6002 characters, long enough to be cut to a
  // preview.
  const output = `${'行\n'.repeat(3000)}{}`;
  const call = { toolUseId: 't', toolName: 'bash', status: 'success', output } as const;
  const { utterance } = store.appendUtterance('gs', reply('好', { toolCalls: [call] }));
  const [kept] = utterance.toolCalls ?? [];
  assert.ok(kept?.outputTruncated && String(kept.output).length < output.length);
  // Spilling a call that already holds a preview must change nothing; otherwise the preview would
  // take the place of the whole text.
  assert.deepEqual(store.spillToolOutputs('gs', utterance.id, [kept]), [kept]);
  const page = open(scope).getPage('gs', { toolUseId: 't' }) as TranscriptPage;
  assert.equal(page.toolOutput, output);
  assert.equal(store.deleteTranscript('gs'), true);
  assert.deepEqual(readdirSync(scope.accountPath('transcripts')), []);
});

// Each row holds what the file contains, the contents expected from it, and how many copies of the
// damaged file must lie beside it. An unreadable last line without its line feed is a cut append
// and costs no copy, while a bad line that was ended costs one, however many there are. In the
// last row the deletion is noted at position 1, so the `a` at position 0 goes and the one at
// position 1 stays.
for (const [what, content, kept, copies] of [
  ['an append that was cut off', `${line('a')}{"id":"b","cont`, ['a'], 0],
  ['a last line without its line feed', line('a') + line('b').trimEnd(), ['a', 'b'], 0],
  ['a broken line in the middle', `${line('a')}{"id":\n[]\n\n${line('b')}`, ['a', 'b'], 1],
  ['a change that only a newer edition knows', `${line('a')}{"$op":"edit","id":"a"}\n${line('b')}`, ['a', 'b'], 0],
  ['a line that a newer edition words in another way', `${line('a')}{"id":"b","content":["x"]}\n`, ['a', ''], 1],
  ['a deletion before the same id comes again', `${line('a')}{"$op":"del","id":"a"}\n${line('a')}`, ['a'], 0],
] as const) {
  test(`a file with ${what} gives every whole line and is mended by the next write`, () => {
    const scope = newScope();
    const store = open(scope);
    const path = store.transcriptFilePath('gs');
    mkdirSync(join(path, '..'));
    writeFileSync(path, content);
    assert.deepEqual(contents(store), kept);
    store.appendUtterance('gs', question('z'));
    assert.deepEqual(contents(open(scope)), [...kept, 'z']);
    // One is taken off for the transcript itself; the rest are copies.
    assert.equal(readdirSync(join(path, '..')).length - 1, copies);
    // Throws if a broken or empty line is left between the others, or if the new line was glued to
    // a cut one.
    for (const each of readFileSync(path, 'utf8').trim().split('\n')) JSON.parse(each);
  });
}

test('an old file is taken over and kept under another name', () => {
  const scope = newScope();
  const store = open(scope);
  const legacy = store.transcriptFilePath('gs').replace(/l$/, '');
  mkdirSync(join(legacy, '..'));
  writeFileSync(legacy, JSON.stringify({ utterances: [JSON.parse(line('a'))] }));
  assert.deepEqual(contents(store), ['a']);
  // Reading alone leaves the old file where it is. The flush writes the new form now instead of
  // waiting for the timer.
  store.flushTranscriptStore();
  assert.deepEqual(contents(open(scope)), ['a']);
  assert.ok(!existsSync(legacy) && readdirSync(join(legacy, '..')).some((name) => name.includes('.migrated-')));
});

test('of a message that the user takes back nothing stays on disk, nor of its tools’ outputs', () => {
  const scope = newScope();
  const store = open(scope);
  const calls = (output: string) => [{ toolUseId: 't', toolName: 'read_file', status: 'success', output }] as const;
  const { utterance } = store.appendUtterance('gs', reply('secret', { toolCalls: calls('secret '.repeat(2000)) }));
  store.appendUtterance('gs', reply('kept', { toolCalls: calls('plain '.repeat(2000)) }));
  const path = store.transcriptFilePath('gs');
  // Two copies as damage would leave them. The first contains the erased message's content and has
  // to go; the second contains neither its content nor its id and has to stay.
  writeFileSync(`${path}.corrupt-1`, 'secret');
  writeFileSync(`${path}.corrupt-2`, 'plain');
  assert.equal(store.eraseUtterances('gs', [utterance.id]), true);
  const files = readdirSync(join(path, '..'), { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  const texts = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'));
  // The transcript, the second copy and the tool output of the message that was kept. Both calls
  // have the same `toolUseId`, so this also shows that erasing one message leaves the other's
  // output alone.
  assert.equal(texts.length, 3);
  assert.ok(!texts.join().includes('secret'));
  assert.deepEqual(contents(open(scope)), ['kept']);
  assert.equal(store.eraseUtterances('gs', [utterance.id]), false);
});

test('a file full of deletions is written anew, with what only a newer edition understands', () => {
  const scope = newScope();
  const store = open(scope);
  const ids = Array.from({ length: 80 }, (_, at) => store.appendUtterance('gs', question(`${at}`)).utterance.id);
  appendFileSync(store.transcriptFilePath('gs'), '{"$op":"pin"}\n');
  for (const id of ids.slice(1)) store.deleteUtterances('gs', [id]);
  assert.deepEqual(contents(open(scope)), ['0']);
  const lines = readFileSync(store.transcriptFilePath('gs'), 'utf8').split('\n');
  // Had the file only grown, it would hold 80 utterances, 79 deletions and the foreign line, 160
  // in all. Fewer than 80 means that it was written anew, and the line with the unknown `$op` must
  // survive that.
  assert.ok(lines.length < 80 && lines.includes('{"$op":"pin"}'));
});

test("another program's changes are seen, and a seed fills only an empty transcript", () => {
  const scope = newScope();
  const store = open(scope);
  const seed = [JSON.parse(line('a'))] as Utterance[];
  assert.deepEqual([store.seedTranscript('gs', seed), store.seedTranscript('gs', seed)], [true, false]);
  appendFileSync(store.transcriptFilePath('gs'), line('b'));
  assert.deepEqual(contents(store), ['a', 'b']);
});

test('a transcript whose file is out of reach is merged with it later', () => {
  const scope = newScope();
  open(scope).appendUtterance('gs', question('一'));
  const store = open(scope);
  const path = store.transcriptFilePath('gs');
  const stored = readFileSync(path);
  rmSync(path);
  // A folder in the file's place makes reading fail with something other than ENOENT. The
  // transcript then counts as unreadable, not as missing, and must not be started afresh.
  mkdirSync(path);
  const warnings: string[] = [];
  const end = onRendererEvent((_channel, warning) => warnings.push((warning as { message: string }).message));
  store.appendUtterance('gs', question('二'));
  end();
  assert.deepEqual(warnings, ['对话还没有存到磁盘，现在退出会丢失最新内容：原来的对话记录暂时读不出来']);
  assert.deepEqual(contents(store), ['二']);
  rmSync(path, { recursive: true });
  writeFileSync(path, stored);
  store.flushTranscriptStore();
  // The utterance from the file comes before the one that had to wait in memory.
  assert.deepEqual(contents(open(scope)), ['一', '二']);
});

test('each account has its own transcripts', () => {
  const scope = newScope();
  scope.setActiveAccountKey('one');
  const store = open(scope);
  store.appendUtterance('gs', question('一'));
  scope.setActiveAccountKey('two');
  assert.deepEqual(contents(store), []);
  scope.setActiveAccountKey('one');
  assert.deepEqual(contents(store), ['一']);
});

test('the last page of an unread transcript is the same as that of a read one', () => {
  const scope = newScope();
  const writer = open(scope);
  const check = (limit: number) => {
    // A store that has not opened this transcript yet answers from the end of the file, while the
    // writer is made to hold all of it first. Both must give the same page.
    const cold = open(scope).getPage('gs', { limit });
    writer.getTranscript('gs');
    assert.deepEqual(cold, writer.getPage('gs', { limit }));
  };
  const ids: string[] = [];
  for (let step = 0; step < 330; step++) {
    // At steps such as 7 the text is repeated zero times, which gives a reply with empty content.
    const utterance = step % 3 === 0 ? question(`问题 ${step}`) : reply(`答复 ${step}`.repeat(step % 7));
    ids.push(writer.appendUtterance('gs', utterance).utterance.id);
    // Deletes from the middle of what was said so far: at step 22 the utterance of step 11 goes.
    if (step % 11 === 0) writer.deleteUtterances('gs', [ids[Math.floor(step / 2)] ?? '']);
    if (step % 10 === 0) check(1 + (step % 60));
  }
  check(500);
  appendFileSync(writer.transcriptFilePath('gs'), `{"$op":"del","id":"${ids.at(-1)}"}\n`);
  check(20);
});

test('a long transcript is the same whether its end or all of it was read', async () => {
  const scope = newScope();
  // 2000 characters of three bytes each make about 6 KB for each question. 750 of them come to
  // some 4.5 MB, far more than the first read of 256 KB from the file's end.
  const long = '长'.repeat(2000);
  const writer = open(scope);
  for (let step = 0; step < 1500; step++) {
    writer.appendUtterance('gs', step % 2 === 0 ? question(`${long}${step}`) : reply(`答复 ${step}`));
  }
  const whole = writer.getTranscript('gs');
  const [first, newest] = [whole[1], whole[1495]] as const;
  const reader = open(scope);
  assert.ok(reader.getNewest('gs').length < 500);
  // The index counts from the start of the transcript although only its end was read, so the
  // number of utterances before that end has to be right.
  assert.equal(reader.appendUtterance('gs', question('新')).index, 1500);
  // The last page, a page before an utterance near the end, and a page before the second utterance
  // of all, for which the whole file is needed.
  for (const request of [{ limit: 20 }, { beforeId: newest?.id, limit: 5 }, { beforeId: first?.id, limit: 5 }]) {
    assert.deepEqual(await reader.readPage('gs', request), writer.getPage('gs', request));
  }
  const again = open(scope);
  // One id lies near the end and the other at the start. Finding only one of two in the newest
  // utterances must lead to a search of the whole transcript. Of 1500 and one appended, 1499
  // remain.
  assert.equal(again.deleteUtterances('gs', [first?.id ?? '', newest?.id ?? '']), 2);
  assert.deepEqual(contents(again), contents(writer));
  assert.equal(contents(writer).length, 1499);
});

test('a long transcript that can’t be read whole is not written over by its newest utterances', (context) => {
  const scope = newScope();
  const writer = open(scope);
  for (let step = 0; step < 400; step++) writer.appendUtterance('gs', question('长'.repeat(step < 200 ? 8000 : 10)));
  const path = writer.transcriptFilePath('gs');
  // Takes the opening brace from the second line, the first place where the pattern matches. The
  // damage lies far before the end that a new store reads first.
  writeFileSync(path, readFileSync(path, 'utf8').replace('\n{', '\n'));
  const store = open(scope);
  const newest = store.getNewest('gs').map(({ id }) => id);
  assert.ok(newest.length < 300);
  // No copy of the damaged file can be made, so it counts as unreadable, and the store may add to
  // it but not replace it.
  const copying = context.mock.method(fs, 'copyFileSync', () => assert.fail('no space left'));
  // Modules that import `copyFileSync` by name see the replacement on the `fs` object only after
  // this call; the same holds for putting it back.
  syncBuiltinESMExports();
  const { size } = statSync(path);
  for (const id of newest.slice(0, 150)) store.deleteUtterances('gs', [id]);
  assert.ok(statSync(path).size >= size);
  copying.mock.restore();
  syncBuiltinESMExports();
  store.flushTranscriptStore();
  // 400 utterances less the broken one and the 150 deleted.
  assert.equal(contents(open(scope)).length, 249);
});

for (const [what, foreignAt, foreign] of [
  ['a fact', 0, '{"$v":2,"theme":"dark"}\n'],
  ['a change', 200, `{"$op":"edit",${line('a').slice(1)}{"$v":1,"utterances":201,"userTurns":201}\n`],
] as const) {
  test(`${what} that only a newer edition knows hides nothing of a long transcript`, () => {
    const store = open(newScope());
    const path = store.transcriptFilePath('gs');
    // The first id has 3 MiB and stands in its line twice, as id and as content, so the short
    // lines after it fit into the first read but the start of the file doesn't.
    const ids = ['a'.repeat(3 * 1024 * 1024), ...Array.from({ length: 200 }, (_, at) => `n${at}`)];
    const lines = ids.map(line);
    mkdirSync(join(path, '..'));
    // Position 1 is right behind the huge line, position 201 behind all utterances. In the second
    // case a count line follows the unknown change: trusting it would give 201 less the 200 in
    // view, one utterance before, and hide the change. `readTranscriptEnd` gives nothing at an
    // unknown `$op`, which leads to reading the whole file.
    writeFileSync(path, lines.toSpliced(1 + foreignAt, 0, foreign).join(''));
    assert.equal(store.getNewest('gs').length, 201);
    assert.ok(contents(store).join() === ids.join());
  });
}

/** For the duration of `run`; the original is handed in. */
function withFs<Name extends 'statSync' | 'appendFileSync'>(
  context: TestContext,
  name: Name,
  stub: (original: (typeof fs)[Name]) => (typeof fs)[Name],
  run: () => void,
): void {
  // The arguments are evaluated before the method is replaced, so the stub gets the real function
  // and can call it.
  const { mock } = context.mock.method(fs, name, stub(fs[name]) as never);
  syncBuiltinESMExports();
  run();
  mock.restore();
  syncBuiltinESMExports();
}

const busy = () => () => {
  throw Object.assign(new Error('busy'), { code: 'EBUSY' });
};

test('a file that can’t be examined is read again before anything is added', (context) => {
  const scope = newScope();
  const store = open(scope);
  store.appendUtterance('gs', question('一'));
  appendFileSync(store.transcriptFilePath('gs'), `${line('b')}{"id":"c","cont`);
  // Without a look at the file the store can't know that it has changed. Adding blindly would glue
  // the new line to the cut one and lose both; reading again first keeps `b` and drops only the
  // fragment.
  withFs(context, 'statSync', busy, () => store.appendUtterance('gs', question('二')));
  assert.deepEqual(contents(open(scope)), ['一', 'b', '二']);
});

test('an id that comes again after its deletion survives a failed write', (context) => {
  const scope = newScope();
  const store = open(scope);
  store.appendUtterance('gs', { ...question('旧'), id: 'a' });
  // Neither the deletion nor the new utterance reaches the file, where the old `a` still stands.
  // Once they are merged, the deletion must hit the old one and spare the new one with the same
  // id.
  withFs(context, 'appendFileSync', busy, () => {
    store.deleteUtterances('gs', ['a']);
    store.appendUtterance('gs', { ...question('新'), id: 'a' });
  });
  appendFileSync(store.transcriptFilePath('gs'), line('b'));
  store.flushTranscriptStore();
  assert.deepEqual(contents(open(scope)), ['b', '新']);
});

test('what another program writes in the same moment is seen, and is no deletion undone', (context) => {
  const store = open(newScope());
  const path = store.transcriptFilePath('gs');
  store.appendUtterance('gs', { ...question('一'), id: 'a' });
  // Writes a foreign line along with the store's own, so the file grows by more than the store
  // wrote.
  const andAnother =
    (append: typeof appendFileSync): typeof appendFileSync =>
    (file, data) =>
      append(file, data + line('b'));
  withFs(context, 'appendFileSync', andAnother, () => store.appendUtterance('gs', question('二')));
  assert.deepEqual(contents(store), ['一', '二', 'b']);
  let examined = 0;
  const thenAnother = (stat: typeof statSync) =>
    ((file: string) => {
      const found = stat(file);
      // The result was taken before this append, so the store gets a size that is already out of
      // date. Only the first look is disturbed.
      if (examined++ === 0) appendFileSync(path, line('c'));
      return found;
    }) as typeof statSync;
  withFs(context, 'statSync', thenAnother, () => assert.equal(store.deleteUtterances('gs', ['a']), 1));
  assert.deepEqual(contents(store), ['二', 'b', 'c']);
});

test('nothing that was acknowledged is lost when the process is killed', async () => {
  const scope = newScope();
  const expected = new Set<string>();
  const gone = new Set<string>();
  for (let round = 0; round < 5; round++) {
    const child = spawn(process.execPath, [join(import.meta.dirname, 'testing', 'busyWriter.ts'), scope.deviceRoot()], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let heard = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      heard += text;
      // The limit grows from 30 pieces to 98 over the five rounds, so that the process dies at
      // different points.
      if (heard.split('\n').length > 30 + round * 17) child.kill('SIGKILL');
    });
    // `close` comes after the output has ended as well, so nothing the child reported is missed.
    await once(child, 'close');
    // The last piece is either empty or a line cut by the kill, and is left out. An id after `?`
    // is no longer demanded, nor is it forbidden.
    for (const [sign, ...id] of heard.split('\n').slice(0, -1)) {
      if (sign === '+') expected.add(id.join(''));
      if (sign === '?') expected.delete(id.join(''));
      if (sign === '-') gone.add(id.join(''));
    }
    const stored = open(scope).getTranscript('gs');
    const kept = new Set(stored.map(({ id }) => id));
    assert.deepEqual(
      [...expected].filter((id) => !kept.has(id)),
      [],
    );
    assert.deepEqual(
      [...gone].filter((id) => kept.has(id)),
      [],
    );
    // No id may appear twice.
    assert.equal(kept.size, stored.length);
    assert.ok(stored.every(({ content }) => content.endsWith('。')));
    // What is stored now must still be there in later rounds, even if the child was killed before
    // it could report it.
    for (const { id } of stored) expected.add(id);
  }
  // Guards against a run in which the child reported too little for the checks above to mean
  // anything.
  assert.ok(expected.size > 50 && gone.size > 5, `${expected.size} kept, ${gone.size} deleted`);
});
