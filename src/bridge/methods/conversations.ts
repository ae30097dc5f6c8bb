// Conversations: the list and its messages, the running turn, translation and output files.

import { plainClone } from '../page/plainClone.ts';
import type { TranslationItem } from '../requests/translations.ts';
import { ask, copied, fieldAndMore, fields, hear, type MethodGroup, paid, planned, unchanged } from './row.ts';

/**
 * Carries conversations between the pages and the program behind the bridge: requests go out
 * through ask rows, and what happens in a turn comes back through a row of listeners. Most
 * requests name conversationId, so they do not depend on which conversation a page has open.
 * sendMessage is wrapped in paid, the only such row in the file. A permission takes two steps:
 * onPermissionRequest brings the question and permissionRespond sends the answer. For a page that
 * has lost track of the messages, resync asks about one conversation by its id.
 */
export const conversation = {
  list: ask('CONVERSATION_LIST'),
  create: ask('CONVERSATION_CREATE', copied),
  open: ask('CONVERSATION_OPEN', fields('conversationId', 'page')),
  delete: ask('CONVERSATION_DELETE', fields('conversationId')),
  restore: ask('CONVERSATION_RESTORE', unchanged),
  markRead: ask('CONVERSATION_MARK_READ', fields('conversationId')),
  sendMessage: paid(ask('CONVERSATION_SEND_MESSAGE', copied)),
  deleteMessage: ask('CONVERSATION_DELETE_MESSAGE', fields('conversationId', 'messageId')),
  permissionRespond: ask('CONVERSATION_PERMISSION_RESPOND', copied),
  resync: ask('CONVERSATION_RESYNC', fields('conversationId')),
  onCreated: hear('CONVERSATION_CREATED'),
  onUpdated: hear('CONVERSATION_UPDATED'),
  onStreamToken: hear('CONVERSATION_STREAM_TOKEN'),
  onProgress: hear('CONVERSATION_PROGRESS'),
  onWarning: hear('CONVERSATION_WARNING'),
  onToolCalls: hear('CONVERSATION_TOOL_CALLS'),
  onTyping: hear('CONVERSATION_TYPING'),
  onWaiting: hear('CONVERSATION_WAITING'),
  onPromptDraft: hear('CONVERSATION_PROMPT_DRAFT'),
  onHandoffStage: hear('CONVERSATION_HANDOFF_STAGE'),
  onPermissionRequest: hear('CONVERSATION_PERMISSION_REQUEST'),
} satisfies MethodGroup;

/**
 * Spread onto the bridge object, so these names must not clash with those of other spread groups.
 * Only outputFilesInspect is a plain ask; the other three go through planned.
 */
export const conversationMethods = {
  outputFilesInspect: ask('OUTPUT_FILES_INSPECT', copied),
  scanContext: planned.ask('CONTEXT_SCAN', unchanged),
  getContext: planned.ask('CONTEXT_GET', unchanged),
  requestHandoff: planned.ask('HANDOFF_REQUEST', unchanged),
} satisfies MethodGroup;

/**
 * Mode, thinking level, goal, worktree and execution target are read and set per conversation,
 * with conversationId in the read requests. setGoal and controlGoal hand their argument on through
 * unchanged, so the caller has to put the conversation into it. getMode and exportMarkdown use
 * fieldAndMore, which lets more than the id go along. The group has a single listener,
 * onRuntimeEvent, whereas conversation has one for each kind of message; a new kind of runtime
 * event therefore needs no new row here.
 */
export const conversationRuntime = {
  steer: ask('CONVERSATION_STEER', unchanged),
  openFile: ask('CONVERSATION_FILE_OPEN', fields('conversationId', 'path', 'reveal')),
  fork: ask('CONVERSATION_FORK', copied),
  rollback: ask('CONVERSATION_ROLLBACK', fields('conversationId', 'turns', 'from')),
  getMode: ask('CONVERSATION_MODE_GET', fieldAndMore('conversationId')),
  setMode: ask('CONVERSATION_MODE_SET', fields('conversationId', 'mode')),
  getThinking: ask('CONVERSATION_THINKING_GET', fields('conversationId')),
  setThinking: ask('CONVERSATION_THINKING_SET', fields('conversationId', 'level')),
  getGoal: ask('CONVERSATION_GOAL_GET', fields('conversationId')),
  setGoal: ask('CONVERSATION_GOAL_SET', unchanged),
  controlGoal: ask('CONVERSATION_GOAL_CONTROL', unchanged),
  status: ask('CONVERSATION_STATUS', fields('conversationId')),
  compact: ask('CONVERSATION_COMPACT', fields('conversationId', 'focus')),
  recap: ask('CONVERSATION_RECAP', fields('conversationId')),
  exportMarkdown: ask('CONVERSATION_EXPORT_MARKDOWN', fieldAndMore('conversationId')),
  onRuntimeEvent: hear('CONVERSATION_RUNTIME_EVENT'),
  respondElicitation: ask('CONVERSATION_ELICITATION_RESPOND', copied),
  respondClarify: ask('CONVERSATION_CLARIFY_RESPOND', copied),
  controlSubagent: ask('CONVERSATION_SUBAGENT_CONTROL', copied),
  search: ask('CONVERSATION_SEARCH', copied),
  rename: ask('CONVERSATION_RENAME', fields('conversationId', 'title')),
  lineage: ask('CONVERSATION_LINEAGE_GET', fields('conversationId')),
  getWorktree: ask('CONVERSATION_WORKTREE_GET', fields('conversationId')),
  setWorktree: ask('CONVERSATION_WORKTREE_SET', fields('conversationId', 'enabled')),
  getExecTarget: ask('CONVERSATION_EXEC_TARGET_GET', fields('conversationId')),
  setExecTarget: ask('CONVERSATION_EXEC_TARGET_SET', fields('conversationId', 'target')),
  runCommand: ask('CONVERSATION_RUN_COMMAND', copied),
  gitDiff: ask('CONVERSATION_GIT_DIFF', fields('conversationId')),
} satisfies MethodGroup;

/**
 * noticeId goes with conversationId, so the request refers to one notice in one conversation and
 * not to the conversation's instructions at large.
 */
export const projectInstructions = {
  trust: ask('PROJECT_INSTRUCTIONS_TRUST', fields('conversationId', 'noticeId')),
} satisfies MethodGroup;

/**
 * The three requests share conversationId and locale, so consent is sent for one conversation in
 * one language. run has its own builder for two reasons: the items are cloned before they go into
 * the request, and a missing manual becomes false. For example run('c1', 'en', items) sends manual
 * false, the same as passing undefined or null; only an explicit true marks the run as manual. The
 * field is thus present in each request, and the receiver need not tell missing from false.
 */
export const contentTranslate = {
  state: ask('CONTENT_TRANSLATE_STATE', fields('conversationId', 'locale', 'items')),
  setConsent: ask('CONTENT_TRANSLATE_CONSENT', fields('conversationId', 'locale', 'consent')),
  run: ask(
    'CONTENT_TRANSLATE_RUN',
    (conversationId: string, locale: string, items: readonly TranslationItem[], manual?: boolean) => ({
      conversationId,
      locale,
      items: plainClone(items) as readonly TranslationItem[],
      manual: manual ?? false,
    }),
  ),
} satisfies MethodGroup;
