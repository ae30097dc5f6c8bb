// Whether a connector's tool only reads, and what follows for its approval. Where nobody has said so, name and description
// tell; in doubt it writes.

import { sanitizeMcpComponent } from '../../../base/connectorToolNames.ts';
import { record } from '../../../base/loose.ts';
import {
  CONNECTOR_APPROVALS,
  type ConnectorApproval,
  type ConnectorDef,
  type ConnectorToolState,
  TOOL_ACCESSES,
  type ToolAccess,
} from '../../../bridge/requests/connectors.ts';

export const isConnectorApproval = (value: unknown): value is ConnectorApproval =>
  CONNECTOR_APPROVALS.some((approval) => approval === value);
export const isToolAccess = (value: unknown): value is ToolAccess => TOOL_ACCESSES.some((access) => access === value);

/**
 * The numbers serve for comparison only. When the company forces "ask" (2), applyForced in
 * policy.ts keeps a tool's own "ask" or "deny" (3) and drops "auto" (0) and "ask_write" (1). A new
 * level needs its place in this order.
 */
export const APPROVAL_STRICTNESS: Readonly<Record<ConnectorApproval, number>> = {
  auto: 0,
  ask_write: 1,
  ask: 2,
  deny: 3,
};

const MAX_TOOLS = 500;
export const MAX_TOOL_NAME = 256;

export const sanitizeToolApprovals = (input: unknown) => sanitize(input, isConnectorApproval);
export const sanitizeToolAccess = (input: unknown) => sanitize(input, isToolAccess);

/** Nothing when none remains. */
function sanitize<Value>(
  input: unknown,
  isValid: (value: unknown) => value is Value,
): Readonly<Record<string, Value>> | undefined {
  const entries = Object.entries(record(input)).filter(
    (entry): entry is [string, Value] => isToolName(entry[0]) && isValid(entry[1]),
  );
  // The limit is applied after the filter, so invalid entries use up no places. Valid ones beyond
  // the first 500 are dropped without an error.
  return entries.length > 0 ? Object.fromEntries(entries.slice(0, MAX_TOOLS)) : undefined;
}

/**
 * The length is that of the name as given, surrounding blanks included. Callers that want them
 * gone trim first, as checkedTool does.
 */
export const isToolName = (name: string): boolean => name.trim() !== '' && name.length <= MAX_TOOL_NAME;

const words = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));

const READ_VERBS = words(
  `get list read search query fetch find describe show view count check status lookup browse inspect preview retrieve load
  ls cat head tail stat exists info select export summarize compare diff validate explain translate render resolve ping
  health`,
);
/** Words that often stand as nouns in the names of reading tools, such as "message" and "label", are none. */
const WRITE_VERBS = words(
  `create update delete remove write send post put patch insert upload execute exec run set add move rename publish modify
  edit append commit push deploy install uninstall kill start stop restart reply submit drop truncate purge clear reset
  archive merge approve reject cancel pay transfer order book schedule assign invite grant revoke rotate sync import answer
  respond comment close reopen vote upvote downvote unvote flag unflag accept like unlike react follow unfollow subscribe
  unsubscribe star unstar bookmark pin unpin lock unlock mark untag change toggle share forward mention dismiss mute unmute ban unban kick
  enable disable save mkdir rm destroy erase wipe transition claim retry trigger dispatch notify`,
);
/** Behind a reading verb they are nouns: "get_comment". */
const NOUNISH_WRITE = words(
  `answer comment close vote flag like react follow subscribe star bookmark pin lock mark change share forward mention
  transition claim retry trigger dispatch notify save accept commit order post schedule`,
);
/** What follows is a second thing that the tool does: "find_and_notify". */
const JOINS = words('and or then');
/**
 * Counts only as the first or last word of a name, or as the first word of a description; anywhere
 * else it says nothing.
 */
const WEAK_READ_VERB = 'ask';
/** With what these reading verbs change something: forms of pages are filled in, disputes end. */
const CHANGED_BY: ReadonlyMap<string | undefined, RegExp> = new Map([
  ['select', /\b(?:options?|dropdown|elements?)\b/],
  ['resolve', /\b(?:threads?|issues?|comments?|alerts?|incidents?|tickets?|conversations?|discussions?|conflicts?)\b/],
]);
const FIRST_WORDS = 100;
/**
 * Anchored at the start, since the opening verb tells what the tool does. ZH_WRITE is not
 * anchored: a change may be named anywhere in the sentence.
 */
const ZH_READ = /^(?:返回|获取|查询|查看|读取|列出|搜索|检索|显示)/;
const ZH_ASK = /^(?:询问|提问)/;
/**
 * The lookbehind keeps "返回答案" (returns the answer) from matching, as it contains "回答" (to answer)
 * across two words.
 */
const ZH_WRITE =
  /(?<!返)回[答复]|答复|解答|关闭|重新打开|投票|点赞|评论|标记|采纳|接受|关注|收藏|置顶|锁定|举报|分享|转发|发布|发表|发送|提交|创建|新建|删除|移除|修改|更新|编辑|写入|上传|设置|添加|取消|支付|付款|转账|下单|预订|邀请|授权|撤销|合并|审批|批准|驳回|执行|运行|安装|卸载|保存|通知/;

/** "listOpenIssues" and "list_open_issues" alike. */
const tokens = (name: string): readonly string[] =>
  name
    // Nothing is merged by reading one.
    .replace(/merge([-_ ]?requests?)/gi, 'pull$1')
    .replace(/([a-z\d])([A-Z])|([A-Z])(?=[A-Z][a-z])/g, '$1$3_$2')
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter(Boolean);

/**
 * The name is judged before the description, and writing words before reading ones. The
 * description alone decides only when the name holds no known verb. Whatever no step recognizes
 * ends as "write", so an unknown tool leads to a question under "ask_write".
 */
export function classifyToolAccess(name: string, description = ''): ToolAccess {
  const parts = tokens(name);
  const writing = parts.filter((word) => WRITE_VERBS.has(word));
  const firstVerb = parts.find((word) => READ_VERBS.has(word) || WRITE_VERBS.has(word));
  if (writing.length > 0) {
    // "get_comment" reads: its only writing word can be a noun, and "get" comes first.
    // "comment_get" writes, because the first verb is itself a writing one. "find_and_notify"
    // writes, because "and" turns "notify" into a second action. "get_user_delete" writes, because
    // "delete" is never taken for a noun.
    const isNoun = writing.every((word) => NOUNISH_WRITE.has(word)) && !parts.some((word) => JOINS.has(word));
    const isRead = isNoun && !WRITE_VERBS.has(firstVerb ?? '');
    return isRead ? 'read' : 'write';
  }
  // Name and start of the description are searched together, so "resolve" counts as writing both
  // in "resolve_thread" and where only the description mentions a thread. The limit of 100
  // characters applies to the description alone.
  const about = `${parts.join(' ')} ${description.slice(0, FIRST_WORDS).toLowerCase()}`;
  // Must come before the next check, which would let "select" and "resolve" pass as reading verbs.
  if (CHANGED_BY.get(firstVerb)?.test(about)) return 'write';
  if (firstVerb !== undefined || parts.at(0) === WEAK_READ_VERB || parts.at(-1) === WEAK_READ_VERB) return 'read';
  return accessByDescription(description.trim().toLowerCase());
}

function accessByDescription(description: string): ToolAccess {
  // Only the first three pieces count, so a verb further on doesn't decide. Chinese text has no
  // such letters, leaves empty pieces and goes on to the patterns below.
  const first = description.split(/[^a-z0-9]+/, 3);
  // Writing is tested first, so "fetch and delete" writes although it starts with a reading verb.
  if (first.some((word) => WRITE_VERBS.has(word))) return 'write';
  if (first.some((word) => READ_VERBS.has(word)) || first[0] === WEAK_READ_VERB) return 'read';
  if (ZH_READ.test(description)) return 'read';
  // An asking tool reads only if its first sentence names no change: "提问并发布到群" contains "发布"
  // (publish) and writes. What later sentences say is ignored.
  const [sentence = ''] = description.split(/[。；;！!？?\r\n]/, 1);
  return ZH_ASK.test(description) && !ZH_WRITE.test(sentence) ? 'read' : 'write';
}

export interface EffectiveApproval {
  /**
   * Never "ask_write": that level is settled here into "auto" or "ask".
   */
  readonly approval: ConnectorApproval;
  /** The tool's own level, where it has one. */
  readonly override?: ConnectorApproval;
  readonly access: ToolAccess;
  readonly accessSource: ConnectorToolState['accessSource'];
}

export function effectiveToolApproval(
  { approval, toolApprovals, toolAccess }: Pick<ConnectorDef, 'approval' | 'toolApprovals' | 'toolAccess'>,
  tool: string,
  description = '',
): EffectiveApproval {
  const marked = own(toolAccess, tool);
  // The user's mark beats the guess from name and description, in both directions.
  const access = marked ?? classifyToolAccess(tool, description);
  // A level may be stored under the sanitized name or under the tool's own. The sanitized one wins
  // when both exist.
  const override = own(toolApprovals, sanitizeMcpComponent(tool)) ?? own(toolApprovals, tool);
  const base = override ?? approval;
  const byAccess = access === 'read' ? 'auto' : 'ask';
  // Access matters only under "ask_write": there "get_comment" gets "auto" and "delete_comment"
  // gets "ask". Under "auto", "ask" or "deny" reading and writing tools are treated alike.
  return {
    approval: base === 'ask_write' ? byAccess : base,
    ...(override && { override }),
    access,
    accessSource: marked ? 'user' : 'heuristic',
  };
}

/**
 * Tool names come from outside. Without the check for own properties, a tool called "constructor"
 * would find something inherited from Object.prototype instead of no value.
 */
const own = <Value>(values: Readonly<Record<string, Value>> | undefined, name: string): Value | undefined =>
  values && Object.hasOwn(values, name) ? values[name] : undefined;
