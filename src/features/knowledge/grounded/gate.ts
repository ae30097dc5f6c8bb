// Decides, before a model is asked, whether some approved pages can answer a question. Without evidence there is no answer.

import { CJK_RUN_RE } from '../../../base/textAnalysis/words.ts';
import { i18nKey } from '../../../base/texts/translate.ts';
import { assessEvidence, MAX_UNKNOWN_RUN } from './evidence.ts';
import { type Hit, toHit } from './hits.ts';
import { cleanPageText, type Page } from './pages.ts';
import { parseQuery, queryTokens, stem } from './question.ts';
import { rank } from './ranking.ts';

const TOP_K = 5;
const MIN_EVIDENCE_SCORE = 0.2;
const MIN_EVIDENCE_COVERAGE = 0.5;

const RESTRICTED_MESSAGE = i18nKey('你的账号没有这份资料的访问权限。请联系管理员开通后再提问。');
const OUT_OF_SCOPE_MESSAGE = i18nKey(
  '这个问题超出本助手的职责范围。本助手只依据已审批资料作答，请联系本机构的内容负责人。',
);
const NO_EVIDENCE_MESSAGE = i18nKey('现有资料里没有足够的依据回答这个问题。可以换个说法再问，或请负责人补充资料。');

export interface DecisionOptions {
  /** Whether who asks may read the pages. */
  readonly canRead?: boolean;
  /** Subjects that aren't talked about. */
  readonly forbidden?: readonly string[];
  /** Said when the question is about one of them. */
  readonly refusalMessage?: string;
  /** What the best page must score at least. */
  readonly minScore?: number;
}

/** A message is translated where it is shown. */
export type Decision =
  | { readonly allowed: true; readonly hits: readonly Hit[] }
  | {
      readonly allowed: false;
      readonly reason: 'restricted' | 'out_of_scope' | 'no_evidence';
      readonly message: string;
      /** What came closest. */
      readonly hits: readonly Hit[];
    };

/** Whoever gives options says in them that the pages may be read. */
export function decide(
  pages: readonly Page[],
  question: string,
  { canRead = false, forbidden = [], refusalMessage, minScore = MIN_EVIDENCE_SCORE }: DecisionOptions = {
    canRead: true,
  },
): Decision {
  if (!canRead) return { allowed: false, reason: 'restricted', message: RESTRICTED_MESSAGE, hits: [] };
  if (isForbidden(question, forbidden)) {
    return { allowed: false, reason: 'out_of_scope', message: refusalMessage || OUT_OF_SCOPE_MESSAGE, hits: [] };
  }
  const best = rank(pages, queryTokens(parseQuery(question))).slice(0, TOP_K);
  const hits = best.map(({ page, score }) => toHit(page, question, score));
  const evidence = assessEvidence(
    question,
    best.map(({ page }) => page),
  );
  const isEnough =
    (hits[0]?.score ?? 0) >= minScore && evidence.coverage >= MIN_EVIDENCE_COVERAGE && evidence.gap < MAX_UNKNOWN_RUN;
  if (hits.length > 0 && isEnough) return { allowed: true, hits };
  return { allowed: false, reason: 'no_evidence', message: NO_EVIDENCE_MESSAGE, hits };
}

/** A subject is asked about when all of its words stand in the question. */
function isForbidden(question: string, subjects: readonly string[]): boolean {
  const asked = cleanPageText(question.toLowerCase());
  const words = new Set(latinStems(asked));
  return subjects.some((subject) => {
    const sought = cleanPageText(subject.toLowerCase());
    const [runs, stems] = [sought.match(CJK_RUN_RE) ?? [], latinStems(sought)];
    if (runs.length + stems.length === 0) return sought !== '' && asked.includes(sought);
    return runs.every((run) => asked.includes(run)) && stems.every((word) => words.has(word));
  });
}

const latinStems = (text: string): readonly string[] => (text.match(/[a-z]+/g) ?? []).map(stem);
