// Connectors and skills that fit a request, for an agent that looks for help by itself.

import { type Loose, list, numeric, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { listConnectorCatalog } from '../../connectors/catalog/catalog.ts';
import type { McpFunnel } from '../../connectors/routing/funnel.ts';
import type { McpPoolItem } from '../../connectors/routing/pool.ts';
import { neutralLine } from '../../conversations/context/tags.ts';
import type { SkillFunnel } from '../../skills/funnel/funnel.ts';
import type { SkillPoolItem } from '../../skills/funnel/pool.ts';
import { type AppTool, aText, type Outcome, refused } from './appTool.ts';

/**
 * Each funnel may be missing, in which case its tool refuses and the other still works.
 */
export interface FindingNeighbours {
  readonly mcpFunnel?: Pick<McpFunnel, 'runMcpFunnelSync'>;
  readonly skillFunnel?: Pick<SkillFunnel, 'runSkillFunnel'>;
}

const USUAL_LIMIT = 5;
const MOST_PICKS = 8;
/**
 * How many candidates a funnel is asked for. It is more than MOST_PICKS, so when there are no
 * picks the recalled ones can still fill the limit.
 */
const RECALL_DEPTH = 10;
/**
 * Characters of the query that go into the activity's detail; the search itself gets all of it.
 */
const QUERY_SHOWN = 80;
const LONGEST_LINE = 300;

/**
 * Brings the limit into 1 to 8 and drops fractions: 20 gives 8, 0 gives 1, 2.9 gives 2, and no
 * number gives 5. The schema lets 0 through, so the lower bound matters here.
 */
const limitOf = ({ limit }: Loose) => Math.trunc(Math.min(MOST_PICKS, Math.max(1, numeric(limit) ?? USUAL_LIMIT)));
/** Others wrote it. */
const plain = (words: string) => neutralLine(words, LONGEST_LINE);

const question = {
  query: aText('What is to be done, in the words of the request'),
  limit: { type: 'integer', minimum: 0, description: `At most ${MOST_PICKS}` },
};

export const findingTools = (neighbours: FindingNeighbours): readonly AppTool[] => [
  {
    name: 'recommend_mcp',
    description: 'Connectors to outside services that fit a request, and how each can be had.',
    properties: {
      ...question,
      enabledIds: { type: 'array', items: { type: 'string' }, description: 'Connectors of this chat' },
    },
    required: ['query'],
    quiet: true,
    failure: i18nKey('检索失败'),
    // The funnel is looked up at each call, so the tool begins to work as soon as one is handed
    // in.
    run: (input) => (neighbours.mcpFunnel ? connectorsFor(neighbours.mcpFunnel, input) : refused(t('检索失败'))),
  },
  {
    name: 'recommend_skill',
    description: 'Skills that fit a request, and how each can be used.',
    properties: { ...question, installedOnly: { type: 'boolean', description: 'None that have to be installed' } },
    required: ['query'],
    quiet: true,
    failure: i18nKey('检索失败'),
    run: (input) => (neighbours.skillFunnel ? skillsFor(neighbours.skillFunnel, input) : refused(t('检索失败'))),
  },
];

/**
 * Searches the connectors and adds to each hit what the catalog knows of it and what the agent has
 * to do to get it.
 */
function connectorsFor(funnel: Pick<McpFunnel, 'runMcpFunnelSync'>, input: Loose): Outcome {
  const [query, limit] = [text(input.query), limitOf(input)];
  // Without a list this stays undefined, which is not the same as an empty list, that is, a chat
  // with no connectors.
  const enabledIds = Array.isArray(input.enabledIds) ? list(input.enabledIds).map((id) => text(id)) : undefined;
  const found = funnel.runMcpFunnelSync(query, { enabledIds, topK: RECALL_DEPTH, maxPick: limit });
  // When the funnel picked nothing, the first of the recalled ones stand in. With a limit of 3, no
  // picks and 10 recalled, the first 3 are given.
  const hits = found.picks.length > 0 ? found.picks : found.recalled.slice(0, limit);
  const entries = new Map(listConnectorCatalog(t).map((entry) => [entry.id, entry]));
  const picks = hits.map(({ item, score }) => {
    // A hit need not be in the catalog. Then it has no required fields and oauth is false.
    const entry = entries.get(item.id);
    return {
      id: item.id,
      name: plain(item.name),
      status: item.status,
      score,
      description: plain(item.description),
      source: item.status === 'registry' ? 'registry' : item.installed ? 'installed' : 'catalog',
      requiredFields: (entry?.fields ?? []).filter(({ required }) => required).map(({ key }) => key),
      oauth: entry?.auth === 'oauth',
      howToRequest: howToRequest(item),
    };
  });
  return outcomeOf(found, picks, query, t('MCP 漏斗检索（命中 {p0} 项）', { p0: picks.length }));
}

/**
 * What the agent should do next depends on the status: an enabled connector is used at once, a
 * ready one is requested without asking the user, and any other is only requested.
 */
function howToRequest({ id, status }: McpPoolItem): string {
  if (status === 'enabled') return `Use tool_search("${id}") then select_tools`;
  const request = `Output [[connector-request: ${id}]] on its own line at the end of your reply`;
  if (status !== 'ready') return request;
  return `${request}; it is enabled automatically without asking the user, so do not ask the user to confirm`;
}

async function skillsFor(funnel: Pick<SkillFunnel, 'runSkillFunnel'>, input: Loose): Promise<Outcome> {
  const [query, limit] = [text(input.query), limitOf(input)];
  const found = await funnel.runSkillFunnel(query, {
    ignoreSettings: true,
    installedOnly: input.installedOnly === true,
    topK: RECALL_DEPTH,
    maxPick: limit,
  });
  const fitting = found.recalled.filter(({ penalized }) => !penalized);
  const hits = found.picks.length > 0 ? found.picks : fitting.slice(0, limit);
  const picks = hits.map(({ item, score }) => ({
    id: item.id,
    name: plain(item.name),
    title: plain(item.title),
    status: item.status,
    source: item.source,
    score,
    summary: plain(item.summary),
    ...(item.skillPath && { skillPath: item.skillPath }),
    howToUse: howToUse(item),
  }));
  return outcomeOf(found, picks, query, t('Skill 漏斗检索（命中 {p0} 项）', { p0: picks.length }));
}

/**
 * An installed skill is opened by its name, with its file as a second way when the path is known.
 * One that isn't installed is requested by its id, and the user is prompted.
 */
function howToUse({ id, installed, name, skillPath }: SkillPoolItem): string {
  if (installed) return `Call skill_view("${name}")${skillPath ? ` or read_file("${skillPath}")` : ''}`;
  return `Output [[skill-request: ${id}]] on its own line at the end of your reply to prompt user to install it`;
}

/**
 * Both searches end here. The agent gets the picks in full with stage and confidence, while the
 * detail for people has just their ids and the beginning of the query. No hits is still a success.
 */
const outcomeOf = (
  { confidence, stage }: { readonly confidence: number; readonly stage: string },
  picks: readonly { readonly id: string }[],
  query: string,
  summary: string,
): Outcome => ({
  answer: { ok: true, stage, confidence, picks },
  summary,
  detail: { query: query.slice(0, QUERY_SHOWN), ids: picks.map(({ id }) => id) },
});
