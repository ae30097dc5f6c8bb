// What a step of a workflow declares that it can't do without, or what follows from the tools that it names.

import { list, record, text } from '../../../base/loose.ts';
import { connectorToolParts } from '../../../core/approvals/toolNames.ts';
import { DESKTOP_MCP_TOOLSETS } from '../../conversations/desktopToolsets.ts';
import {
  commandNeed,
  connectorNeed,
  customerInputNeed,
  type DependencyRequirement,
  dataSourceNeed,
  mailNeed,
  pythonNeed,
  requirementKey,
  variablesNeed,
} from './requirement.ts';

/** The settings of a step, as far as they count here. */
export interface StepNeeds {
  readonly requires?: unknown;
  readonly toolsets?: unknown;
  readonly tools?: unknown;
}

/** Without what customers give: that is asked for once in a run. */
export function requirementsForNode({
  config = {},
}: {
  readonly config?: StepNeeds | undefined;
}): readonly DependencyRequirement[] {
  // Whoever declares something, even nothing, has thought about it.
  if (config.requires !== undefined) {
    return normalizeRequirements(config.requires).filter(({ kind }) => kind !== 'customer_input');
  }
  const toolsets = [
    ...list(config.toolsets).map((toolset) => text(toolset)),
    ...list(config.tools).map((tool) => toolsetOf(text(tool) || text(record(tool).name))),
  ];
  const ofConnectors = toolsets.filter((name) => name.startsWith('mcp-') && !DESKTOP_MCP_TOOLSETS.includes(name));
  return eachOnce(ofConnectors.flatMap((name) => connectorNeed(name.slice('mcp-'.length))));
}

function toolsetOf(tool: string): string {
  const parts = connectorToolParts(tool);
  return parts ? `mcp-${parts.connector}` : '';
}

/** What the customer has to give for this step. */
export const customerItemsOf = ({ requires }: StepNeeds = {}): readonly string[] => [
  ...new Set(normalizeRequirements(requires).flatMap((need) => (need.kind === 'customer_input' ? need.items : []))),
];

/** Whatever isn't a requirement is left out. */
export const normalizeRequirements = (raw: unknown): readonly DependencyRequirement[] =>
  eachOnce(list(raw).flatMap((one) => (typeof one === 'string' ? written(one.trim()) : described(one))));

const eachOnce = (requirements: readonly DependencyRequirement[]): readonly DependencyRequirement[] => [
  ...new Map(requirements.map((one) => [requirementKey(one), one])).values(),
];

/** Such as "connector:crm". */
function written(requirement: string): readonly DependencyRequirement[] {
  if (requirement === 'mail' || requirement === 'credential:mail') return [mailNeed];
  const [, kind, value = ''] = /^([a-z_]+):(.+)$/s.exec(requirement) ?? [];
  if (kind === 'env') return variablesNeed(value.split(',').map((name) => name.trim()));
  return described({ kind, id: value, name: value, module: value });
}

function described(requirement: unknown): readonly DependencyRequirement[] {
  const { fields, items, ...named } = record(requirement);
  const trimmed = (field: string) => text(named[field]).trim();
  const id = trimmed('id');
  switch (named.kind) {
    case 'connector':
      return connectorNeed(id);
    case 'data_source':
      return dataSourceNeed(id);
    case 'customer_input':
      return customerInputNeed(id, textsIn(items));
    case 'command':
      return commandNeed(trimmed('name'));
    case 'python':
      return pythonNeed(trimmed('module'), trimmed('package'));
    case 'credential': {
      const service = trimmed('service');
      if (service === 'mail') return [mailNeed];
      if (service === 'env') return variablesNeed(textsIn(fields));
      return service.startsWith('connector:') ? connectorNeed(service.slice('connector:'.length)) : [];
    }
    default:
      return [];
  }
}

const textsIn = (values: unknown) => list(values).map((value) => text(value).trim());
