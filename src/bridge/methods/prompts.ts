// The prompt studio and its templates.

import { copied, fields, type MethodGroup, paid, planned } from './row.ts';

export const promptStudio = {
  create: planned.ask('PROMPT_STUDIO_CREATE', copied),
  get: planned.ask('PROMPT_STUDIO_GET', fields('id')),
  list: planned.ask('PROMPT_STUDIO_LIST'),
  runRound: paid(planned.ask('PROMPT_STUDIO_RUN_ROUND', copied)),
  edit: planned.ask('PROMPT_STUDIO_EDIT', copied),
  revert: planned.ask('PROMPT_STUDIO_REVERT', fields('id', 'versionId')),
  cancel: planned.ask('PROMPT_STUDIO_CANCEL', fields('id')),
  remove: planned.ask('PROMPT_STUDIO_DELETE', fields('id')),
  onEvent: planned.hear('PROMPT_STUDIO_EVENT'),
  templates: planned.ask('PROMPT_TEMPLATE_LIST'),
  saveTemplate: planned.ask('PROMPT_TEMPLATE_SAVE', copied),
  deleteTemplate: planned.ask('PROMPT_TEMPLATE_DELETE', fields('id')),
} satisfies MethodGroup;
