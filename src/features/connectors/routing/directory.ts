// What an employee at a step of a workflow is told of connectors: which it may use, and how to ask for another one.

import { t } from '../../../base/texts/translate.ts';
import { neutralLine } from '../../conversations/context/tags.ts';
import type { ConnectorCatalogEntry } from '../catalog/catalog.ts';
import type { ConnectorRuntime } from '../definition/connectorDef.ts';
import { isUsableConnector } from '../standing.ts';
import type { McpPoolItem } from './pool.ts';

/**
 * Limits just the catalog part of the list: connectors that were added but can't be used yet, and
 * recommended ones, are listed without this cap.
 */
const MAX_UNCONFIGURED_LISTED = 60;
const DESCRIPTION_LENGTH = 60;
const NAME_LENGTH = 80;

export interface DirectoryParts {
  /** Of the step. */
  readonly enabledIds: readonly string[];
  readonly connectors: readonly ConnectorRuntime[];
  readonly catalog: readonly ConnectorCatalogEntry[];
  /** What fits the step's task. Without it, all that could be had is listed. */
  readonly recommended?: readonly Pick<McpPoolItem, 'id' | 'name' | 'description'>[] | undefined;
}

/** Empty when there is nothing to say. */
export function connectorDirectoryDirective({ catalog, connectors, enabledIds, recommended }: DirectoryParts): string {
  // By id, for names and approval below. An id that occurs twice keeps its last connector.
  const added = new Map(connectors.map((connector) => [connector.def.id, connector]));
  // An enabled id without a connector gets an empty name, which makes labelOf show the bare id
  // instead of dropping it.
  const nameOf = (id: string) => added.get(id)?.def.name ?? '';
  // Removes repeated ids but keeps their order, which is the order of the listing.
  const enabledSet = new Set(enabledIds);
  const others = connectors.filter(({ def }) => !enabledSet.has(def.id));
  const ready = others.filter(isUsableConnector).map(({ def }) => def.id);
  // Denied connectors are left out, so that nobody is invited to ask for one. They don't come back
  // through the catalog either, since that list skips each id in `added`.
  const lacking = others.filter((connector) => !isUsableConnector(connector) && connector.def.approval !== 'deny');

  const enabled = [...enabledSet].map((id) => labelOf(id, nameOf(id)));
  // A given list replaces both fallback sources, even when it is empty: `[]` leaves nothing to
  // configure, while undefined lists the lacking connectors and then the catalog. Recommended ids
  // that are enabled, ready or denied are dropped, so no id stands in two groups.
  const needed = recommended
    ? recommended
        .filter(({ id }) => !enabledSet.has(id) && !ready.includes(id) && added.get(id)?.def.approval !== 'deny')
        .map(({ description, id, name }) => {
          // Whitespace is collapsed first, so that line breaks and runs of blanks don't use up the
          // 60 characters.
          const about = neutralLine(description.replace(/\s+/g, ' ').trim(), DESCRIPTION_LENGTH);
          // An empty description is falsy, so the label then stands without a dangling " - ".
          return labelOf(id, name) + (about && ` - ${about}`);
        })
    : [
        ...lacking.map(({ def }) => labelOf(def.id, def.name)),
        ...catalog
          .filter(({ id }) => !added.has(id))
          .slice(0, MAX_UNCONFIGURED_LISTED)
          .map(({ id, name }) => labelOf(id, name)),
      ];
  if (enabled.length + ready.length + needed.length === 0) return '';

  // The separator is itself a translated text, because languages punctuate lists differently.
  const joined = (labels: readonly string[]) => ({ p0: labels.join(t('、')) });
  // One line for each part. The enabled line is there in either wording, the next two only with
  // entries, and the instructions for a request only when something can be requested: with one
  // enabled connector and nothing else, the result is the heading and a single line.
  return [
    t('【连接器（MCP）】'),
    enabled.length > 0
      ? t(
          '本任务已启用的连接器：{p0}。它们的工具名形如 mcp__连接器id__工具名（两个下划线）。当前工具清单里看不到时不要放弃、也不要换别的办法绕过：先用 tool_search 按连接器 id 搜出准确的工具名，再用 select_tools 加载，然后调用。',
          joined(enabled),
        )
      : t('本任务目前没有启用外部连接器。'),
    ...(ready.length > 0
      ? [
          t(
            '本机已配置、但没有在本任务启用的连接器：{p0}。申请后系统会自动启用，不需要用户确认，不要对用户说需要确认。',
            joined(ready.map((id) => labelOf(id, nameOf(id)))),
          ),
        ]
      : []),
    ...(needed.length > 0 ? [t('还没有配置（要用户提供凭据或授权）的连接器：{p0}。', joined(needed))] : []),
    ...(ready.length + needed.length > 0
      ? [
          t(
            '这一步确实需要上面某个没有启用的连接器时，不要绕路、不要假装调用：在本步回复的最后单独写一行 [[connector-request: 连接器id]]（一行一个，id 取括号里的），然后结束本步。已配置的系统会自动启用；还没配置的系统会请用户配置。之后让你带着它重做这一步。',
          ),
          t('只申请这一步真正要用的；上面没列出的服务不要申请。'),
        ]
      : []),
  ].join('\n');
}

/** Names and descriptions come from others. */
const labelOf = (id: string, name: string) =>
  name !== '' && name !== id ? `${neutralLine(name, NAME_LENGTH)}（${id}）` : id;
