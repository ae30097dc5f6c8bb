// What people can set, on whichever page.

import { ask, fields, hear, type MethodGroup } from './row.ts';

export const settings = {
  list: ask('SETTINGS_LIST'),
  set: ask('SETTINGS_SET', fields('name', 'value')),
  onChanged: hear('SETTINGS_CHANGED'),
} satisfies MethodGroup;
