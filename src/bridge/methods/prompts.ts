// The prompt studio and its templates.

import { ask, copied, fields, hear, type MethodGroup, paid } from './row.ts';

/**
 * Only `runRound` is marked as paid. The names given to `fields` set the order of the arguments:
 * `revert('p1', 'v3')` sends { id: 'p1', versionId: 'v3' }. Records for `create`, `edit` and the
 * like are cloned.
 */
export const promptStudio = {
  create: ask('PROMPT_STUDIO_CREATE', copied),
  get: ask('PROMPT_STUDIO_GET', fields('id')),
  list: ask('PROMPT_STUDIO_LIST'),
  runRound: paid(ask('PROMPT_STUDIO_RUN_ROUND', copied)),
  edit: ask('PROMPT_STUDIO_EDIT', copied),
  revert: ask('PROMPT_STUDIO_REVERT', fields('id', 'versionId')),
  cancel: ask('PROMPT_STUDIO_CANCEL', fields('id')),
  remove: ask('PROMPT_STUDIO_DELETE', fields('id')),
  onEvent: hear('PROMPT_STUDIO_EVENT'),
  templates: ask('PROMPT_TEMPLATE_LIST'),
  saveTemplate: ask('PROMPT_TEMPLATE_SAVE', copied),
  deleteTemplate: ask('PROMPT_TEMPLATE_DELETE', fields('id')),
} satisfies MethodGroup;
