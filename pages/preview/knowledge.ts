// The knowledge behind the preview: papers that are read in a moment, and two bank accounts, since contracts hold the other
// party's too. `?papers` puts some in before anybody drops one.

import type {
  FactInput,
  KnowledgeAsset,
  KnowledgeDocument,
  KnowledgeFact,
  KnowledgeGraph,
  KnowledgeOverview,
  KnowledgeSearchResult,
} from '../../src/bridge/requests/knowledge.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * The order of these keys counts twice: overview lists the fields in it, and graphDetail sorts the
 * facts by it.
 */
const fields = {
  company_name: 'Company name',
  uscc: 'Tax number',
  bank_name: 'Bank',
  bank_account: 'Bank account',
  phone: 'Phone',
};
const graph: KnowledgeGraph = {
  ...{ id: 'g1', name: 'Knowledge', createdAt: 0, updatedAt: 0, docCount: 0, chunkCount: 0, factCount: 0 },
  embedder: { id: 'local-hash-v1', dim: 512, backend: 'local-hash-v1' },
};
const LOGO = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><circle cx="20" cy="20" r="16" fill="#0b7a75"/></svg>',
)}`;
/**
 * One pause for each step of progress. With three steps a paper takes about 450 ms.
 */
const READING_MS = 150;
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * All state lives in this closure, and the methods put new arrays and objects in place of old
 * ones. Work that goes on after an answer, as in build, reports through push on the "knowledge"
 * channel, the same one onEvent listens to.
 */
export function scriptedKnowledge({ hear, push }: Pick<Surroundings, 'hear' | 'push'>, hasPapers: boolean) {
  let documents: readonly KnowledgeDocument[] = [];
  let facts: readonly KnowledgeFact[] = [];
  let assets: readonly KnowledgeAsset[] = [];
  let settings = { autoReference: true, defaultEmbedder: 'local-hash-v1' };
  // Papers and facts draw on the same counter, so their numbers have gaps: if the first thing to
  // happen is that one paper is imported and read, it is d1 and its facts are f2 to f5.
  let count = 0;

  // The label given by the caller names a memo only; the other fields take theirs from the table
  // of fields. A new fact starts unconfirmed, with the paper as its one source.
  const factOf = (
    field: keyof typeof fields | 'memo',
    value: string,
    paper: KnowledgeDocument,
    label = '',
  ): KnowledgeFact => ({
    ...{
      id: `f${++count}`,
      field,
      value,
      confidence: 0.9,
      origin: 'rule',
      confirmed: false,
      isOwn: true,
      updatedAt: 0,
    },
    label: field === 'memo' ? label : fields[field],
    sources: [{ docId: paper.id, docName: paper.name, evidence: `${label}: ${value}`, chunkIndex: 0 }],
  });
  // The name is the last part of the path. Changes are spread last, so they can replace any
  // default, including the state "none" that marks a paper nobody has read.
  const paperOf = (path: string, changes: Partial<KnowledgeDocument> = {}): KnowledgeDocument => {
    const name = path.split('/').at(-1) ?? path;
    // The id must stay ahead of addedAt: it raises the counter, and addedAt then takes the same
    // number, so d3 has addedAt 3.
    return {
      ...{ id: `d${++count}`, name, path, ext: '.pdf', size: 1, addedAt: count, buildable: true, state: 'none' },
      ...{ graphIds: [], chunkCount: 0, factCount: 0, keywords: [], ...changes },
    };
  };
  // An id that isn't in the list changes nothing.
  const changePaper = (id: string, changes: Partial<KnowledgeDocument>) => {
    documents = documents.map((one) => (one.id === id ? { ...one, ...changes } : one));
  };
  // Finds the same four values in whatever paper it gets, with new ids at each call. The factCount
  // of 4 set in read and on the licence has to match this number.
  const find = (paper: KnowledgeDocument): readonly KnowledgeFact[] => [
    factOf('company_name', 'Morning Light Trading Co., Ltd.', paper),
    factOf('uscc', '91110000000000000E', paper),
    factOf('bank_account', '6222 0212 0200 1234 567', paper),
    factOf('memo', '128 people', paper, 'Staff'),
  ];

  // Plays the reading of one paper: progress at 5, 40 and 75 percent, then the facts, then 100.
  // The state is changed before each push, so a listener that asks for the overview at once sees
  // the new state. An unknown id ends it without an event.
  async function read(id: string) {
    const paper = documents.find((one) => one.id === id);
    if (!paper) return;
    for (const percent of [5, 40, 75]) {
      changePaper(id, { state: 'building' });
      push('knowledge', { type: 'build-progress', graphId: 'g1', docId: id, stage: 'reading', percent });
      push('knowledge', { type: 'changed' });
      await wait(READING_MS);
    }
    // Reading a paper again replaces what came from it earlier, except facts that somebody has
    // confirmed. Facts that don't name this paper as a source stay too.
    const kept = facts.filter((fact) => fact.confirmed || !fact.sources.some(({ docId }) => docId === id));
    // A value that is already kept for the same field isn't added twice. If d1 has been read and
    // its facts are still there, reading another paper adds none, as all four values are the same.
    const found = find(paper).filter(
      (one) => !kept.some(({ field, value }) => field === one.field && value === one.value),
    );
    facts = [...kept, ...found];
    // factCount tells what was found in the paper, even if none of it was new to the list of
    // facts.
    changePaper(id, { state: 'built', factCount: 4 });
    push('knowledge', { type: 'build-progress', graphId: 'g1', docId: id, stage: 'built', percent: 100 });
    push('knowledge', { type: 'changed' });
  }

  // The licence is created before the contract and so becomes d1, though the contract, d2, stands
  // first in the list.
  if (hasPapers) {
    const licence = paperOf('/home/ann/营业执照 Business licence.pdf', {
      ...{
        state: 'built',
        factCount: 4,
        summary: 'The registration of Morning Light Trading, issued in Hangzhou in 2008.',
      },
    });
    const contract = paperOf('/home/ann/Framework contract with Blue River Logistics, signed in May.docx', {
      ...{ state: 'built', factCount: 2, message: 'Two pages are pictures and could not be read' },
    });
    // One paper for each case a page has to show: read with a remark, read, stale, failed, not
    // buildable and missing. Of these, unreadCount takes in the stale and the failed one, so it is
    // 2.
    documents = [
      ...[contract, licence, paperOf('/home/ann/Price list.xlsx', { state: 'stale' })],
      paperOf('/home/ann/Offer.pdf', {
        state: 'failed',
        message: 'This file has a password. Remove it and try again.',
      }),
      paperOf('/home/ann/Plan.dwg', { buildable: false }),
      paperOf('/home/ann/Old letter.txt', { missing: true }),
    ];
    // The company name comes first out of find. It is confirmed here, while the other three stay
    // open.
    const [name, ...others] = find(licence);
    // Together with the account from the licence, this gives bank_account two values, neither of
    // them confirmed. With the phone number it makes up the contract's factCount of 2.
    const account = factOf('bank_account', '9558 8012 0011 4455 223', contract);
    facts = [
      ...(name ? [{ ...name, confirmed: true }] : []),
      ...others,
      account,
      factOf('phone', '0571-8888 6666', contract),
    ];
    const picture = { size: 1, tags: ['logo'], sourceDocId: licence.id, addedAt: 0, path: '' };
    // The seal sets its tags after the shared fields are spread; the other way round it would be
    // tagged as a logo.
    assets = [
      { id: 'a1', name: 'Morning Light', previewUrl: LOGO, isDefaultLogo: true, ...picture },
      { id: 'a2', name: 'Seal', previewUrl: LOGO, isDefaultLogo: false, ...picture, tags: ['seal'] },
    ];
  }

  return {
    onEvent: hear('knowledge'),
    // The parameter is renamed because find already means the function that makes facts. An empty
    // word matches all names, so a call without it lists all papers.
    overview: async ({ find: words = '' }: { find?: string }): Promise<KnowledgeOverview> => {
      const found = documents.filter(({ name }) => name.toLowerCase().includes(words.toLowerCase()));
      // documentCount follows the search, but unreadCount looks at all papers, so a search doesn't
      // change it.
      return {
        ...{ root: '/home/ann/.quorvane/knowledge-base', defaultRoot: '', isDefaultRoot: true, links: [] },
        ...{ currentGraphId: 'g1', graphs: [graph], documents: found, documentCount: found.length, assets, settings },
        unreadCount: documents.filter(({ state, buildable, missing }) => state !== 'built' && buildable && !missing)
          .length,
        embedders: [],
        fields: Object.entries(fields).map(([key, label]) => ({ key, label, kind: 'short' })),
      };
    },
    // Takes the first two papers in the list, whatever the query is, and repeats the query in the
    // text. Without papers there are no hits.
    search: async ({ query }: { query: string }): Promise<KnowledgeSearchResult> => {
      // The sentence repeated twelve times makes the hit long enough to show how a page copes with
      // a long text.
      const text = `${query}: payable within 30 days after delivery. ${'Late payments bear interest. '.repeat(12)}`;
      const score = { score: 0.8, vectorScore: 0.5, keywordScore: 1 };
      return {
        hits: documents
          .slice(0, 2)
          .map(({ id, name }) => ({ docId: id, docName: name, chunkIndex: 0, text, ...score })),
      };
    },
    graphDetail: async () => {
      const order = [...Object.keys(fields), 'memo'];
      // Sorts by field first and puts confirmed facts before open ones within a field, so a
      // confirmed bank account stands before the other. toSorted makes a copy and leaves the
      // stored order alone.
      const sorted = facts.toSorted(
        (one, other) =>
          order.indexOf(one.field) - order.indexOf(other.field) || Number(other.confirmed) - Number(one.confirmed),
      );
      return { graph, facts: sorted, keywords: [], docs: [] };
    },
    // New papers go to the front with the state "none". Nothing is read until build is called.
    importDocs: async (paths = ['/home/ann/Invoice details.pdf']) => {
      const imported = paths.map((path) => paperOf(path));
      documents = [...imported, ...documents];
      return { imported, duplicates: [], asAssets: [], failed: [] };
    },
    // Without docIds it takes the papers whose state isn't "built" at the moment of the call.
    build: async ({ docIds = documents.filter(({ state }) => state !== 'built').map(({ id }) => id) }) => {
      // Chains the papers so that one is read after the other; three take about 1.35 seconds. The
      // chain isn't awaited: the caller gets the queue at once and learns the rest from the
      // events.
      void docIds.reduce((before, id) => before.then(() => read(id)), Promise.resolve());
      return { queued: docIds };
    },
    // Changes a fact when the id is known, otherwise adds one. The id is taken out of the changes,
    // so a new fact keeps the one factOf gives it.
    saveFact: async ({ id, ...changes }: FactInput) => {
      const known = facts.find((fact) => fact.id === id);
      // A known fact keeps its field and its label, whatever the changes say, since both are set
      // again after the changes are spread.
      const field = (known?.field ?? changes.field ?? 'memo') as keyof typeof fields;
      const label = known?.label ?? changes.label ?? fields[field];
      // The nameless paper is there only because factOf needs one. It never enters the list of
      // papers, and the source that names it is emptied.
      const saved = {
        ...(known ?? { ...factOf('memo', '', paperOf('')), sources: [] }),
        ...changes,
        field,
        label,
      } as KnowledgeFact;
      // The saved fact goes to the front, and the others of its field lose their confirmation. So
      // after saving at most one value of that field is confirmed, which graphDetail relies on to
      // put the chosen one first.
      facts = [
        saved,
        ...facts
          .filter((fact) => fact !== known)
          .map((one) => (one.field === field ? { ...one, confirmed: false } : one)),
      ];
      return saved;
    },
    deleteFact: async (id: string) => {
      facts = facts.filter((fact) => fact.id !== id);
      return { ok: true };
    },
    removeDoc: async (id: string) => {
      documents = documents.filter((one) => one.id !== id);
      return { ok: true };
    },
    // Changes the shown name only; the path stays as it was.
    renameDoc: async (id: string, name: string) => changePaper(id, { name }),
    cancelBuild: async () => ({ ok: true }),
    reveal: async () => ({ ok: true }),
    setSettings: async (changes: Partial<typeof settings>) => {
      settings = { ...settings, ...changes };
      return settings;
    },
    pickRoot: async () => ({ ok: true, target: '/home/ann/Papers', modes: ['move', 'fresh'] }),
    setRoot: async () => ({}),
    // assetId is taken out, so that only the real changes, such as tags, are merged into the
    // asset.
    updateAsset: async ({ assetId, ...changes }: { assetId: string; tags?: readonly string[] }) => {
      assets = assets.map((one) => (one.id === assetId ? { ...one, ...changes } : one));
    },
    removeAsset: async (id: string) => {
      assets = assets.filter((one) => one.id !== id);
      return { ok: true };
    },
  };
}
