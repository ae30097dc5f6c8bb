// A knowledge folder with as many papers as the largest companies put into one.

import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { localEmbed } from '../../../base/textAnalysis/embedding.ts';
import { chunkFile, STAGED, stageDocument, vectorFile } from '../graphs/vectors.ts';
import { embedderFingerprint, localEmbedderSpec } from '../library/embedderSpec.ts';

/**
 * Both writers count from 0 to this number, which is how the ids `d0` to `d9999` in the library
 * match the passages.
 */
export const PAPERS = 10_000;

/** As the knowledge folder keeps them. */
const listOf = (records: readonly object[]) => `[\n${records.map((one) => JSON.stringify(one)).join('\n,')}\n]`;

/**
 * Writes the library, the build states and the facts directly as JSON text, without importing or
 * building anything. The papers are entries alone: their files under `documents` are not created,
 * and size and times are made up.
 */
export function writeLibrary(root: string): void {
  const graph = join(root, '.knowledge', 'g1');
  mkdirSync(graph, { recursive: true });
  const ids = Array.from({ length: PAPERS }, (_, at) => at);
  // `hash` is the same text as in the build state below and in the call to `stageDocument`, so the
  // three agree about which content was read.
  const docs = ids.map((at) => ({
    ...{ id: `d${at}`, name: `合同 ${at}.txt`, file: join('documents', `合同 ${at}.txt`), ext: '.txt' },
    ...{ size: 10, mtimeMs: 1, hash: `${at}`, addedAt: at },
  }));
  const embedderId = embedderFingerprint(localEmbedderSpec);
  const keywords = ['合同', '付款', '交付', '数量', '价格', '违约', '仓库', '发票', '账期', '验收', '保险', '运输'];
  // `builtAt` starts at 1 because the views take 0 for not built; with plain `at` the first paper
  // would drop out.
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
  // Two facts for each paper, 20,000 in all, which agrees with the `factCount` of 2 in the states.
  // Ids join field and number, as in `fphone7`.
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

const SENTENCES = [
  '付款方式：合同签订后七日内支付百分之三十预付款，验收合格后三十日内付清余款。',
  '乙方逾期交付的，每逾期一日按合同总价的千分之五支付违约金。',
  'The warehouse is rented for 24 months; late delivery entitles the tenant to a discount.',
  '货物由卖方负责运输与保险，运抵买方仓库并验收合格后风险转移。',
  '发票应在收到货款后五个工作日内开具，抬头与合同主体保持一致。',
  '本合同一式两份，双方各执一份，自双方签字盖章之日起生效。',
  '双方对履行合同中知悉的商业秘密负有保密义务，期限为合同终止后三年。',
];

/** Five pieces of text for each paper, with their vectors. */
export function writePassages(root: string): void {
  const folder = join(root, '.knowledge', 'g1');
  // Sentences are picked by arithmetic instead of chance, so each run writes the same texts. For
  // `at` = 1 the first four lines take sentences 3, 5, 0 and 2.
  const texts = Array.from({ length: 70 }, (_, at) =>
    Array.from({ length: 14 }, (_, line) => SENTENCES[(at * (line + 3) + line) % SENTENCES.length]).join(''),
  );
  // Embedding is done once for each of these 70 texts and shared, instead of 50,000 times in the
  // loop below.
  const known = texts.map((text) => ({ text, vector: localEmbed(text) }));
  for (let paper = 0; paper < PAPERS; paper++) {
    // Paper 3 takes texts 21, 34, 47, 60 and, past the end, 73 % 70 = 3.
    const pieces = [0, 1, 2, 3, 4].map((i) => known[(paper * 7 + i * 13) % known.length] ?? { text: '', vector: [] });
    // The paper's number sets its passages apart from those of other papers, while the vector is
    // that of the text without this prefix.
    const chunks = pieces.map(({ text }, i) => ({ i, text: `第 ${paper} 号合同。${text}` }));
    const vectors = pieces.map(({ vector }) => Float32Array.from(vector));
    stageDocument(folder, `d${paper}`, { chunks, vectors }, `${paper}`);
    // Staged files carry the suffix `STAGED`; taking it off puts text and vectors in their final
    // place.
    for (const file of [chunkFile(folder, `d${paper}`), vectorFile(folder, `d${paper}`)]) {
      renameSync(file + STAGED, file);
    }
  }
}
