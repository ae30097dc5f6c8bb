// Documents to read and convert, the bid desk, and the prompt studio.

export const PROMPT_CHANNELS = {
  DOC_TO_MARKDOWN: 'doc:to-markdown',
  DOC_TO_MARKDOWN_SAVE: 'doc:to-markdown-save',
  DOC_PREVIEW_READ: 'doc:preview-read',
  DOC_PREVIEW_PICK: 'doc:preview-pick',
  DOC_PREVIEW_OPEN_WITH: 'doc:preview-open-with',
  DOC_PREVIEW_SAVE_AS: 'doc:preview-save-as',
  BID_DESK_LOAD: 'bid-desk:load',
  BID_DESK_SAVE: 'bid-desk:save',
  BID_DESK_PARSE_DOCUMENT: 'bid-desk:parse-document',
  BID_DESK_EXPORT_PACKAGE: 'bid-desk:export-package',
  PROMPT_STUDIO_CREATE: 'prompt-studio:create',
  PROMPT_STUDIO_GET: 'prompt-studio:get',
  PROMPT_STUDIO_LIST: 'prompt-studio:list',
  PROMPT_STUDIO_RUN_ROUND: 'prompt-studio:run-round',
  PROMPT_STUDIO_EDIT: 'prompt-studio:edit',
  PROMPT_STUDIO_REVERT: 'prompt-studio:revert',
  PROMPT_STUDIO_CANCEL: 'prompt-studio:cancel',
  PROMPT_STUDIO_DELETE: 'prompt-studio:delete',
  PROMPT_TEMPLATE_LIST: 'prompt-template:list',
  PROMPT_TEMPLATE_SAVE: 'prompt-template:save',
  PROMPT_TEMPLATE_DELETE: 'prompt-template:delete',

  // pushed to pages
  PROMPT_STUDIO_EVENT: 'prompt-studio:event',
} as const;
