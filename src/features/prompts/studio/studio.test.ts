/*
 * Plays the prompt studio through its commands, with real runner and store but with a scripted
 * model, a small catalogue and temporary folders. Most tests get their parts from openStudio, send
 * requests through `ask`, and let a callback answer for the model. Runs go on in the background,
 * so a test waits for `ended` or polls isRunning before it reads the saved session. The tests near
 * the end call the choice of experts and the reading of replies directly.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import { openDictionaries } from '../../../base/texts/dictionaries.ts';
import { setLocale } from '../../../base/texts/translate.ts';
import type { PromptStudioEvent, PromptStudioSession } from '../../../bridge/requests/promptStudio.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { registerPromptStudio } from './commands.ts';
import { type CatalogEntry, pickExperts } from './panel.ts';
import { collectQuestions, parseHostOutput, parseRoleOutput } from './replies.ts';
import { PromptStudioRunner, type StudioCall } from './runner.ts';
import { PromptStudioStore } from './sessions.ts';

/**
 * One parent for the folders of all tests, so a single removal at the end clears everything.
 */
const folder = mkdtempSync(join(tmpdir(), 'studio-'));
after(() => rmSync(folder, { recursive: true, force: true }));
openDictionaries([join(import.meta.dirname, '..')]);
// One test switches to English, and the expected texts of the others are Chinese.
afterEach(() => setLocale('zh-CN'));

const expert = (id: string, department: string, description = ''): CatalogEntry => {
  return { id, name: id, description, department, tags: [], systemPrompt: `Persona of ${id}` };
};
/**
 * Two entries share a department, and the last one mentions contracts in its description without
 * being a specialist; the test on picking experts depends on both.
 */
const catalog = [
  expert('合同审阅', '法务'),
  expert('合同起草', '法务', '起草合同'),
  expert('采购专员', '采购', '签采购合同'),
  expert('general_assistant', '通用', '合同'),
];

type Reply = string | Error | Promise<string>;

/** `reply` answers as whoever is asked. */
function openStudio(reply: (call: StudioCall, number: number) => Reply, now: () => number = Date.now) {
  // Each studio gets an account folder of its own, so no test sees the sessions of another.
  const home = mkdtempSync(join(folder, 'account-'));
  const store = new PromptStudioStore({ accountPath: (...parts) => join(home, ...parts) });
  const events: PromptStudioEvent[] = [];
  const calls: StudioCall[] = [];
  // Settles at the first end of a run and stays settled, so a second run in the same test has to
  // be awaited through isRunning. A cancel needs no entry in the list of types below, as `done`
  // follows it.
  const ended = Promise.withResolvers<void>();
  const runner = new PromptStudioRunner({
    store,
    now,
    catalog: () => catalog,
    tell(event) {
      events.push(event);
      if (['done', 'waiting-user', 'error'].includes(event.type)) ended.resolve();
    },
    async llm(call) {
      // push returns the new length, so the first call has number 1. The call is noted before the
      // answer is awaited, and so even unanswered calls are counted.
      const answer = await reply(call, calls.push(call));
      // A callback can simply return an Error to let the model fail.
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  const { registry, ask } = openRegistry();
  registerPromptStudio(registry, { store, runner });
  // Pending writes are forced out first, so the names show what really ends up on disk. The folder
  // may be missing if nothing was ever written.
  const files = () => {
    flushCoalescedWritesSync();
    return existsSync(store.dir()) ? readdirSync(store.dir()) : [];
  };
  return { store, runner, events, calls, ask, files, ended: ended.promise };
}

/**
 * The goal is the same in every round unless a test passes other sections, so the second round
 * finds nothing to change.
 */
const host = (fields: object) => JSON.stringify({ sections: { goal: '审合同' }, ...fields });
const isHost = ({ role }: StudioCall) => role.kind === 'host';
const newest = ({ versions }: PromptStudioSession) => versions.at(-1);

test('the panel speaks in turn, the host merges, and a round that changes nothing is the last', async () => {
  // The answers are untidy on purpose: the host wraps its JSON in prose and a code fence, and the
  // roles use Chinese field names and leave a comma before the closing brace.
  const { ask, calls, ended, events, store } = openStudio((call) =>
    isHost(call)
      ? `好的：\n\`\`\`json\n${host({ 总结: '更清楚' })}\n\`\`\``
      : '{"建议": ["写明期限"], "revised": {"背景": "供应商"},}',
  );
  const created = await ask('PROMPT_STUDIO_CREATE', { goal: ' 帮我审一份\n采购合同 ', maxRounds: 9 });
  // The line break in the goal becomes a blank in the title only, and the wanted 9 rounds are cut
  // to 5.
  assert.deepEqual([created.title, created.maxRounds, created.status], ['帮我审一份 采购合同', 5, 'idle']);
  assert.equal(calls.length, 0);
  await ask('PROMPT_STUDIO_RUN_ROUND', { id: created.id });
  // The first run is still under way here, so both a second run and an edit must be refused.
  await assert.rejects(async () => ask('PROMPT_STUDIO_RUN_ROUND', { id: created.id }), { code: 'STUDIO_BUSY' });
  await assert.rejects(async () => ask('PROMPT_STUDIO_EDIT', { id: created.id, sections: {} }), {
    code: 'STUDIO_BUSY',
  });
  await ended;
  // The first six calls are one full round: three fixed roles, two experts picked for the request,
  // and the host.
  const names = calls.slice(0, 6).map(({ role }) => role.name);
  assert.deepEqual(names, ['需求分析师', '提示词工程师', '质检审核', '采购专员', '合同审阅', '主持人']);
  // The second speaker's prompt already carries what the first one said, with the Chinese section
  // name turned into its key.
  assert.match(calls[1]?.prompt ?? '', /## 需求分析师\n- \(general\) 写明期限\n改写：\n- background: 供应商/);
  assert.match(calls[3]?.systemPrompt ?? '', /^Persona of 采购专员\n\n你作为「采购专员」/);
  const session = store.get(created.id);
  // The seed keeps the line break and is only trimmed. The host's goal in round 2 equals that of
  // round 1, which ends the run after two of five possible rounds but still leaves a version.
  assert.deepEqual(
    session?.versions.map(({ by, sections, note }) => [by, sections.goal, note]),
    [
      ['seed', '帮我审一份\n采购合同', '用户原话'],
      ['host', '审合同', '第 1 轮合并各方意见'],
      ['host', '审合同', '第 2 轮合并各方意见'],
    ],
  );
  assert.deepEqual([session?.rounds.length, session?.rounds[0]?.summary, events.at(-1)?.type], [2, '更清楚', 'done']);
});

test('a newer state has a later time, though the clock stands or is set back', async () => {
  // Stands still during the start and is then set back by a second while the run is on.
  let clock = 2000;
  const { ask, ended, events } = openStudio(
    () => '{}',
    () => clock,
  );
  const { id } = await ask('PROMPT_STUDIO_CREATE', { goal: 'x' });
  // It comes to the page after the first event.
  const started = await ask('PROMPT_STUDIO_RUN_ROUND', { id });
  clock = 1000;
  await ended;
  const times = [started, ...events.map(({ session }) => session)].map(({ updatedAt }) => updatedAt);
  // Equality holds only if the times are free of repetitions and already rising. The sort compares
  // them as texts, which orders them correctly because they have the same number of digits.
  assert.deepEqual(times, [...new Set(times)].sort());
});

test('a question stops the rounds; whatever is left open counts as passed over and is never asked again', async () => {
  // The second differs from the first only by its question mark, so two of the three remain.
  const questions = ['给谁看？', '给谁看', '多长?'];
  const { ask, ended, runner, calls, store } = openStudio((call) => (isHost(call) ? host({ questions }) : '{}'));
  const { id } = await ask('PROMPT_STUDIO_CREATE', { goal: 'x' });
  await ask('PROMPT_STUDIO_RUN_ROUND', { id });
  await ended;
  const waiting = store.get(id);
  assert.deepEqual(
    [waiting?.status, waiting?.questions.map(({ text }) => text)],
    ['waiting_user', ['给谁看？', '多长?']],
  );
  // The answer holds `$&` and `{p0}`, which a text replacement or a translation would expand. It
  // has to reach the prompt unchanged apart from the trimming.
  const answers = [{ questionId: waiting?.questions[0]?.id ?? '', answer: ' $& {p0} ' }];
  const started = await ask('PROMPT_STUDIO_RUN_ROUND', { id, answers, force: true });
  // The second question got no answer, so it is stored with an empty one and no longer counts as
  // open.
  assert.deepEqual(
    started.questions.map(({ answer }) => answer),
    ['$& {p0}', ''],
  );
  // `ended` was settled by the first run already, so the second is awaited by polling; each turn
  // lets pending work go on.
  while (runner.isRunning(id)) await new Promise(setImmediate);
  assert.match(calls.at(-1)?.prompt ?? '', /【用户已补充的信息】\nQ: 给谁看？\nA: \$& \{p0\}\n\n/);
  // The host asks the same questions again, but all are known, so the session ends idle and not
  // waiting.
  assert.deepEqual([store.get(id)?.status, store.get(id)?.rounds.length], ['idle', 2]);
});

test('who fails twice is passed over; without the host the best placed rewriting counts', async () => {
  const { ask, ended, store, calls } = openStudio((call) => {
    // These two fail on every attempt, so the retry doesn't save them either.
    if (isHost(call) || call.role.kind === 'analyst') return new Error('offline');
    return JSON.stringify({ revised: { goal: `${call.role.kind}的目标` } });
  });
  const { id } = await ask('PROMPT_STUDIO_CREATE', { goal: 'x', maxRounds: 1 });
  await ask('PROMPT_STUDIO_RUN_ROUND', { id });
  await ended;
  const session = store.get(id);
  const [round] = session?.rounds ?? [];
  assert.deepEqual(
    round?.opinions.map(({ status }) => status),
    ['failed', 'done', 'done'],
  );
  // Engineer and qa both rewrote the goal; the engineer is placed first and is the one named.
  assert.deepEqual(round?.changes, ['「目标」采用 提示词工程师 的改写']);
  assert.equal(session && newest(session)?.sections.goal, 'engineer的目标');
  // Two attempts for the analyst, one each for engineer and qa, and two for the host make 6. The
  // goal "x" brings in no experts.
  assert.equal(calls.length, 6);
});

test('when nobody can be reached the run says why, and the draft stays as it was', async () => {
  // Every speaker fails, so the run must give up before it turns to the host.
  const { ask, ended, store, events } = openStudio(() => new Error('没有网络'));
  const { id } = await ask('PROMPT_STUDIO_CREATE', { goal: 'x' });
  await ask('PROMPT_STUDIO_RUN_ROUND', { id });
  await ended;
  const last = events.at(-1);
  assert.deepEqual([last?.type, last?.type === 'error' && last.message], ['error', '没有网络']);
  const session = store.get(id);
  // The single version is the seed: a failed round adds none.
  assert.deepEqual([session?.status, session?.rounds[0]?.status, session?.versions.length], ['idle', 'failed', 1]);
});

test('what is stopped keeps what was said', async () => {
  const { ask, ended, events, store } = openStudio((_, number) => {
    // The cancel comes while the second speaker is being asked. The promise below never settles,
    // so the run can only end by giving up the wait.
    if (number === 2) void ask('PROMPT_STUDIO_CANCEL', { id: store.list()[0]?.id });
    return number === 1 ? '{}' : new Promise<string>(() => {});
  });
  const { id } = await ask('PROMPT_STUDIO_CREATE', { goal: 'x' });
  await ask('PROMPT_STUDIO_RUN_ROUND', { id });
  await ended;
  assert.deepEqual(
    events.slice(-2).map(({ type }) => type),
    ['cancelled', 'done'],
  );
  const [round] = store.get(id)?.rounds ?? [];
  // The first opinion was complete and stays. The second was cut off and the third never asked;
  // both count as skipped.
  assert.deepEqual(
    [round?.status, round?.opinions.map(({ status }) => status)],
    ['cancelled', ['done', 'skipped', 'skipped']],
  );
});

// Both ways have to silence a run in the same manner, so they share one test body.
for (const [what, end] of [
  ['it is deleted', ({ ask }: ReturnType<typeof openStudio>, id: string) => ask('PROMPT_STUDIO_DELETE', { id })],
  ['another account comes', ({ runner }: ReturnType<typeof openStudio>) => runner.cancelAllSilent()],
] as const) {
  test(`when ${what} in the middle of a round, nothing more is written, told or asked`, async () => {
    // Held back until the run has been ended, so the reply arrives too late.
    const answered = Promise.withResolvers<string>();
    const studio = openStudio(() => answered.promise);
    const { id } = await studio.ask('PROMPT_STUDIO_CREATE', { goal: 'x' });
    await studio.ask('PROMPT_STUDIO_RUN_ROUND', { id });
    const before = studio.events.length;
    await end(studio, id);
    // Clears away what was saved before, so that any file found afterwards must come from a late
    // write.
    for (const file of studio.files()) rmSync(join(studio.store.dir(), file));
    answered.resolve('{}');
    while (studio.runner.isRunning(id)) await new Promise(setImmediate);
    // No file, no further event, and just the one call from before: neither a retry nor the next
    // speaker followed.
    assert.deepEqual([studio.files(), studio.events.length - before, studio.calls.length], [[], 0, 1]);
  });
}

test('edits and reverts are versions of their own; the same text again is none', async () => {
  const { ask, files } = openStudio(() => '');
  const { id, versions } = await ask('PROMPT_STUDIO_CREATE', { goal: 'x' });
  const edit = (sections: object, note?: string) => ask('PROMPT_STUDIO_EDIT', { id, sections, note });
  // Changes two sections at once, which gives one version whose note names both.
  await edit({ goal: 'y', background: 'b' });
  // Equals the present goal once trimmed, so the version numbers below run on without a gap.
  await edit({ goal: ' y ' });
  // Empties a section and brings its own note, which stands in place of the generated one.
  await edit({ background: '' }, 'Mine');
  const session = await ask('PROMPT_STUDIO_REVERT', { id, versionId: versions[0]?.id });
  assert.deepEqual(
    session.versions.map(({ index, note, sections }) => [index, note, sections.goal]),
    [
      [1, '用户原话', 'x'],
      [2, '修改了「目标」; 补充了「背景」', 'y'],
      [3, 'Mine', 'y'],
      [4, '恢复到第 1 版', 'x'],
    ],
  );
  // The revert is a new version that points to its source; the versions in between are kept.
  assert.equal(newest(session)?.basedOn, versions[0]?.id);
  assert.deepEqual(files(), [`${id}.json`]);
});

test('after a crash a running session is idle, and the system speaks the language of the moment', async () => {
  const { ask, store } = openStudio(() => '');
  const session = await ask('PROMPT_STUDIO_CREATE', { goal: 'x' });
  // Builds by hand what a crash leaves behind: a session saved as running, with an open opinion
  // and no run behind it.
  const opinions = session.roles.slice(0, 1).map((role) => {
    return { role, status: 'running' as const, suggestions: [], revised: {}, questions: [] };
  });
  store.save({ ...session, status: 'running', rounds: [{ index: 1, status: 'running', opinions }] });
  // Listing alone already settles the session.
  assert.equal((await ask('PROMPT_STUDIO_LIST', undefined))[0]?.status, 'idle');
  setLocale('en-US');
  const found = await ask('PROMPT_STUDIO_GET', { id: session.id });
  const [round] = found?.rounds ?? [];
  assert.deepEqual([found?.status, round?.status, round?.opinions[0]?.status], ['idle', 'cancelled', 'skipped']);
  // Both texts were saved in Chinese and come out in English, though the session was not written
  // anew for it.
  assert.deepEqual(
    [round?.opinions[0]?.role.name, found?.versions[0]?.note],
    ['Requirements analyst', 'In your words'],
  );
});

test('what is deleted at once never reaches the disk', async () => {
  const { ask, files } = openStudio(() => '');
  const { id } = await ask('PROMPT_STUDIO_CREATE', { goal: 'x' });
  assert.deepEqual(await ask('PROMPT_STUDIO_DELETE', { id }), { ok: true });
  // `files` forces pending writes out, so an empty list shows that the delete withdrew the write
  // and didn't merely come before it.
  assert.deepEqual([files(), await ask('PROMPT_STUDIO_LIST', undefined)], [[], []]);
});

test('an id that leads out of the folder is none', async () => {
  const { ask, store } = openStudio(() => '');
  // A path upwards, an incomplete id, an empty one and one that isn't a text: the commands answer
  // each as an unknown session.
  for (const id of ['../x', 'ps-1', '', 7]) {
    assert.deepEqual(
      [await ask('PROMPT_STUDIO_GET', { id }), await ask('PROMPT_STUDIO_DELETE', { id })],
      [null, { ok: false }],
    );
  }
  // Unlike the commands, the store's own path function throws.
  assert.throws(() => store.file('../x'), { message: 'prompt-studio: bad id ../x' });
});

test('experts come from different fields, and only when the request speaks of theirs', () => {
  const picked = (goal: string) => pickExperts(goal, catalog).map(({ id }) => id);
  // Both contract experts fit, but they share a department and only one is taken. The buyer gets
  // in through its description, while general_assistant stays out although its description fits
  // too.
  assert.deepEqual(picked('审阅合同'), ['合同审阅', '采购专员']);
  assert.deepEqual([picked('a b'), picked('')], [[], []]);
});

test('a reply without JSON is advice; one without sections is no draft', () => {
  assert.deepEqual(parseRoleOutput('x'.repeat(2000)).suggestions, [{ section: 'general', text: 'x'.repeat(1200) }]);
  // Each emoji takes two code units, and the leading x shifts them by one. The text is 1201 units
  // long, so a plain cut at 1200 would split the last emoji.
  assert.equal(parseRoleOutput(`x${'😀'.repeat(600)}`).suggestions[0]?.text.isWellFormed(), true);
  assert.deepEqual(parseRoleOutput(' ').suggestions, []);
  // The advice comes as one text and is split into lines without their bullets; the bare number
  // among the questions yields no text and is dropped.
  const { suggestions, questions } = parseRoleOutput('{"advice": "- a\\n2. b", "ask": [{"question": "q"}, 3]}');
  assert.deepEqual([suggestions.map(({ text }) => text), questions], [['a', 'b'], ['q']]);
  const base = { goal: 'g', background: 'b', constraints: 'c', deliverables: 'd', acceptance: 'a' };
  // A summary alone is not enough: without sections the result is undefined, and the base is not
  // passed off as a draft.
  assert.equal(parseHostOutput('{"summary": "s"}', base), undefined);
  const { sections } =
    parseHostOutput('{"prompt": {"目标": ["1", " 2 "], "Context": "", "约束": 7, "x": "y"}}', base) ?? {};
  // The list is joined by line breaks, the empty text clears the background, the number leaves the
  // constraints as they were, and the unknown name x is ignored.
  assert.deepEqual(sections, { ...base, goal: '1\n2', background: '' });
  // The second A and the empty text fall out, leaving A, b, c and d, of which the limit of 3 keeps
  // the first three.
  assert.deepEqual(collectQuestions([{ questions: ['A?', 'a ？', ''] }, { questions: ['b', 'c', 'd'] }]), [
    'A?',
    'b',
    'c',
  ]);
});
