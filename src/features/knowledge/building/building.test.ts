/*
 * Checks what reading papers leaves behind in a graph: facts and their sources, states, messages
 * and vectors, also after repeated, failed, cancelled or overtaken readings. Tests of reading
 * mostly open a home, add papers, let `read` work through them and compare what the folder or
 * `graphDetail` then gives. Small functions stand in for the model or the embedding service where
 * a test needs a certain reply. The test of cancelling makes its own `KnowledgeBuilder` and
 * replaces the reading itself, so that it decides when a build ends. The last two tests read no
 * paper.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { zipOf } from '../../../base/files/zip.ts';
import { docStateIn } from '../graphs/builds.ts';
import { saveFact } from '../graphs/facts.ts';
import { createGraph, deleteGraph, updateGraph } from '../graphs/graphs.ts';
import { readDocumentVectors } from '../graphs/vectors.ts';
import { importDocs, removeDoc } from '../library/documents.ts';
import { embedderSpec } from '../library/embedderSpec.ts';
import { addPaper, openHome, read } from '../testing/knowledgeHome.ts';
import { graphDetail, weighedKeywords } from '../views.ts';
import { KnowledgeBuilder } from './queue.ts';

/**
 * The account number is written in groups, while the tests expect it as one run of digits.
 */
const LICENCE = '公司名称：杭州晨光贸易有限公司\n税号：91110000000000000E\n银行账号：6222 0212 0200 1234 567\n';

test('what a person has corrected or confirmed outlives every reading, and other values only stand beside it', async () => {
  const home = openHome();
  const id = await addPaper(home, '开票资料.txt', LICENCE);
  await read(home, [id]);
  const folder = await home.service.open();
  const graphId = folder.currentGraphId();
  // Shows each fact as value, confirmation and the name of its first source only.
  const valuesOf = (field: string) =>
    graphDetail(folder, folder.graph())
      .facts.filter((fact) => fact.field === field)
      .map(({ value, confirmed, sources }) => [value, confirmed, sources[0]?.docName]);
  assert.deepEqual(valuesOf('bank_account'), [['6222021202001234567', false, '开票资料.txt']]);
  const factOf = (field: string) => folder.facts(graphId).find((fact) => fact.field === field)?.id ?? '';
  saveFact(folder, graphId, { id: factOf('bank_account'), value: '95588000111', confirmed: true });
  saveFact(folder, graphId, { id: factOf('uscc'), confirmed: true });
  // Correcting facts by hand doesn't make the paper unread: its state is still `built`, so without
  // `force` nothing is queued.
  assert.deepEqual(home.service.builder.enqueue(folder, graphId, [id]), [], 'it is known as it is');
  // Two forced readings show that the value from the paper is neither added a second time nor put
  // in place of the corrected one.
  for (let times = 0; times < 2; times++) await read(home, [id], true);
  assert.deepEqual(valuesOf('bank_account'), [
    ['95588000111', true, '开票资料.txt'],
    ['6222021202001234567', false, '开票资料.txt'],
  ]);
  assert.deepEqual(valuesOf('uscc'), [['91110000000000000E', true, '开票资料.txt']]);
  // Without its only paper an unconfirmed fact disappears. A confirmed one stays, with a
  // placeholder as the name of its source.
  await removeDoc(folder, id);
  assert.deepEqual(valuesOf('company_name'), []);
  assert.deepEqual(valuesOf('uscc'), [['91110000000000000E', true, '（已删除的文档）']]);
});

test('two papers that say the same give one fact with two sources', async () => {
  const home = openHome();
  // The added line makes the contents of the two files differ, while the facts in them are the
  // same.
  const ids = [await addPaper(home, 'a.txt', LICENCE), await addPaper(home, 'b.txt', `${LICENCE}\n第二份`)];
  await read(home, ids);
  // Reading both again must not count the sources twice: two are expected, not four.
  await read(home, ids, true);
  const folder = await home.service.open();
  const names = folder.facts(folder.currentGraphId()).filter(({ field }) => field === 'company_name');
  assert.deepEqual(
    names.map(({ sources }) => sources.map(({ docId }) => docId).sort()),
    [ids.toSorted()],
  );
});

test('a model adds what rules don’t find, and only what the paper says', async () => {
  // Collects the prompts, to show further down that one paper costs one question.
  const asked: string[] = [];
  const home = openHome({
    askModel: async (prompt) => {
      asked.push(prompt);
      return JSON.stringify({
        facts: [
          { field: 'company_name', value: '杭州晨光贸易有限公司', evidence: '公司名称：杭州晨光贸易有限公司' },
          { field: 'legal_rep', value: '不在文中的人', evidence: '没有这句' },
        ],
        memories: [{ label: '仓库', value: '萧山', evidence: '仓库在萧山' }],
        summary: '一份开票资料。',
      });
    },
  });
  // The added sentence is the evidence that the reply quotes for 萧山. For `legal_rep` the paper
  // contains neither the value nor the quotation, so that fact has to be missing.
  await read(home, [await addPaper(home, 'a.txt', `${LICENCE}仓库在萧山。`)]);
  const folder = await home.service.open();
  const { facts, docs } = graphDetail(folder, folder.graph());
  assert.equal(asked.length, 1);
  assert.equal(docs[0]?.summary, '一份开票资料。');
  assert.equal(facts.find(({ field }) => field === 'company_name')?.origin, 'llm');
  assert.deepEqual(facts.at(-1)?.value, '萧山');
  assert.ok(!facts.some(({ field }) => field === 'legal_rep'));
});

test('a paper without text says why, keeps what was known of it before, and holds up no other', async () => {
  const home = openHome();
  // The first file is a PDF by name only, so reading it fails. It is queued first, so the good one
  // is read only if the queue goes on after a failure.
  const [bad, good] = [await addPaper(home, 'bad.pdf', 'no pdf'), await addPaper(home, 'good.txt', LICENCE)];
  await read(home, [bad, good]);
  const folder = await home.service.open();
  const graphId = folder.currentGraphId();
  const states = [bad, good].map((id) => docStateIn(folder, graphId, folder.doc(id) as never));
  assert.deepEqual(states, ['failed', 'built']);
  assert.ok(folder.graphState(graphId).docs.get(bad)?.message);
  // The short paper makes a single chunk, hence one vector.
  assert.equal(readDocumentVectors(folder.graphFolder(graphId), good, 512)?.vectors.length, 1);
  // Another embedder makes the paper `stale`, although its file is unchanged. That is why the next
  // `read` takes it up without `force`.
  updateGraph(folder, graphId, { embedder: embedderSpec('yelvo:cohere') });
  assert.equal(docStateIn(folder, graphId, folder.doc(good) as never), 'stale');
  await read(home, [good]);
  const state = folder.graphState(graphId).docs.get(good);
  assert.ok(state?.message && state.builtAt > 0, 'without the service the earlier reading stays');
});

test('a spreadsheet’s cells are read as labels and values, and a Word file has nothing to complain of', async () => {
  const home = openHome();
  // No colon joins label and value here. They are only neighbouring cells, and the rules have to
  // find them as such.
  const table = await addPaper(home, '开票资料.csv', '开户行,中国银行杭州分行\n联系人,陈晓光\n');
  // A Word file reduced to one paragraph in the one part that is zipped below.
  const body = '<w:document><w:body><w:p><w:r><w:t>员工手册</w:t></w:r></w:p></w:body></w:document>';
  const letter = home.file('手册.docx', zipOf([{ path: 'word/document.xml', content: body }]));
  const folder = await home.service.open();
  const [{ id = '' } = {}] = (await importDocs(folder, [letter])).imported;
  await read(home, [table, id]);
  const { docs, facts } = graphDetail(folder, folder.graph());
  assert.deepEqual(
    facts.map(({ field, value }) => [field, value]),
    [
      ['contact', '陈晓光'],
      ['bank_name', '中国银行杭州分行'],
    ],
  );
  assert.deepEqual(
    docs.map(({ message }) => message),
    [undefined, undefined],
  );
});

test('whoever chooses another embedder during a reading gets no vectors of the one before', async () => {
  const home = openHome({
    embedders: {
      embed: async (_, texts) => {
        // Switches the embedder while the vectors are on their way. `folder` and `graphId` are
        // declared further down, which works because this runs only during `read`.
        updateGraph(folder, graphId, { embedder: embedderSpec('yelvo:voyage') });
        return texts.map(() => [1, 2, 3]);
      },
      embedQuery: async () => [1, 2, 3],
    },
  });
  const folder = await home.service.open();
  const graphId = folder.currentGraphId();
  const id = await addPaper(home, 'a.txt', 'some words');
  // Chooses a service first. With the local embedder `embed` would not be called, and the switch
  // would never happen.
  updateGraph(folder, graphId, { embedder: embedderSpec('yelvo:cohere') });
  await read(home, [id]);
  // The vectors were made for the earlier choice, so the paper must not count as built for the new
  // one.
  assert.deepEqual(
    folder.docs().map((doc) => docStateIn(folder, graphId, doc)),
    ['stale'],
  );
});

test('whoever cancels leaves everything as it was, and the next paper is read', async () => {
  const home = openHome();
  const folder = await home.service.open();
  const ids = [
    await addPaper(home, 'a.txt', 'a'),
    await addPaper(home, 'b.txt', 'b'),
    await addPaper(home, 'c.txt', 'c'),
  ];
  const [a = '', b = '', c = ''] = ids;
  const events: string[] = [];
  // Resolves once the first paper is really being built. Cancelling earlier could meet it while it
  // is still queued, which takes another path.
  const started = Promise.withResolvers<void>();
  const nobody = () => Promise.reject(new Error('none'));
  const builder = new KnowledgeBuilder({
    ...{ log: { warn: () => {}, info: () => {} } as never, askModel: nobody, embed: nobody },
    onEvent: (event) => {
      const what = event.type === 'changed' ? 'changed' : event.stage;
      events.push(`${'abc'[ids.indexOf(event.docId)]} ${what}`);
    },
    // The first paper hangs until it is aborted and then fails with the signal's reason. The
    // others succeed at once.
    buildOne: async (_, { docId, signal }) => {
      if (docId !== a) return;
      started.resolve();
      await new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
    },
  });
  const graphId = folder.currentGraphId();
  assert.deepEqual(builder.enqueue(folder, graphId, ids), ids);
  // All three are in the queue already, so asking again adds none.
  assert.deepEqual(builder.enqueue(folder, graphId, ids), []);
  await started.promise;
  builder.cancel(graphId, b);
  // A queued job is gone as soon as `cancel` returns. The one being built stays until its
  // rejection has been handled.
  assert.deepEqual([builder.stateOf(graphId, a), builder.stateOf(graphId, b)], ['building', undefined]);
  builder.cancel(graphId, a);
  await builder.idle();
  // Leaves out the three `queued` events. The second paper ends before the first, because it
  // didn't have to wait for a build to notice.
  assert.deepEqual(events.slice(3), ['b canceled', 'b changed', 'a canceled', 'a changed', 'c built', 'c changed']);
  // A cancelled job must not be written down as failed.
  assert.equal(folder.graphState(graphId).docs.size, 0);
  assert.equal(builder.stateOf(graphId, c), undefined);
});

test('one graph always stays, and the first one takes the place of the current', async () => {
  const folder = await openHome().service.open();
  const first = folder.currentGraphId();
  await assert.rejects(deleteGraph(folder, first), { code: 'LAST_GRAPH' });
  // The name is expected without its outer spaces, and the new graph becomes the current one.
  const other = createGraph(folder, ' 合同 ', embedderSpec(''), true);
  assert.deepEqual([other.name, folder.currentGraphId()], ['合同', other.id]);
  await deleteGraph(folder, other.id);
  assert.equal(folder.currentGraphId(), first);
});

test('a paper’s first words say most about it', () => {
  // In these lists a first place counts 1 and a second place 0.5, so `b` gets 0.5 + 1 = 1.5 and
  // `a` gets 1.
  assert.deepEqual(weighedKeywords([['a', 'b'], ['b']]), [
    { term: 'b', score: 1.5, docCount: 2 },
    { term: 'a', score: 1, docCount: 1 },
  ]);
});
