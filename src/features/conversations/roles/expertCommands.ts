// What pages get to see of the employees.

import type { ListedExpert } from '../../../bridge/requests/agents.ts';
import { BUILTIN_ROLES, inUiLanguage } from './catalogue.ts';

/** In the current language, the general assistant first. */
export const listExperts = (): ListedExpert[] =>
  BUILTIN_ROLES.map(inUiLanguage).map(({ id, name, description, department, icon, source }) => ({
    id,
    name,
    description,
    department,
    ...(icon && { icon }),
    custom: source === 'custom',
  }));
