// What a person chose for a step besides the employee.

import { list } from '../../../base/loose.ts';
import type { NodeConfig } from './definition.ts';

const ids = (value: unknown): string[] => [
  ...new Set(list(value).filter((id): id is string => typeof id === 'string' && id !== '')),
];

export const nodeConnectorIds = (config: NodeConfig | undefined): string[] => ids(config?.picked?.connectorIds);
export const nodeSkillIds = (config: NodeConfig | undefined): string[] => ids(config?.picked?.skillIds);
