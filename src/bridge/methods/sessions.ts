// Agent sessions: messages, the reply as it streams, and the registry of all sessions.

import { ask, copied, fields, local, type MethodGroup, type Payload, paid, planned, unchanged } from './row.ts';

/** A page that tries again passes its first id, so that the message is not sent twice. */
const withRequestId: Payload = (message) => ({ ...message, requestId: message.requestId || crypto.randomUUID() });

export const sessionMethods = {
  createSession: planned.ask('SESSION_CREATE', unchanged),
  sendMessage: paid(planned.ask('SESSION_SEND_MESSAGE', withRequestId)),
  saveInputAttachment: ask('INPUT_SAVE_ATTACHMENT', unchanged),
  getPathForFile: local<(file: File) => Promise<string>>('getPathForFile'),
  readInputAttachment: planned.ask('INPUT_READ_ATTACHMENT', unchanged),
  writeClipboardText: planned.ask('CLIPBOARD_WRITE_TEXT', fields('text')),
  cancelSession: planned.ask('SESSION_CANCEL', unchanged),
  deleteSession: planned.ask('SESSION_DELETE', unchanged),
  listSessions: planned.ask('SESSION_LIST'),
  getSessionHistory: planned.ask('SESSION_GET_HISTORY', unchanged),
  saveMessage: planned.ask('SESSION_SAVE_MESSAGE', unchanged),
  respondToPermission: planned.ask('PERMISSION_RESPONSE', unchanged),
  onStreamToken: planned.hear('STREAM_TOKEN'),
  onStreamToolUse: planned.hear('STREAM_TOOL_USE'),
  onStreamToolResult: planned.hear('STREAM_TOOL_RESULT'),
  onStreamPermissionRequest: planned.hear('STREAM_PERMISSION_REQUEST'),
  onStreamStateChange: planned.hear('STREAM_STATE_CHANGE'),
  onStreamError: planned.hear('STREAM_ERROR'),
  onStreamWarning: planned.hear('STREAM_WARNING'),
  onStreamComplete: planned.hear('STREAM_COMPLETE'),
  onStreamSubagentStart: planned.hear('STREAM_SUBAGENT_START'),
  onStreamSubagentProgress: planned.hear('STREAM_SUBAGENT_PROGRESS'),
  onStreamSubagentComplete: planned.hear('STREAM_SUBAGENT_COMPLETE'),
} satisfies MethodGroup;

export const sessionRegistry = {
  list: planned.ask('SESSION_REGISTRY_LIST', copied),
  snapshot: planned.ask('SESSION_REGISTRY_SNAPSHOT', unchanged),
  pause: planned.ask('SESSION_REGISTRY_PAUSE', unchanged),
  resume: planned.ask('SESSION_REGISTRY_RESUME', unchanged),
  destroy: planned.ask('SESSION_REGISTRY_DESTROY', unchanged),
  fork: planned.ask('SESSION_REGISTRY_FORK', fields('sessionId', 'newRoleId')),
  onStateChanged: planned.hear('SESSION_REGISTRY_STATE_CHANGED'),
} satisfies MethodGroup;

export const sessionDigest = {
  get: planned.ask('SESSION_DIGEST_GET', unchanged),
  list: planned.ask('SESSION_DIGEST_LIST'),
} satisfies MethodGroup;
