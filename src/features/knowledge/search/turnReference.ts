// What the company's papers say to a message: a block that goes with it to the agent. It names the papers, so that the answer
// can.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { neutralLine } from '../../conversations/context/tags.ts';
import { type Fact, factDisplayLabel } from '../graphs/facts.ts';
import type { KnowledgeReading } from '../reading.ts';
import { matchFacts, mentionsLogo } from './facts.ts';
import type { PassageSearch } from './search.ts';

const REF_TAG = 'knowledge_base_reference';
/**
 * Holds for the text between the tags; the tags and the closing "…" come on top.
 */
const MAX_REF_CHARS = 4000;
const MAX_QUERY = 500;
const MAX_NAME = 200;
const MAX_VALUE = 600;
const MAX_SNIPPET = 700;
const MOST_HITS = 6;
const MOST_SNIPPETS = 4;
/**
 * With vectors, a closeness of 0.5 and a keyword score of 0.25 give 0.4 × 0.5 + 0.6 × 0.25 = 0.35,
 * which is enough. A closeness of 0.9 with no keyword gives 0.36, but is turned away by the second
 * condition below.
 */
const MIN_SNIPPET_SCORE = 0.3;
const SHORTEST_MESSAGE = 2;

/** Nothing when the papers say nothing to it. */
export async function buildTurnReference(
  reading: KnowledgeReading,
  search: Pick<PassageSearch, 'searchGraph'>,
  message: string,
): Promise<string | undefined> {
  const text = message.trim();
  if (text.length < SHORTEST_MESSAGE) return undefined;
  const graph = reading.graph();
  // Facts are matched against the whole message, while the passage search gets only its first 500
  // characters.
  const facts = matchFacts(reading.facts(graph.id), text);
  // Asks for two more than are shown, so that some may fail the conditions below.
  const { hits } = await search.searchGraph(reading, graph.id, headOf(text, MAX_QUERY), MOST_HITS);
  // One that was found by its meaning alone may be about anything.
  const snippets = hits
    .filter(({ score, keywordScore }) => score >= MIN_SNIPPET_SCORE && keywordScore > 0)
    .slice(0, MOST_SNIPPETS);
  // The logo file is looked up only for messages that speak of a logo.
  const logo = mentionsLogo(text) ? reading.absPath(reading.defaultLogo()?.file ?? '') : undefined;
  // A logo alone is reason enough for a block.
  if (facts.length + snippets.length === 0 && !logo) return undefined;

  const g = neutralLine(graph.name, MAX_NAME);
  const lines = [
    t(
      '以下是用户知识库「{g}」里与本轮请求相关的资料（来自用户上传的文档）。仅在相关时使用；涉及本公司信息时以这里为准，没有的不要编造。',
      { g },
    ),
    ...(facts.length > 0 ? ['', t('[已知信息]'), ...facts.map((fact) => factLine(reading, fact))] : []),
    ...(snippets.length > 0 ? ['', t('[相关原文片段]')] : []),
    ...snippets.map(({ docName, text: passage }, at) => {
      // Passages span lines and hold runs of blanks. Joining them first keeps each snippet on one
      // numbered line and spends the limit on words.
      const quoted = neutralLine(passage.replace(/\s+/g, ' '), MAX_SNIPPET);
      return t('{n}.《{doc}》：{text}', { n: at + 1, doc: neutralLine(docName, MAX_NAME), text: quoted });
    }),
    ...(logo ? ['', t('[素材] 公司 logo 文件：{p}', { p: neutralLine(logo, MAX_REF_CHARS) })] : []),
  ];
  const body = lines.join('\n');
  // Cut before the tags are put around it, so even a shortened block is closed. The facts stand
  // before the snippets and the logo, so the end of the list is lost first.
  const shown = body.length > MAX_REF_CHARS ? `${headOf(body, MAX_REF_CHARS)}…` : body;
  return `<${REF_TAG}>\n${shown}\n</${REF_TAG}>`;
}

/**
 * Label, value and paper name come from users' papers, so each goes through neutralLine on its own
 * before it enters the line. When the paper of the first source can't be found, the line goes
 * without a source.
 */
function factLine(reading: KnowledgeReading, fact: Fact): string {
  const label = neutralLine(factDisplayLabel(fact), MAX_NAME);
  const value = neutralLine(fact.value, MAX_VALUE);
  const source = reading.doc(fact.sources[0]?.docId ?? '')?.name;
  return source
    ? t('- {label}：{value}（来源：{src}）', { label, value, src: neutralLine(source, MAX_NAME) })
    : t('- {label}：{value}', { label, value });
}
