// Sorts a failure into one kind, from its text or from an HTTP status with its body. Failures come from model services,
// relays, the agent, HTTP clients and child processes; whoever decides what to do or say next goes by the kind.

import { type BalanceNotice, detectBalanceError } from '../billing/balanceNotice.ts';
import { hasHttpStatus, httpStatusIn } from './httpStatus.ts';
import { messageOf } from './messageOf.ts';
import { withoutQuotedNames } from './quotedNames.ts';
import { collapsePythonTraceback } from './traceback.ts';

/**
 * 'blocked' and 'protocol' come solely from classifyHttpFailure, since no text rule yields them;
 * 'quota' comes from a balance notice or from status 402. 'other' means that a text was empty or
 * matched no rule.
 */
export type ErrorKind =
  | 'auth'
  | 'blocked'
  | 'forbidden'
  | 'address'
  | 'quota'
  | 'rate_limited'
  | 'server'
  | 'bad_request'
  | 'protocol'
  | 'model'
  | 'missing'
  | 'credential_reentry'
  | 'resource'
  | 'spawn_failed'
  | 'busy'
  | 'token_expired'
  | 'login_required'
  | 'network'
  | 'offline_edition'
  | 'other';

export interface ErrorClassification {
  readonly kind: ErrorKind;
  /** The text, with Python tracebacks collapsed. */
  readonly detail: string;
  readonly status?: number;
  /** A finer code of the kind; for "quota" the kind of the notice. */
  readonly code?: string;
  /** Only for "quota". */
  readonly balance?: BalanceNotice;
}

export interface ErrorRule {
  /**
   * Must not carry the g or y flag: the expressions are shared between calls, and test() would
   * then start the next search where the last one ended.
   */
  readonly re: RegExp;
  readonly kind: ErrorKind;
  readonly code?: string;
  /** A text that names one of these HTTP statuses matches too. */
  readonly status?: readonly number[];
}

export interface ClassifyOptions {
  /**
   * Once given, even as 0, it hands the decision to classifyHttpFailure; workerRules and
   * ERROR_TEXT_RULES are then not run.
   */
  readonly status?: number;
  /** Replaces whatever code is found. */
  readonly code?: string;
  /** Judges whether the text speaks of an empty balance, in place of the built-in detection. */
  readonly balance?: (text: string) => BalanceNotice | undefined;
}

/**
 * Shared by workerRules and classifyHttpFailure, so a change here shifts both. The rule with a
 * code stands first because a text that fits both takes the first.
 */
const modelRules: readonly ErrorRule[] = [
  {
    re: /context window of\s+[\d,]+\s+tokens,?\s+which is below the minimum/i,
    kind: 'model',
    code: 'context_window_small',
  },
  {
    re: /model_not_(?:found|supported|priced)|(?:unknown|invalid|no such) model\b|\bmodel\b.{0,80}\b(?:does not exist|not found|is not (?:available|supported|a valid))|not a valid model|模型.{0,12}(?:不存在|不可用|未开通|已下线)|不存在或未开放|不支持对话接口|暂未定价/i,
    kind: 'model',
  },
];

/** Failures of the agent's workers. */
const workerRules: readonly ErrorRule[] = [
  ...modelRules,
  {
    re: /no_llm_provider|no (?:usable |available )?(?:llm|model|inference) provider|尚未配置可用大模型/i,
    kind: 'missing',
    code: 'no_llm_provider',
  },
  { re: /no model (?:is )?configured|model is not configured|(?:尚未|没有)配置大?模型/i, kind: 'missing' },
  { re: /credential_reentry|旧版 macOS (?:钥匙串)?加密/i, kind: 'credential_reentry' },
  {
    re: /\b(?:ENOMEM|MemoryError)\b|cannot allocate memory|out of memory|(?:insufficient|not enough) (?:memory|resources)|内存\/?(?:资源)?不足/i,
    kind: 'resource',
  },
  {
    re: /worker\b.{0,60}\b(?:failed to (?:start|spawn)|could not be started|exited before)|(?:failed to (?:start|spawn)|spawning)\b.{0,20}\bworker\b|处理进程启动失败/i,
    kind: 'spawn_failed',
  },
  {
    re: /worker[\s_-]?pool\b.{0,40}\b(?:busy|full|warming|not ready)|\bworkers?\b.{0,30}\b(?:busy|warming up|not ready)|no (?:idle|available) worker|处理实例正在准备/i,
    kind: 'busy',
  },
];

/**
 * Serves three places: the 'auth' rule for texts, the body in classifyHttpFailure and the probe in
 * isWafBlocked. Widening it also turns more 403 pages from 'blocked' into 'auth'.
 */
const authText =
  /invalid[\s_-]*(?:x-)?api[\s_-]*key|incorrect api key|api[\s_-]?key\b.{0,40}\b(?:invalid|expired|not valid|missing|required|not provided)|authentication[\s_](?:error|failed|fails|required)|invalid[\s_](?:authentication|bearer|token|credentials)|unauthori[sz]ed|(?:API ?Key|密钥|令牌|Token).{0,8}(?:无效|失效|已?过期)|鉴权失败/i;

/** In this order; the first rule that matches a text gives its kind. */
export const ERROR_TEXT_RULES: readonly ErrorRule[] = [
  // Only the account's own sign-in: "请先登录微信" and "微信登录已过期" say more than any advice of ours.
  {
    re: /\bAUTH_REQUIRED\b|login_required|not (?:signed|logged) in\b|(?:尚未|请先)登录(?=$|[\s，。！])/i,
    kind: 'login_required',
  },
  {
    re: /AUTH_TOKEN_INVALID|\bTOKEN_EXPIRED\b|\byour (?:sign-in|login) has expired|(?:^|[\s\]：，。])登录(?:状态)?已?(?:过期|失效)/i,
    kind: 'token_expired',
  },
  { re: /offline edition: outbound request/, kind: 'offline_edition' },
  { re: authText, kind: 'auth', status: [401] },
  { re: /rate[\s_-]?limit|too many requests|请求(?:过于|太)频繁|请求太快/i, kind: 'rate_limited', status: [429] },
  {
    re: /\bE(?:CONNREFUSED|CONNRESET|CONNABORTED|NOTFOUND|AI_AGAIN|TIMEDOUT|HOSTUNREACH|NETUNREACH|PROTO)\b|\bUND_ERR_|fetch failed|failed to fetch|socket hang up|getaddrinfo|network (?:error|is unreachable)|connection (?:refused|reset|error|timed out|closed)|request timed out|\b(?:Read|Connect)?Timeout(?:Error)?\b|socket disconnected|other side closed|premature close|^terminated$|name or service not known|failure in name resolution|nodename nor servname|failed to establish a new connection|failed to lookup address|operation timed out|self[- ]signed certificate|certificate has expired|certificate's altnames|local issuer certificate|\bnet::ERR_(?:INTERNET|NETWORK|CONNECTION|NAME|PROXY|TIMED|ADDRESS|CERT|SSL)|网络连接失败|请求超时/i,
    kind: 'network',
  },
  {
    re: /overloaded|internal server error|bad gateway|service unavailable|gateway time-?out|upstream_(?:error|unavailable)|上游(?:暂不可用|返回无效响应)/i,
    kind: 'server',
    status: [500, 501, 502, 503, 504, 520, 521, 522, 523, 524, 529],
  },
  { re: /\b403 forbidden\b|permission_error/i, kind: 'forbidden', status: [403] },
  { re: /\b404 not found\b/i, kind: 'address', status: [404] },
  { re: /invalid_request_error|\b400 bad request\b/i, kind: 'bad_request', status: [400] },
];

const firewallText =
  /error code:?\s?10\d\d|cloudflare|attention required|web application firewall|\brequest (?:was )?blocked\b/i;

/**
 * The order decides when a text fits several kinds: the caller's status, worker rules, balance,
 * then ERROR_TEXT_RULES. "worker failed to start: connect ECONNREFUSED" is thus 'spawn_failed',
 * not 'network'.
 */
export function classifyError(raw: unknown, options: ClassifyOptions = {}): ErrorClassification {
  const { balance: findBalance = detectBalanceError } = options;
  const source = messageOf(raw).trim();
  const detail = collapsePythonTraceback(source).trim();
  // The caller's code beats the found one because it is spread last. With neither, the key is left
  // out rather than set to undefined.
  const result = (kind: ErrorKind, found: Partial<ErrorClassification> = {}): ErrorClassification => {
    const code = options.code ?? found.code;
    return { kind, detail, ...found, ...(code !== undefined && { code }) };
  };
  const quota = (notice: BalanceNotice | undefined, found: Partial<ErrorClassification> = {}) =>
    result('quota', notice ? { ...found, code: notice.kind, balance: notice } : found);

  if (options.status !== undefined) {
    const status = { status: options.status };
    const kind = classifyHttpFailure(options.status, source);
    // The prefix lets the balance check see the status: a 402 with the text "no" is judged as
    // "HTTP 402 no", which the built-in check calls 'generic'.
    return kind === 'quota' ? quota(findBalance(`HTTP ${options.status} ${detail}`), status) : result(kind, status);
  }
  if (source === '') return result('other');
  const words = withoutQuotedNames(source);
  const worker = workerRules.find(({ re }) => re.test(words));
  if (worker) return result(worker.kind, codeOf(worker));
  // Asked before ERROR_TEXT_RULES, so a text with both a balance notice and words like "too many
  // requests" is 'quota', not 'rate_limited'.
  const notice = findBalance(source);
  if (notice) return quota(notice);
  // A rule's words and statuses are both tried before the next rule, so an earlier rule's status
  // beats a later rule's words. "HTTP 503" fits no pattern and becomes 'server' through the status
  // list.
  const rule = ERROR_TEXT_RULES.find(({ re, status = [] }) => re.test(words) || hasHttpStatus(words, status));
  const status = httpStatusIn(words);
  return result(rule?.kind ?? 'other', { ...(rule && codeOf(rule)), ...(status !== undefined && { status }) });
}

const codeOf = ({ code }: ErrorRule) => (code === undefined ? {} : { code });

/**
 * Words about a model win over the status: 404 with "model_not_found" is 'model', with an empty
 * body 'address'. classifyError passes no headers, so a cf-ray header plays no part when the call
 * comes from there.
 */
export function classifyHttpFailure(status: number, body: string, headers?: unknown): ErrorKind {
  if (modelRules.some(({ re }) => re.test(body))) return 'model';
  const blocked = isWafBlocked(status, body, headers);
  // 401 is 'auth' even when a firewall's page comes with it. For a blocked 403, sign-in words
  // elsewhere in the body don't count.
  if (status === 401 || (!blocked && authText.test(body))) return 'auth';
  if (blocked) return 'blocked';
  if (status >= 500) return 'server';
  // A status below 500 without an entry, such as 409, lands on 'protocol'. So does 418 when the
  // caller gives it, though the mere text "HTTP 418" is 'other'.
  return kindsByStatus[status] ?? 'protocol';
}

const kindsByStatus: Readonly<Record<number, ErrorKind>> = {
  400: 'bad_request',
  402: 'quota',
  403: 'forbidden',
  404: 'address',
  429: 'rate_limited',
};

/** Whether a firewall in front of the service answered, rather than the service. */
export function isWafBlocked(status: number, body: string, headers?: unknown): boolean {
  // A body that starts like JSON counts as the service's own answer: 403 with {"message":"blocked
  // by cloudflare"} stays 'forbidden'.
  if (status !== 403 || /^\s*[{[]/.test(body)) return false;
  const isHtml = /^\s*</.test(body);
  // Of a page only the title is probed. Without one the word HTML stands in, which authText
  // doesn't match, so the page counts as blocked.
  const probe = isHtml ? (/<title[^>]*>([^<]*)/i.exec(body)?.[1] ?? 'HTML') : body;
  // A page titled "Unauthorized access" leaves here; classifyHttpFailure then finds the same words
  // in the body and says 'auth'.
  if (authText.test(probe)) return false;
  return isHtml || firewallText.test(body) || hasHeader(headers, 'cf-ray');
}

/**
 * `name` must be in lower case, since the keys of a plain object are lowered before the
 * comparison. The value isn't looked at, and missing headers give false.
 */
function hasHeader(headers: unknown, name: string): boolean {
  if (headers instanceof Headers) return headers.has(name);
  return (
    typeof headers === 'object' && headers !== null && Object.keys(headers).some((key) => key.toLowerCase() === name)
  );
}
