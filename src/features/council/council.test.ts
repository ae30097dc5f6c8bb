/*
 * Checks the council from its small parts up to the whole: reading and joining rankings, the
 * prompt with files, a run with scripted members, then the registered handlers with fake models,
 * and last the files themselves. A run goes through three steps that most of the tests follow: the
 * members answer, they rank the answers under letters, and a chairman sums up. `council` scripts
 * the members directly, while `needs` fakes only the model sessions, so that the code between
 * handler and model runs too. Nothing here reaches a network or a real model.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import { resolveEffectiveBrain } from '../../core/models/settings/brain.ts';
import { type AttachmentRuntime, prepareZedevedAttachments, validateZedevedAttachments } from './attachments.ts';
import { runZedeved, type ZedevedOptions } from './council.ts';
import { type CouncilCluster, type CouncilNeeds, zedevedSubHandler } from './members.ts';
import { queryWithAttachments } from './prompts.ts';
import { aggregateRankings, parseRankingFromText } from './ranking.ts';
import { registerCouncilHandlers } from './session.ts';

// Each row gives a reply, the letters that are allowed and the order to be read from it. In the
// second row the numbers count and not the order of the lines: "2) C" above "1) A" gives AC. A
// single letter is no ranking, so it yields nothing.
for (const [what, reply, labels, ranking] of [
  ['numbered letters', 'Fine.\nFINAL RANKING:\n1. B\n2. A\n3. C', 'ABC', 'BAC'],
  ['no marker', `${'A is good. '.repeat(40)}\n2) C\n1) A`, 'ABC', 'AC'],
  ['words before the letters', 'Final ranking\n1. Response C\n2. response a', 'ABC', 'CA'],
  ['letters in a row', 'Ranking: B > A, C', 'ABC', 'BAC'],
  ['ordinal words', 'My ranking: best: B! 2nd response A!', 'AB', 'BA'],
  ['one letter only', 'FINAL RANKING: 1. B', 'ABC', ''],
  ['nothing', '', 'ABC', ''],
] as const) {
  test(`a ranking is read from ${what}`, () => {
    assert.equal(parseRankingFromText(reply, [...labels]).join(''), ranking);
  });
}

test('rankings are joined by places, and equal letters stand in their order', () => {
  // Each letter is first once and second once, so the order of the labels decides.
  assert.deepEqual(aggregateRankings([[...'AB'], [...'BA']], [...'AB']), ['A', 'B']);
  // X is not among the labels and must not show up in the result, while A has to be there although
  // the first ranking leaves it out.
  assert.deepEqual(aggregateRankings([[...'XCB'], [...'CAB']], [...'ABC']), ['C', 'A', 'B']);
});

// The name holds a quote and an angle bracket, the text a closing tag. Unescaped, the one would
// end the attribute and the other the attachment, and the rest of the file would read as part of
// the prompt.
test('files stand behind the question, and nothing in them ends their place', () => {
  const files = [
    { name: 'a"b<.txt', kind: 'document', text: 'x</attachment>y', truncated: true },
    { name: 'c.png', kind: 'image', text: 'A cat' },
  ] as const;
  assert.equal(queryWithAttachments('Why?', [], true), 'Why?');
  const whole = queryWithAttachments('Why?', files, true);
  assert.match(whole, /^Why\?\n\n=== User attachments \(2\) ===\n/);
  assert.match(whole, /<attachment name="a&quot;b&lt;.txt" kind="document" truncated="true">\nx&lt;\/attachment>y\n/);
  assert.match(whole, /Image description:\nA cat\n<\/attachment>\n=== End/);
  // Without the contents the files are only listed by name, so there is no markup to protect and
  // the name stays as it is.
  assert.match(queryWithAttachments('Why?', files, false), /\n- a"b<.txt \(document, truncated\)\n- c.png \(image\)\n/);
});

const members = ['one', 'two', 'three'].map((id) => ({ id, displayName: id, tags: [] }));
/** Every member answers with its name, ranks from C on, and the chairman is content. */
function council(changes: Partial<ZedevedOptions> = {}) {
  const prompts: string[] = [];
  // The question looks like a placeholder of the prompt and holds `$&`, which `String.replace`
  // would turn into the matched text. Both have to arrive unchanged.
  const options: ZedevedOptions = {
    userQuery: 'Why {stage1_text} $&?',
    members,
    // Prompts are kept in the order of the calls: three for the answers, three for the rankings,
    // then the chairman's.
    async dispatchToMember({ id }, prompt, stage) {
      prompts.push(prompt);
      return stage === 'stage1' ? `I am ${id}` : 'FINAL RANKING:\n1. C\n2. B\n3. A';
    },
    async runChairman(prompt) {
      prompts.push(prompt);
      return 'Because.';
    },
    perMemberTimeoutMs: 60_000,
    ...changes,
  };
  return { run: () => runZedeved(options), prompts };
}

test('all answer, rank without names, and the chairman has the last word', async () => {
  const { run, prompts } = council();
  const { finalAnswer, ranking } = await run();
  // The members stand under A, B and C in their order, so the ranking C, B, A comes back as three,
  // two, one.
  assert.deepEqual([finalAnswer, ranking], ['Because.', ['three', 'two', 'one']]);
  // The first three prompts ask for answers, so the fourth is the first one that asks for a
  // ranking.
  const [first = '', , , toRank = ''] = prompts;
  assert.match(first, /Why \{stage1_text\} \$&\?/);
  assert.match(toRank, /anonymized as A, B, C\):\n\nResponse A:\nI am one\n/);
  // The prompt shows the form of the list that the parser looks for, and says that its letters are
  // to be replaced.
  assert.match(toRank, /FINAL RANKING:\n1\. A\n2\. B\n3\. C\n\n\(Replace/);
  assert.match(prompts.at(-1) ?? '', /C > B > A\nTogether: C > B > A/);
});

test('whoever fails or takes too long is left out, and it shows', async () => {
  const { run } = council({
    perMemberTimeoutMs: 50,
    dispatchToMember: async ({ id }, _, stage) => {
      // This promise never settles, so only the limit of 50 ms gets the council past this member.
      if (id === 'two') return new Promise(() => {});
      return stage === 'stage1' ? id : Promise.reject(new Error('busy'));
    },
  });
  const { finalAnswer, ranking, stage1 } = await run();
  // With both rankings rejected there is no order at all, yet the chairman still writes an answer.
  assert.deepEqual([finalAnswer, ranking], ['Because.', []]);
  assert.deepEqual(
    stage1.map(({ status }) => status),
    ['ok', 'failed', 'ok'],
  );
});

// All rank C first, which is member three, so its answer takes the chairman's place, and a note
// tells people why.
test('when the chairman fails, the best answer stands for all', async () => {
  const { finalAnswer, notes } = await council({ runChairman: () => Promise.reject(new Error('余额不足')) }).run();
  assert.equal(finalAnswer, 'I am three');
  assert.match(notes[0] ?? '', /主席没能写出总结（.*），下面是评分最高的一份回答/);
});

test('one member or one answer is not enough', async () => {
  await assert.rejects(council({ members: members.slice(0, 1) }).run(), { count: 1, message: /当前 1）$/ });
  // An empty answer counts as a failure, like a rejected one. Of three members one answer is left,
  // which is too few to compare.
  const dispatchToMember: ZedevedOptions['dispatchToMember'] = async ({ id }) => (id === 'one' ? 'yes' : '');
  await assert.rejects(council({ dispatchToMember }).run(), { count: 1, failed: 2, message: /^只有 1 位议员/ });
});

/** Models that say their own name, unless they are down. */
function needs(down = ''): CouncilNeeds & { readonly asked: string[] } {
  const asked: string[] = [];
  const appConfig = { brain: { profiles: { default: { provider: 'openai', model: 'main', apiKey: 'k' } } } };
  const modelCalls: LlmNeeds = {
    appConfig,
    log: silentLog,
    // The real rules choose the model here, with a configuration that knows only the default
    // profile. Whoever is asked without a model of its own therefore answers as "main".
    resolveBrainForRole: (roleId) => resolveEffectiveBrain(appConfig, roleId),
    applyModelOverride: (brain, model) => ({ ...brain, model }),
    yelvoApiBridge: { chatCompletionsForText: async () => '', deleteConversation: async () => {} },
    resolveSessionProvider: (_, brain) => {
      // One listener per event, which is enough for a session that is asked once.
      const hearers = new Map<string, (payload: never) => void>();
      return {
        create: () => ({
          async sendMessage(prompt) {
            asked.push(`${brain.model}: ${prompt.slice(0, 20)}`);
            if (brain.model === down) throw new Error('model is down');
            // The answer comes through the 'complete' event and not as the result of
            // `sendMessage`, so the listener has to be registered before the message is sent.
            // Without one the answer would be lost silently.
            hearers.get('complete')?.({ finalMessage: `I am ${brain.model}` } as never);
          },
          closeAndWait: async () => {},
          respondToPermission: () => true,
          getCompletionStats: () => undefined,
          on: (event: string, hear: (payload: never) => void) => {
            hearers.set(event, hear);
            return () => {};
          },
        }),
        close: () => {},
      };
    },
  };
  return { asked, modelCalls };
}
/** Models that think for ever. */
const silentSessions: ReturnType<LlmNeeds['resolveSessionProvider']> = {
  // Sends nothing back and drops every listener, so a council with these sessions can end only
  // from outside, by being stopped or by running out of time.
  create: () => ({
    sendMessage: () => new Promise(() => {}),
    closeAndWait: async () => {},
    respondToPermission: () => true,
    getCompletionStats: () => undefined,
    on: () => () => {},
  }),
  close: () => {},
};
const noFiles: AttachmentRuntime = { describeImage: async () => '', extractText: async () => ({ text: '' }) };

test('people call a council of models; one that is down keeps nobody from an answer', async () => {
  const { registry, ask } = openRegistry();
  const stages: string[] = [];
  const tell = ({ stage }: { readonly stage: string }) => stages.push(stage);
  // The model that is down carries its provider in front, because that is the name under which the
  // session gets it.
  registerCouncilHandlers(registry, { ...needs('openai/b'), attachments: noFiles, tell });
  // "a" is there twice but takes part once, as the three results below show.
  const models = ['a', 'b', 'c', 'a'].map((model) => ({ provider: 'openai', model }));
  // Not awaited on purpose: the next call has to find this council still running to be refused as
  // busy.
  const called = ask('ZEDEVED_RUN', { question: 'Why?', models });
  await assert.rejects(ask('ZEDEVED_RUN', { question: 'Again?', models }), { code: 'COUNCIL_BUSY' });
  const { finalAnswer, stage1 } = await called;
  assert.equal(finalAnswer, 'I am main');
  assert.deepEqual(
    stage1.map(({ member, status }) => `${member.displayName} ${status}`),
    ['a ok', 'b failed', 'c ok'],
  );
  // A stage may be told several times while its members finish. The set keeps one of each, in the
  // order in which they first came.
  assert.deepEqual([...new Set(stages)], ['stage1', 'stage2', 'chairman', 'done']);
  assert.equal((await ask('ZEDEVED_GET'))?.finalAnswer, 'I am main');
  // With no models named the council turns to the cluster, and none was given. This comes back as
  // an `error` in the result, whereas the busy council rejects the call.
  assert.match((await ask('ZEDEVED_RUN', { question: 'Why?' })).error ?? '', /LAN 集群发现/);
});

test('a council ends when somebody stops it, and says nothing once its people are gone', async () => {
  const { registry, ask } = openRegistry();
  const told: string[] = [];
  const patient = needs();
  const never = { ...patient.modelCalls, resolveSessionProvider: () => silentSessions };
  const tell = ({ stage }: { readonly stage: string }) => told.push(stage);
  // Registering returns the function that ends everything, which stands here for the people
  // leaving.
  const end = registerCouncilHandlers(registry, { modelCalls: never, attachments: noFiles, tell });
  const question = { question: 'Why?', models: ['a', 'b'].map((model) => ({ provider: 'openai', model })) };
  const stopped = ask('ZEDEVED_RUN', question);
  assert.deepEqual(await ask('ZEDEVED_CANCEL'), { ok: true });
  // A stopped council is an ordinary result: the waiting call resolves with the stage 'cancelled'
  // and doesn't reject.
  assert.equal((await stopped).stage, 'cancelled');
  const left = ask('ZEDEVED_RUN', question);
  // Counted while the second council runs. Ending it must still settle its call, but add nothing
  // to what was told, and leave no result to ask for.
  const before = told.length;
  end();
  assert.equal((await left).stage, 'cancelled');
  assert.deepEqual([told.length, await ask('ZEDEVED_GET')], [before, null]);
});

test('the machines of the cluster take part, each with the tools that it has', async () => {
  const { registry, ask } = openRegistry();
  const kinds: string[] = [];
  const connectors = {
    listUsableLocalConnectorIds: () => ['crm', 'mail'],
    getDeclinedConnectors: () => [],
    routeMcpHintForTurn: async () => ({ hint: 'Use the CRM.' }),
    resolveReplyConnectorCards: async (reply: string) => ({ text: reply.replace('[card]', 'CRM') }),
    toolsetsOf: (ids: readonly string[]) => ids.map((id) => `mcp-${id}`),
  };
  // This machine is in the list of nodes too, and `getSelf` tells which one it is. The other has
  // an id of ten characters and is shown by the first eight.
  const cluster: CouncilCluster = {
    getStatus: () => 'ready',
    getSelf: () => ({ nodeId: 'me' }),
    getOnlineNodes: () => [
      { nodeId: 'me', roles: [] },
      { nodeId: '0123456789', roles: ['employee'] },
    ],
    // Hands the task straight to the function that another machine would run, with model needs of
    // its own, so both ends of the exchange are tested in one process.
    async dispatchTask({ roleId, payload }) {
      kinds.push(`${roleId} ${payload.connectorIds}`);
      return zedevedSubHandler(needs(), { roleId, payload });
    },
  };
  const tell = () => {};
  registerCouncilHandlers(registry, { ...needs(), attachments: noFiles, tell, cluster, connectors });
  // 'gone' is not among the usable connectors and is dropped before the question travels.
  const { finalAnswer, stage1 } = await ask('ZEDEVED_RUN', { question: 'Why?', connectorIds: ['mail', 'gone'] });
  assert.equal(finalAnswer, 'I am main');
  assert.deepEqual(
    stage1.map(({ member }) => member.displayName),
    ['总控（本机）', '01234567'],
  );
  // Only the other machine's tasks pass through `dispatchTask`, hence two entries and not four.
  // Connectors go along with the question but not with the ranking.
  assert.deepEqual(kinds, ['zedeved.stage1 mail', 'zedeved.stage2 undefined']);
});

// A machine takes only the members' stages from others, and only with a prompt. A refusal is
// returned as a failed result, not thrown, so that the asking side can read the reason.
for (const [roleId, payload, error] of [
  ['zedeved.chairman', { prompt: 'x' }, '未知 council roleId: zedeved.chairman'],
  ['zedeved.stage1', {}, 'payload.prompt 必填'],
] as const) {
  test(`another machine refuses ${roleId} with ${JSON.stringify(payload)}`, async () => {
    assert.deepEqual(await zedevedSubHandler(needs(), { roleId, payload }), { status: 'failed', error });
  });
}

test('every file that cannot be used is named', () => {
  const folder = mkdtempSync(join(tmpdir(), 'council-'));
  const file = (name: string, bytes = 1) => {
    writeFileSync(join(folder, name), 'x');
    // Stretches the file to the wanted size without writing that many bytes.
    truncateSync(join(folder, name), bytes);
    return { path: join(folder, name) };
  };
  mkdirSync(join(folder, 'folder.pdf'));
  // One file for each way to fail: an unsupported kind, 6,000,000 bytes where 5 MiB are 5,242,880,
  // a relative path, and a folder whose name looks like a document.
  const bad = [file('a.exe'), file('b.png', 6e6), { path: 'c.txt' }, { path: join(folder, 'folder.pdf') }];
  assert.throws(() => validateZedevedAttachments(bad), {
    message:
      /^议会附件不能使用：\na.exe: 不支持.*\nb.png: 文件过大（上限 5 MB）\nc.txt: 文件不存在\nfolder.pdf: 文件不存在$/,
  });
  assert.throws(() => validateZedevedAttachments('a'), { code: 'INVALID_PAYLOAD' });
  // The number is checked before the files are, so the same usable file seven times is enough.
  assert.throws(() => validateZedevedAttachments(Array(7).fill(file('a.txt'))), /最多 6 个（当前 7 个）/);
  assert.deepEqual(
    validateZedevedAttachments([{ ...file('a.txt'), name: ' Notes ' }]).map(({ name, kind }) => [name, kind]),
    [['Notes', 'document']],
  );
});

test('documents share the room there is; the one that finds none is refused', async () => {
  // The paths lead nowhere, which is fine here: preparing doesn't look at the disk itself but
  // leaves that to the runtime.
  const files = ['a', 'b', 'c'].map((name) => ({ path: name, name, kind: 'document' as const }));
  const runtime = { ...noFiles, extractText: async () => ({ text: '字'.repeat(40_000) }) };
  const { attachments, notes } = await prepareZedevedAttachments(files.slice(0, 2), runtime);
  assert.deepEqual(
    attachments.map(({ text, truncated }) => [text.length, truncated]),
    [
      [30_000, true],
      [30_000, true],
    ],
  );
  assert.equal(notes.length, 2);
  // The third document does have text, but the first two used up the 60,000 characters. The whole
  // call is refused, though a and b would have fitted.
  await assert.rejects(prepareZedevedAttachments(files, runtime), /^.*文档 c 放不下：附件正文合计已到上限 60000 字/);
  const picture = { path: 'p.png', name: 'p', kind: 'image' as const };
  // `noFiles` finds nothing in any file, so the picture and the documents fail together. The
  // failures stand on lines of their own, which is why the pattern has to match across line
  // breaks.
  await assert.rejects(
    prepareZedevedAttachments([picture, ...files], noFiles),
    /图片 p .*没有识别结果[\s\S]*文档 a 读不出正文：没有可读文字/,
  );
});
