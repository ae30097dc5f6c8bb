// The connectors and skills that a person picked for a step: the employee is told of them, and gets the connectors' tools.

import { t } from '../../../base/texts/translate.ts';
import type { NodeConfig } from '../document/definition.ts';
import { nodeConnectorIds, nodeSkillIds } from '../document/picked.ts';

export interface PickedResources {
  /** Those that can be used now. */
  readonly connectors: readonly { readonly id: string; readonly name: string }[];
  readonly unusableConnectorIds: readonly string[];
  readonly skillIds: readonly string[];
}

export interface ConnectorLookup {
  readonly connector: (id: string) => { readonly usable: boolean; readonly name?: string };
}

export function resolveNodePickedResources(
  config: Pick<NodeConfig, 'picked'> | undefined,
  { connector }: ConnectorLookup,
): PickedResources {
  const usableName = (id: string): string | undefined => {
    try {
      const { name, usable } = connector(id);
      return usable ? name?.trim() || id : undefined;
    } catch {
      return undefined; // a connector that can't be looked up can't be used either
    }
  };
  const picked = nodeConnectorIds(config).map((id) => ({ id, name: usableName(id) }));
  return {
    connectors: picked.flatMap(({ id, name }) => (name === undefined ? [] : [{ id, name }])),
    unusableConnectorIds: picked.filter(({ name }) => name === undefined).map(({ id }) => id),
    skillIds: nodeSkillIds(config),
  };
}

/** Follows the step's message as it is: it brings its own empty line. Empty when nothing was picked. */
export function nodePickedResourcesNote({ connectors, skillIds }: PickedResources): string {
  const parts = [
    skillIds.length > 0 &&
      t('【本步骤指定技能：{p0}】\n请先通过 skill_view 读取这些技能的说明，并优先按其中的方法完成这一步。', {
        p0: skillIds.map((id) => `\`${id}\``).join(t('、')),
      }),
    connectors.length > 0 &&
      t('【本步骤指定连接器：{p0}】\n请优先使用这些连接器提供的工具获取数据或执行操作。', {
        p0: connectors.map(({ id, name }) => (name === id ? `\`${id}\`` : `${name} (\`${id}\`)`)).join(t('、')),
      }),
  ].filter(Boolean);
  return parts.map((part) => `\n\n${part}`).join('');
}

const toolsetOf = (connectorId: string): string => `mcp-${connectorId}`;

/** Nothing: the step may use whatever there is. `full` is that as a list, for steps that only name connectors. */
export function sessionToolsetsWithPicked(
  toolsets: readonly string[] | undefined,
  { connectors, unusableConnectorIds }: PickedResources,
  full: readonly string[],
): string[] | undefined {
  const added = connectors.map(({ id }) => toolsetOf(id));
  if (!toolsets) return added.length > 0 ? [...new Set([...full, ...added])] : undefined;
  const removed = new Set(unusableConnectorIds.map(toolsetOf));
  return [...new Set([...toolsets.filter((toolset) => !removed.has(toolset)), ...added])];
}
