// Which tools the agent can't be offered, since their names are taken. The connector that stands first keeps the name, and
// one that is off never takes it.

import { agentToolName, legacyAgentToolName } from '../../../base/connectorToolNames.ts';

const MAX_DESCRIPTION = 500;

export interface ToolsOfConnector {
  readonly id: string;
  readonly active: boolean;
  readonly tools: readonly { readonly name: string; readonly description: string }[];
}

export interface ToolCollision {
  readonly name: string;
  readonly description: string;
  readonly agentName: string;
  readonly collided: boolean;
  /** "invalid-name", "builtin:" and a name, or the owner's id, "/" and its tool. */
  readonly collidedWith?: string;
  readonly poisoned?: true;
}

/** In the order of the tools, by the connector's id. */
export function detectToolCollisions(
  connectors: readonly ToolsOfConnector[],
  builtin: ReadonlySet<string>,
): ReadonlyMap<string, readonly ToolCollision[]> {
  const owners = new Map<string, string>();
  return new Map(
    connectors.map(({ id, active, tools }) => {
      const seen = new Set<string>();
      const collisions = tools.map(({ name, description }): ToolCollision => {
        const agentName = agentToolName(id, name);
        const collidedWith = takenBy({ id, name, agentName, active, seen, builtin, owners });
        if (active && collidedWith === undefined) owners.set(agentName, `${id}/${name}`);
        if (name !== '') seen.add(name);
        const tool = { name, description: description.slice(0, MAX_DESCRIPTION), agentName };
        return collidedWith === undefined ? { ...tool, collided: false } : { ...tool, collided: true, collidedWith };
      });
      return [id, collisions];
    }),
  );
}

function takenBy(tool: {
  readonly id: string;
  readonly name: string;
  readonly agentName: string;
  readonly active: boolean;
  readonly seen: ReadonlySet<string>;
  readonly builtin: ReadonlySet<string>;
  readonly owners: ReadonlyMap<string, string>;
}): string | undefined {
  const { id, name, agentName, active, seen, builtin, owners } = tool;
  if (name === '') return 'invalid-name';
  if (seen.has(name)) return `${id}/${name}`;
  const ofAgent = [agentName, legacyAgentToolName(id, name)].find((one) => builtin.has(one));
  if (ofAgent !== undefined) return `builtin:${ofAgent}`;
  return active ? owners.get(agentName) : undefined;
}
