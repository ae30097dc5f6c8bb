// Agent sessions: messages, the reply as it streams, and the registry of all sessions.

import { ask, copied, fields, hear, local, type MethodGroup, type Payload, paid, unchanged } from './row.ts';

/** A page that tries again passes its first id, so that the message is not sent twice. */
const withRequestId: Payload = (message) => ({ ...message, requestId: message.requestId || crypto.randomUUID() });

/**
 * `sendMessage` is paid and runs through `withRequestId`, which reads the message's `requestId`
 * and therefore needs a record; the page's own record stays as it was. `getPathForFile` has no
 * channel: its string names the function in the page's script, so renaming only the key here
 * leaves that name as it was. The onStream rows are events, separate from the promise that
 * `sendMessage` returns.
 */
export const sessionMethods = {
  createSession: ask('SESSION_CREATE', unchanged),
  sendMessage: paid(ask('SESSION_SEND_MESSAGE', withRequestId)),
  saveInputAttachment: ask('INPUT_SAVE_ATTACHMENT', unchanged),
  getPathForFile: local<(file: File) => Promise<string>>('getPathForFile'),
  readInputAttachment: ask('INPUT_READ_ATTACHMENT', unchanged),
  writeClipboardText: ask('CLIPBOARD_WRITE_TEXT', fields('text')),
  cancelSession: ask('SESSION_CANCEL', unchanged),
  deleteSession: ask('SESSION_DELETE', unchanged),
  listSessions: ask('SESSION_LIST'),
  getSessionHistory: ask('SESSION_GET_HISTORY', unchanged),
  saveMessage: ask('SESSION_SAVE_MESSAGE', unchanged),
  respondToPermission: ask('PERMISSION_RESPONSE', unchanged),
  onStreamToken: hear('STREAM_TOKEN'),
  onStreamToolUse: hear('STREAM_TOOL_USE'),
  onStreamToolResult: hear('STREAM_TOOL_RESULT'),
  onStreamPermissionRequest: hear('STREAM_PERMISSION_REQUEST'),
  onStreamStateChange: hear('STREAM_STATE_CHANGE'),
  onStreamError: hear('STREAM_ERROR'),
  onStreamWarning: hear('STREAM_WARNING'),
  onStreamComplete: hear('STREAM_COMPLETE'),
  onStreamSubagentStart: hear('STREAM_SUBAGENT_START'),
  onStreamSubagentProgress: hear('STREAM_SUBAGENT_PROGRESS'),
  onStreamSubagentComplete: hear('STREAM_SUBAGENT_COMPLETE'),
} satisfies MethodGroup;

/**
 * `list` sends a clone, while `snapshot`, `pause`, `resume` and `destroy` pass on the page's
 * argument itself. `fork('s1', 'r2')` sends { sessionId: 's1', newRoleId: 'r2' }.
 */
export const sessionRegistry = {
  list: ask('SESSION_REGISTRY_LIST', copied),
  snapshot: ask('SESSION_REGISTRY_SNAPSHOT', unchanged),
  pause: ask('SESSION_REGISTRY_PAUSE', unchanged),
  resume: ask('SESSION_REGISTRY_RESUME', unchanged),
  destroy: ask('SESSION_REGISTRY_DESTROY', unchanged),
  fork: ask('SESSION_REGISTRY_FORK', fields('sessionId', 'newRoleId')),
  onStateChanged: hear('SESSION_REGISTRY_STATE_CHANGED'),
} satisfies MethodGroup;

/**
 * `get` doesn't wrap its argument: a bare string would go out as a bare string, not as a record.
 */
export const sessionDigest = {
  get: ask('SESSION_DIGEST_GET', unchanged),
  list: ask('SESSION_DIGEST_LIST'),
} satisfies MethodGroup;
