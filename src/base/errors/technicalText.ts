// Tells texts that people can act on from technical ones (stack traces, error codes, paths, internal names), and finds
// the human sentence that such a text may begin with.

import { reasonPhrase } from './httpStatus.ts';

/**
 * One match marks a text as technical, so a pattern must miss ordinary sentences. `humanLead` also
 * uses the place of each match to find where the technical fragment starts. None of them has the
 * `g` flag: with it, `test` would remember `lastIndex` between calls, and the same text could get
 * different answers.
 */
const patterns: readonly RegExp[] = [
  // Page scripts
  /cannot (?:read|set) propert(?:y|ies)|(?:undefined|null) is not an object/i,
  /is not (?:a function|a constructor|defined|iterable)\b/i,
  /maximum call stack|could not be cloned/i,
  /\b(?:Type|Reference|Syntax|Range|Aggregate|Eval|URI|Validation)Error\b|\bDOMException\b/,
  /\[object (?:Object|Promise|Error)\]/,
  /^\s*(?:undefined|null|NaN|Error|\{\s*\}|\[\s*\])\s*$/,
  // JSON and HTML
  /unexpected (?:token|end of (?:JSON|input)|non-whitespace character)/i,
  /JSON\.parse|is not valid JSON|in JSON at position \d|JSONDecodeError|Expecting value: line \d/i,
  /^\s*[{[]\s*"/,
  /"(?:error|message|detail|code|errmsg|error_code|traceback)"\s*:/i,
  /<!doctype\b|<html[\s>]|<\/(?:html|body|head)>/i,
  // The system, the network, child processes
  /\bE(?:ACCES|NOENT|PERM|EXIST|ISDIR|NOTDIR|NOTEMPTY|MFILE|NFILE|NOSPC|CONNREFUSED|CONNRESET|CONNABORTED|TIMEDOUT|HOSTUNREACH|NETUNREACH|ADDRINUSE|ADDRNOTAVAIL|PIPE|BUSY|AI_AGAIN|NOTFOUND|PROTO|CANCELED|INVAL|BADF|NOTSUP|ROFS|XDEV|2BIG|LOOP|NAMETOOLONG)\b/,
  /\b(?:net::)?ERR_[A-Z0-9_]{3,}/,
  /\bspawn\b.{0,80}\b(?:UNKNOWN|ENOENT|EACCES|EPERM|E2BIG|EINVAL)\b/,
  /fetch failed|socket hang up|getaddrinfo|self[- ]signed certificate|certificate has expired|unable to verify the first certificate|UNABLE_TO_/i,
  /(?:th(?:e|is) )?operation was aborted|(?:body|headers|connect) timeout error|(?:client )?(?:network )?socket disconnected|certificate's altnames|(?:unable to get )?local issuer certificate/i,
  /^\s*(?:terminated|other side closed|premature close|connection error|request timed out)[\s.]*$/i,
  /\bSIG(?:TERM|KILL|INT|SEGV|ABRT|HUP|PIPE)\b/,
  /\bCommand failed:/,
  /incorrect (?:header|data) check|unexpected end of file|invalid (?:distance|stored block|block type)/i,
  /exit code|exited with (?:status|code)|returned non-zero|non-zero exit|\b(?:stderr|stdout|errno)\b/i,
  // HTTP
  /\bHTTP\/\d|\bHTTP\s*:?\s*\d{3}\b|\bstatus(?:\s*code)?\s*[:=]\s*\d{3}\b|request failed with status code|\berror code:? ?\d{3}\b/i,
  new RegExp(String.raw`^\s*(?:[45]\d\d[\s:-]+)?(?:${reasonPhrase})[\s.]*$`, 'i'),
  /^\s*[45]\d\d\s*[{<]/,
  // Python
  /Traceback \(most recent call last\)|File "[^"]*", line \d|No module named/i,
  /\b(?:Value|Key|Index|Attribute|Runtime|OS|IO|Import|ModuleNotFound|FileNotFound|Permission|Connection|ConnectionRefused|ConnectionReset|Timeout|Name|Assertion|UnicodeDecode|UnicodeEncode|CalledProcess|ZeroDivision|NotImplemented|BrokenPipe|HTTP|URL|SSL|MaxRetry|Protocol)Error\b|\b(?:Read|Connect)Timeout\b/,
  /<urlopen error|name or service not known|failure in name resolution|nodename nor servname|failed to establish a new connection|no space left on device|read operation timed out|HTTP Error \d{3}/i,
  // Stack traces
  /^[ \t]*at\s+[\w$.<[]/m,
  /\bat\s+[\w$.<>[\] ]+\([^()\n]*:\d+(?::\d+)?\)/,
  /(?<![\w.-])[\w.-]+\.(?:[cm]?[jt]sx?|py|vue):\d/i,
  // Internals
  /\bnode:[a-z]|node_modules|site-packages|_MEI\d|\bWinError\s*\d+/i,
  /quorvane[-_]agent|yelvo[-_]api|ruzurida|viradavad|uvicorn|pyinstaller|py-plugins|stream-json|worker[ _]?pool/i,
  /Protocol error \(|\bTargetCloseError\b|Execution context was destroyed|puppeteer/,
  // Identifiers
  /\b[A-Z][A-Z0-9]*_[A-Z0-9_]+\b/,
  /\b(?:task|sess|session|conv|run|node|wf|job|msg|req|call)_[A-Za-z0-9]{6,}/,
  /\b[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}\b/i,
  /\b(?:127\.0\.0\.1|localhost|0\.0\.0\.0):\d+/i,
  /["'][a-z][a-z0-9-]*(?::[a-z][a-z0-9-]*)+["']/,
  // Paths
  /Application Support|\bAppData\b|\.quorvane\b|\/private\/var\/|\/tmp\/|\.venv\b|Frameworks[\\/]|_internal[\\/]/,
  /\/(?:Users|Applications)\/\w|(?<![A-Za-z])[A-Za-z]:\\/,
];

/**
 * Anchored at the end: a lead that closes with a word of failure, such as 上传失败, is complete in
 * itself. After "unable to" and "could not" the rest of the phrase may follow, so "Could not save
 * the report" passes too.
 */
const failureWord = /(?:失败|出错|错误|异常|\b(?:failed|failure|error)|\b(?:unable to|could not)\s+\S.*)$/i;
/** Between a sentence and the technical fragment that follows it. */
const separators = /[:：,，;；([（【{|\n—–-]/;

/**
 * `userFacingError` shows a cleaned text unchanged when this is false, so a pattern that is too
 * broad takes readable sentences away from people, and one that is too narrow lets internals
 * through.
 */
export function looksTechnical(text: string): boolean {
  return patterns.some((pattern) => pattern.test(text));
}

/** The human sentence before the first technical fragment, or the empty text. */
export function humanLead(text: string): string {
  // `search` gives -1 for a pattern that doesn't match, hence the filter. If none matches,
  // `Math.min()` without arguments is Infinity, which the next line turns into the empty text.
  const start = Math.min(...patterns.map((pattern) => text.search(pattern)).filter((index) => index >= 0));
  if (start === 0 || !Number.isFinite(start)) return '';
  const before = text.slice(0, start);
  // First a bracket that is still open goes, with all that follows it, then blanks, separators and
  // opening quotes at the end. "第二步，检查（ECONNRESET）" is cut to "第二步，检查（" and becomes "第二步，检查": the
  // comma in the middle stays.
  const lead = before.replace(/[([（【{][^)\]）】}]*$/, '').replace(/[\s:：,，;；、—–\-|·([{（【「『"'“‘`]+$/, '');
  // The lead is tested again because patterns that must match a whole text can fit it now: "Not
  // Found: ECONNRESET" leaves "Not Found", which is a bare reason phrase.
  if (!hasWords(lead) || looksTechnical(lead)) return '';
  // Both replacements cut only from the end, so `lead` is a prefix of `before` and the slice is
  // exactly what was cut off. A separator in it shows that the sentence was over before the
  // fragment began; a mere blank doesn't, and then the lead itself must end with a failure or a
  // full stop.
  const isSentence = failureWord.test(lead) || /[.。]$/.test(lead) || separators.test(before.slice(lead.length));
  // Blanks at the start go only now: removed earlier, they would shift the slice above.
  return isSentence ? lead.trimStart() : '';
}

/** At least two letters or digits: anything less says nothing. */
export function hasWords(text: string): boolean {
  // `\p{L}` and `\p{N}` need the `u` flag and cover letters and digits of every script. The two
  // may stand apart, as in "a - b".
  return /[\p{L}\p{N}][^\p{L}\p{N}]*[\p{L}\p{N}]/u.test(text);
}
