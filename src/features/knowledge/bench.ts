// How soon people see their papers when there are very many, and what everything else notices of it.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { silentLog } from '../../base/log/log.ts';
import { embedderFingerprint, localEmbedderSpec } from './library/embedderSpec.ts';
import { KnowledgeService } from './service.ts';
import { graphDetail } from './views.ts';

const DOCUMENTS = 10_000;
const SHOWN = 200;
const OPENED_AT_MOST_MS = 200;
const PAUSE_AT_MOST_MS = 20;

/** As the knowledge folder keeps them. */
const listOf = (records: readonly object[]) => `[\n${records.map((one) => JSON.stringify(one)).join('\n,')}\n]`;

function writeLibrary(root: string): void {
  const graph = join(root, '.knowledge', 'g1');
  mkdirSync(graph, { recursive: true });
  const ids = Array.from({ length: DOCUMENTS }, (_, at) => at);
  const docs = ids.map((at) => ({
    ...{ id: `d${at}`, name: `合同 ${at}.txt`, file: join('documents', `合同 ${at}.txt`), ext: '.txt' },
    ...{ size: 10, mtimeMs: 1, hash: `${at}`, addedAt: at },
  }));
  const embedderId = embedderFingerprint(localEmbedderSpec);
  const keywords = ['合同', '付款', '交付', '数量', '价格', '违约', '仓库', '发票', '账期', '验收', '保险', '运输'];
  const states = ids.map((at) => {
    const state = {
      builtAt: at + 1,
      hash: `${at}`,
      embedderId,
      chunkCount: 5,
      charCount: 3000,
      keywords,
      factCount: 2,
    };
    return `"d${at}":${JSON.stringify(state)}`;
  });
  const facts = ids.flatMap((at) =>
    ['phone', 'bank_account'].map((field) => ({
      ...{ id: `f${field}${at}`, field, value: `0571-${at}`, confidence: 0.9, origin: 'rule', confirmed: false },
      ...{ sources: [{ docId: `d${at}`, evidence: `联系电话：0571-${at}`, chunkIndex: 0 }], updatedAt: at },
    })),
  );
  const graphs = listOf([{ id: 'g1', name: '默认知识图谱', createdAt: 1, updatedAt: 1, embedder: localEmbedderSpec }]);
  writeFileSync(
    join(root, '.knowledge', 'library.json'),
    `{"version":1\n,"docs":${listOf(docs)}\n,"graphs":${graphs}\n,"currentGraphId":"g1"\n}\n`,
  );
  writeFileSync(join(graph, 'graph.json'), `{"version":1\n,"docs":{\n${states.join('\n,')}\n}\n}\n`);
  writeFileSync(join(graph, 'facts.json'), `{"facts":${listOf(facts)}\n}\n`);
}

/** The longest time in which nothing else could happen. */
async function longestPause(work: () => Promise<unknown>): Promise<number> {
  let [longest, last] = [0, performance.now()];
  const look = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  const timer = setInterval(look, 1);
  await work();
  await wait(5);
  clearInterval(timer);
  return longest;
}

export async function benchKnowledge() {
  const home = mkdtempSync(join(tmpdir(), 'bench-'));
  writeLibrary(join(home, 'knowledge-base'));
  const nobody = () => Promise.reject(new Error('No service'));
  using service = new KnowledgeService({
    scope: {
      accountPath: (...parts) => join(home, ...parts),
      beforeAccountKeyChange: () => () => {},
      onAccountKeyChange: () => () => {},
    },
    log: silentLog,
    askModel: nobody,
    embedders: { embed: nobody, embedQuery: nobody },
    onEvent: () => {},
  });
  let opened = 0;
  const pause = await longestPause(async () => {
    const began = performance.now();
    await service.overview({ most: SHOWN });
    const folder = await service.open();
    graphDetail(folder, folder.graph(), 5);
    opened = performance.now() - began;
  });
  const later = await longestPause(async () => {
    (await service.open()).changeGraph('g1', { name: '合同' });
    await (await service.open()).saved();
  });
  rmSync(home, { recursive: true });
  return [
    { name: `the knowledge page with ${DOCUMENTS} papers`, value: opened, unit: 'ms', atMost: OPENED_AT_MOST_MS },
    { name: 'how long it holds up others', value: pause, unit: 'ms', atMost: PAUSE_AT_MOST_MS },
    { name: 'how long a change there holds up others', value: later, unit: 'ms', atMost: PAUSE_AT_MOST_MS },
  ];
}
