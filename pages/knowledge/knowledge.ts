// What the company's papers say, kept up to date by the main process as long as the place is open.

import { computed, shallowRef } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type {
  DocumentImport,
  FactInput,
  KnowledgeDocument,
  KnowledgeDocumentState,
  KnowledgeEvent,
  KnowledgeFact,
  KnowledgeOverview,
} from '../../src/bridge/requests/knowledge.ts';
import { quorvane } from '../bridge.ts';
import { sentenceOf, succeeds, tell } from '../notices.ts';
import { reading } from './reading.ts';

/** There may be thousands of papers; nobody reads further than this. */
const MOST_PAPERS = 100;
const MOST_VALUES = 6;
/** While many papers are read, each changes something. */
const SETTLE_MS = 400;

export const overview = shallowRef<KnowledgeOverview>();
export const facts = shallowRef<readonly KnowledgeFact[]>([]);
/** Why nothing can be shown, such as a disk that isn't there. */
export const problem = shallowRef('');
export const sought = shallowRef('');
/** One thing that is known of the company, with all values that the papers give. */
export interface KnownField {
  readonly key: string;
  readonly label: string;
  /** The most trustworthy first. */
  readonly values: readonly KnowledgeFact[];
}

export const knownFields = computed<readonly KnownField[]>(() => {
  const keyOf = ({ field, label }: KnowledgeFact) => (field === 'memo' ? `memo ${label}` : field);
  return Array.from(Map.groupBy(facts.value, keyOf), ([key, values]) => ({
    key,
    label: values[0]?.label ?? '',
    values,
  }));
});

export async function readKnowledge(): Promise<void> {
  try {
    const [seen, { facts: known }] = await Promise.all([
      quorvane.knowledge.overview({ find: sought.value, most: MOST_PAPERS }),
      quorvane.knowledge.graphDetail(undefined, MOST_VALUES),
    ]);
    overview.value = seen;
    facts.value = known;
    problem.value = '';
  } catch (error) {
    problem.value = sentenceOf(error);
  }
}

let waiting: ReturnType<typeof setTimeout> | undefined;

function readSoon(): void {
  waiting ??= setTimeout(() => {
    waiting = undefined;
    void readKnowledge();
  }, SETTLE_MS);
}

/** Gives the function that ends it. */
export function followKnowledge(): () => void {
  void readKnowledge();
  const end = quorvane.knowledge.onEvent(take);
  return () => {
    end();
    clearTimeout(waiting);
    waiting = undefined;
  };
}

function take(event: KnowledgeEvent): void {
  if (event.type !== 'changed') return;
  const { doc } = event;
  if (doc && overview.value) {
    const documents = overview.value.documents.map((one) => (one.id === doc.id ? doc : one));
    overview.value = { ...overview.value, documents };
  }
  readSoon();
}

/** Puts papers in and has them read at once; without paths the user chooses them. */
export async function addPapers(paths?: readonly string[]): Promise<void> {
  await succeeds(
    quorvane.knowledge.importDocs(paths).then(async (result) => {
      const outcome = wordsFor(result);
      if (outcome) tell(outcome);
      const docIds = result.imported.filter(({ buildable }) => buildable).map(({ id }) => id);
      if (docIds.length > 0) await quorvane.knowledge.build({ docIds });
    }),
  );
  await readKnowledge();
}

function wordsFor({ imported, duplicates, asAssets, failed }: DocumentImport): string {
  const [first] = failed;
  const name = first?.path.split(/[\\/]/).at(-1) ?? '';
  return [
    first ? t('{name} 没有放进来：{reason}', { name, reason: first.reason }) : '',
    failed.length > 1 ? t('另有 {n} 份也没有放进来。', { n: failed.length - 1 }) : '',
    duplicates.length > 0 ? t('{n} 份资料已经在这里了。', { n: duplicates.length }) : '',
    asAssets.length > 0 && imported.length === 0 ? t('已放进 {n} 张图片。', { n: asAssets.length }) : '',
  ]
    .filter(Boolean)
    .join(' ');
}

/** The words stay in their field when it fails. */
export async function saveFact(fact: FactInput): Promise<boolean> {
  const isSaved = await succeeds(quorvane.knowledge.saveFact(fact));
  await readKnowledge();
  return isSaved;
}

export const isBeingRead = (state: KnowledgeDocumentState): boolean => state === 'queued' || state === 'building';

/** What people read of a paper's state. */
export function stateOf({ id, missing, buildable, state, factCount, message }: KnowledgeDocument): string {
  if (missing) return t('文件不见了');
  if (!buildable) return t('这种文件读不了，只在这里保存');
  const percent = reading.value.get(id);
  if (percent) return t('正在阅读 {percent}%', { percent });
  if (percent === 0 || isBeingRead(state)) return t('等待阅读');
  if (state === 'failed') return message ?? t('没能读出来');
  if (state === 'stale') return t('文件改过了，需要重新阅读');
  if (state === 'none') return t('还没有读');
  const found = factCount > 0 ? t('读到 {n} 条信息', { n: factCount }) : t('已读，员工可以引用');
  return message ? `${found} · ${message}` : found;
}
