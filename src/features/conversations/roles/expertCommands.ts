// What pages get to see of the employees.

import { BUILTIN_ROLES, inUiLanguage, type LoadedRole } from './catalogue.ts';

export interface ListedExpert extends Pick<LoadedRole, 'id' | 'name' | 'description' | 'department' | 'icon'> {
  /** Made or installed by the user. */
  readonly custom: boolean;
}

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
