// Which connectors a request speaks of: by their names, then by the words that it shares with them.

import { STOP } from '../../../base/textAnalysis/stopWords.ts';
import { termInQuery } from '../../skills/funnel/exactTerms.ts';
import type { McpPoolItem } from './pool.ts';

export interface McpRecallHit {
  readonly item: McpPoolItem;
  readonly score: number;
  /** The request names the connector itself. */
  readonly exactMatch: boolean;
}

export interface RecallOptions {
  readonly declinedIds?: ReadonlySet<string>;
  readonly excludeIds?: ReadonlySet<string>;
  readonly topK?: number;
}

const WHOLE_NAME = 12;
const WORD_OF_NAME = 4;
const WORD_OF_DESCRIPTION = 1;
/** What scores less has only a word in common with the request. */
export const MCP_RECALL_FLOOR = 2;
/** From here on it is recommended, also when nobody judges: one word in common is too little. */
export const DETERMINISTIC_FLOOR = 5;
export const DEFAULT_TOP_K = 8;

/** They stand between words, so a pair with one of them is none. */
const FUNCTION_CHARACTER =
  /[的了在是我你他她它们这那和与就都而及或个把被让给到从对为着过吗呢吧啊请想要能会可以不也还很里上下中]/;
/** Said of nearly every request or connector. */
const common = new Set([
  ...[
    '帮我',
    '一下',
    '怎么',
    '什么',
    '查看',
    '查询',
    '搜索',
    '读取',
    '管理',
    '支持',
    '使用',
    '工具',
    '数据',
    '内容',
    '信息',
  ],
  ...['文件', '创建', '更新', '分析', '处理', '公司', '电脑', '今天', '最新', '服务', '默认', '需要'],
  ...['mcp', 'connector', 'connectors', 'use', 'using', 'tool', 'tools', 'server', 'data', 'find', 'finds', 'search'],
  ...['read', 'reads', 'create', 'creates', 'update', 'updates', 'show', 'get', 'please', 'help', 'company', 'new'],
]);

const says = (word: string) => !STOP.has(word) && !common.has(word);

/** Words of Latin letters, short Chinese words, and every pair of Chinese characters; each once. */
export function tokenize4(text: string): readonly string[] {
  const lower = text.toLowerCase();
  const found = [...lower.matchAll(/[a-z][\w.-]{1,30}|[\u4e00-\u9fff]{2,}/g)].flatMap(([run]) => {
    if (run.charCodeAt(0) < 128) return [run];
    const pairs = Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2));
    return [...(run.length <= 4 ? [run] : []), ...pairs.filter((pair) => !FUNCTION_CHARACTER.test(pair))];
  });
  return [...new Set(found.filter(says))];
}

/** Names that are short, and still nobody means anything else by them. */
const SHORT_IDS = new Set(['qq', 'hf']);
/** What people call them besides, and published names that mean nothing else. */
const aliases: Readonly<Record<string, readonly string[]>> = {
  lark: ['飞书', 'feishu'],
  mailbox: [
    ...['收件箱', '查邮件', '看邮件', '收邮件', '发邮件', '回邮件', '我的邮件', '新邮件'],
    ...['inbox', 'my email', 'my emails', 'my mail', 'new emails', 'unread emails', 'send an email', 'by email'],
  ],
  mysql: ['mariadb'],
  mongodb: ['mongo'],
  kubernetes: ['kubernetes', 'k8s'],
  amap: ['高德', 'amap'],
  slack: ['slack'],
  hubspot: ['hubspot'],
  stripe: ['stripe'],
  figma: ['figma'],
  grafana: ['grafana'],
  clickhouse: ['clickhouse'],
  linear: ['linear issue', 'linear issues', 'linear 任务'],
};
/** An employee reads pages and files, tells the time and searches the web without a connector. */
const coveredByTools = new Set([
  'fetch',
  'playwright',
  'markitdown',
  'excel',
  'chart',
  'brave-search',
  'time',
  'tavily',
  'firecrawl',
]);
const isCovered = ({ id, installed, registryName = '' }: McpPoolItem) =>
  !installed && [id, registryName].some((each) => coveredByTools.has(each.toLowerCase()));
const asksForConnectors = /\bmcp\b|连接器|\bconnectors?\b/i;

/** In lower case. Whoever asks for a connector means more by a word than others do. */
export function aliasesFor(item: McpPoolItem, explicitMcpQuery: boolean): readonly string[] {
  if (!explicitMcpQuery && isCovered(item)) return [];
  const { id, name, nameEn = '', registryName = '', status } = item;
  const lowerId = id.toLowerCase();
  const published = registryName.toLowerCase();
  const names = [
    ...(lowerId.length >= 3 || SHORT_IDS.has(lowerId) ? [lowerId] : []),
    ...[name, nameEn].map((each) => each.trim().toLowerCase()).filter((each) => each.length >= 2),
    ...(published.length >= 3 ? [published] : []),
  ];
  // Published names may be everyday words.
  const safe = status === 'registry' && !explicitMcpQuery ? names.filter((alias) => !/^[a-z]+$/.test(alias)) : names;
  const isMeant = (key: string) =>
    [lowerId, published].includes(key) || lowerId.endsWith(`-${key}`) || lowerId.startsWith(`${key}-`);
  const known = Object.entries(aliases).filter(([key]) => isMeant(key));
  return [...new Set([...safe, ...known.flatMap(([, words]) => words)])];
}

/** The best first. */
export function recallMcps(
  query: string,
  pool: readonly McpPoolItem[],
  { declinedIds, excludeIds, topK = DEFAULT_TOP_K }: RecallOptions = {},
): readonly McpRecallHit[] {
  const asked = query.toLowerCase();
  const words = new Set(tokenize4(query));
  const isExplicit = asksForConnectors.test(query);
  const hits = pool
    .filter(({ id }) => !declinedIds?.has(id) && !excludeIds?.has(id))
    .map((item): McpRecallHit => {
      const exactMatch = aliasesFor(item, isExplicit).some((alias) => termInQuery(alias, asked));
      const isNeedless = !isExplicit && isCovered(item);
      const inName = isNeedless ? 0 : shared(words, [item.name, item.nameEn, item.registryName].join(' '));
      const inDescription = shared(words, item.description);
      const score = (exactMatch ? WHOLE_NAME : 0) + inName * WORD_OF_NAME + inDescription * WORD_OF_DESCRIPTION;
      return { item, score, exactMatch };
    });
  return hits
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .slice(0, topK);
}

const shared = (words: ReadonlySet<string>, text: string) => tokenize4(text).filter((word) => words.has(word)).length;
