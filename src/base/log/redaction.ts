// Masks secrets in texts and records: keys, tokens, passwords, private keys. Every line of the application log passes
// through here, and so does whatever else shows, stores or sends a text that may hold one.

interface Rule {
  readonly secret: RegExp;
  readonly masked: string;
}

const secretField =
  '(?:x[_-]?)?api[_-]?key|(?:client[_-]?)?secret|secret[_-]?(?:access[_-]?)?key|(?:email[_-]?)?password|passwd|pwd|' +
  'passphrase|(?<=[_-])pass|' +
  'private[_-]?key|(?:(?:access|refresh|id|auth|session|bearer)[_-]?)?token';

/** Quotes may be escaped, once or more: the JSON of a request often stands inside another text. */
const quote = String.raw`\\{0,7}["']?`;
const assigned = String.raw`${quote}\s*[:=]\s*${quote}`;

/** The first group is kept, and so is the backslash of a quote that ends the value. */
function assignment(pattern: string, flags = 'gi'): Rule {
  return { secret: new RegExp(String.raw`${pattern}(?<!\\)`, flags), masked: '$1***' };
}

/** A value of a command's option, which may stand in quotes. */
const optionValue = String.raw`(?!-)(?:"[^"\r\n]{3,}"|'[^'\r\n]{3,}'|[^\s"']{3,})`;

const ofThisCommand = String.raw`[^|;&\r\n]{0,200}?`;
/** Short options that only these commands use for a password. */
const passwordOption = [
  String.raw`sshpass\s+-p\s*`,
  String.raw`(?:mysql|mariadb)[\w-]*\s(?:${ofThisCommand}\s)?-p`,
  String.raw`redis-cli\s(?:${ofThisCommand}\s)?-a\s*`,
  String.raw`(?:docker|podman|nerdctl|helm\s+registry|az|oc)\s+login\s(?:${ofThisCommand}\s)?-p\s*`,
].join('|');

/** In this order, each on the text as the rules before it have masked it. */
const rules: readonly Rule[] = [
  {
    secret:
      /-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----[\s\S]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----|$)/g,
    masked: '-----BEGIN PRIVATE KEY----- *** -----END PRIVATE KEY-----',
  },
  { secret: /\b(Bearer)\s+[A-Za-z0-9._~+/=-]{8,}/gi, masked: '$1 ***' },
  {
    // "Basic settings" and "token refreshed" are words, not credentials.
    secret:
      /\b([Bb]asic|BASIC|[Tt]oken|TOKEN)\s+(?![A-Za-z]?[a-z]+(?:-[a-z]+)*\.*(?![\w.~+/=-]))[A-Za-z0-9._~+/=-]{8,}/g,
    masked: '$1 ***',
  },
  // The user may be missing: "redis://:password@host". Passwords have an "@" more often than they should.
  { secret: /(?<=[a-z0-9+.-]:\/\/)([^\s:/@]*):[^\s/@]+(?:@[^\s/@?#]+)*@/gi, masked: '$1:***@' },
  // Git takes a token in the user's place.
  { secret: /(?<=https?:\/\/)(?=[^\s/@]{0,128}\d)[\w-]{16,128}@/gi, masked: '***@' },
  {
    secret: /([?&](?:api[_-]?key|key|token|access[_-]?token|secret|password|sig|signature)=)[^&#\s]{6,}/gi,
    masked: '$1***',
  },
  { secret: /\bsk-(?:ant-|proj-)?[A-Za-z0-9_-]{8,}/g, masked: 'sk-***' },
  { secret: /\bAIza[A-Za-z0-9_-]{20,}/g, masked: 'AIza***' },
  { secret: /\bgh[pousr]_[A-Za-z0-9]{20,}/g, masked: 'gh*_***' },
  { secret: /\bgithub_pat_[A-Za-z0-9_]{20,}/g, masked: 'github_pat_***' },
  { secret: /\bglpat-[A-Za-z0-9_-]{16,}/g, masked: 'glpat-***' },
  { secret: /\bxox[abposr]-[A-Za-z0-9-]{10,}/g, masked: 'xox*-***' },
  { secret: /\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g, masked: 'AKIA***' },
  { secret: /\bhf_[A-Za-z0-9]{20,}/g, masked: 'hf_***' },
  { secret: /\bnpm_[A-Za-z0-9]{30,}/g, masked: 'npm_***' },
  { secret: /\bGOCSPX-[A-Za-z0-9_-]{10,}/g, masked: 'GOCSPX-***' },
  { secret: /\bctx7sk-[A-Za-z0-9_-]{8,}/g, masked: 'ctx7sk-***' },
  { secret: /\beyJ[A-Za-z0-9_-]{5,1000}\.[A-Za-z0-9_-]{8,}\.[A-Za-z0-9_-]{8,}/g, masked: 'eyJ***' },
  // In quotes a secret may hold anything, up to the same quote.
  {
    secret: new RegExp(
      String.raw`(?<![A-Za-z0-9])((?:${secretField})${quote}\s*[:=]\s*(\\{0,7}["']))(?:(?!\2)(?:\\.|[^\r\n])){6,}`,
      'gi',
    ),
    masked: '$1***',
  },
  { secret: new RegExp(`(--(?:[a-z0-9]{1,20}-){0,3}(?:${secretField})\\s+)${optionValue}`, 'gi'), masked: '$1***' },
  { secret: new RegExp(String.raw`\b(${passwordOption})${optionValue}`, 'g'), masked: '$1***' },
  // "curl -u name:password", but neither "--user 1000:1000" nor "-u C:\a.py".
  {
    secret: /(?<=\s)((?:--(?:proxy-)?user[\s=]|-[uU])\s*["']?[^\s:"']{1,128}:)(?![\\/]|\d+(?:\s|$))[^\s"']+/g,
    masked: '$1***',
  },
  assignment(String.raw`(QUORVANE_SECRET_[A-Z0-9_]{1,128}${assigned})[^\s"']+`, 'g'),
  assignment(
    String.raw`\b(?=[A-Z0-9_]+\s*=)((?:PG|[A-Z][A-Z0-9_]*_)(?:SECRET|SECRET_[A-Z0-9_]+|API_?KEY|TOKEN|PASSWORD|PASSWD|PASS)${assigned})[^\s"']{6,}`,
    'g',
  ),
  assignment(String.raw`(?<![A-Za-z0-9])((?:${secretField})\b${assigned})[^\s"',;&{}\]]{6,}`),
  // Headers that are a secret as a whole; schemes that the rules above have masked stay readable.
  assignment(String.raw`\b(authorization${assigned})(?!(?:bearer|basic|token)\s)[^\s"',;]{6,}`),
  assignment(String.raw`\b(cookie${assigned})[^\s=;"']{1,256}=[^\r\n"']+`),
];

/** Whatever a rule masks holds one of these, so most texts are done after one look. */
const anySign =
  /:\/\/|PRIVATE KEY|\s--?(?:proxy-)?u|bearer|basic|token|key|secret|sig|pass|pwd|cookie|authorization|credential|sk-|AIza|gh[pousr]_|github_|glpat-|xox|AKIA|ASIA|hf_|npm_|GOCSPX|eyJ|mysql|mariadb|redis-cli|login/i;

const secretName = new RegExp(
  `(?:^|[_-])(?:${secretField}|api[_-]?keys|secrets|(?:proxy[_-])?authorization|(?:set[_-])?cookie|credentials?)$`,
  'i',
);
const tokenCounter =
  /(?:^|[_-])(?:(?:max|total|input|output|prompt|completion|cached|reasoning|num|n)[_-]tokens?|tokens?[_-](?:in|out|count|usage|limit|budget|type))$/i;

export function redactSecrets(text: string): string {
  return anySign.test(text) ? rules.reduce((seen, { secret, masked }) => seen.replace(secret, masked), text) : text;
}

/** "apiKey", "X-Api-Key" and "openaiApiKey" are; "max_tokens" is not. */
export function isSecretKeyName(name: string): boolean {
  if (!anySign.test(name)) return false;
  const words = name.replace(/([a-z0-9])([A-Z])/g, '$1_$2');
  return (secretName.test(name) || secretName.test(words)) && !tokenCounter.test(words);
}

/** Texts under names such as "api_key" and "Authorization", wherever they stand. */
export function secretsUnderNames(settings: unknown, name = ''): string[] {
  if (typeof settings === 'string') return isSecretKeyName(name) ? [settings.replace(/^(?:Bearer|Basic)\s+/i, '')] : [];
  return Object.entries(settings ?? {}).flatMap(([key, value]) => secretsUnderNames(value, key));
}

const MAX_DEPTH = 12;

/** A copy made of plain data with its secrets masked, by name and by look. */
export function redactValue(value: unknown, depth = 0, path: readonly object[] = []): unknown {
  if (typeof value === 'string') return redactSecrets(value);
  if (typeof value !== 'object' || value === null) return value;
  if (depth >= MAX_DEPTH) return '[depth]';
  if (path.includes(value)) return '[circular]';
  if (value instanceof Error) return { name: value.name, message: redactSecrets(value.message) };
  const within = [...path, value];
  if (Array.isArray(value)) return value.map((item) => redactValue(item, depth + 1, within));
  // Dates, addresses and buffers say themselves how they are written.
  if ('toJSON' in value && typeof value.toJSON === 'function') return redactValue(value.toJSON(), depth + 1, within);
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [
      redactSecrets(name),
      holdsSecret(name, item) ? '***' : redactValue(item, depth + 1, within),
    ]),
  );
}

const holdsSecret = (name: string, value: unknown): boolean =>
  value !== undefined && value !== null && value !== '' && typeof value !== 'boolean' && isSecretKeyName(name);

export interface SecretSpan {
  readonly start: number;
  readonly end: number;
}

/** Where a text holds secrets: the characters that masking would replace, in order, overlapping ones merged. */
export function findSecretSpans(text: string): SecretSpan[] {
  const spans = rules
    .flatMap(({ secret, masked }) => Array.from(text.matchAll(secret), (match) => changedPart(match, masked)))
    .filter(({ start, end }) => end > start)
    .sort((one, other) => one.start - other.start);
  const merged: SecretSpan[] = [];
  for (const span of spans) {
    const last = merged.at(-1);
    if (last && span.start <= last.end) merged.pop();
    merged.push(last && span.start <= last.end ? { start: last.start, end: Math.max(last.end, span.end) } : span);
  }
  return merged;
}

/** The part of the match that its mask changes: without what both begin and end with. */
function changedPart({ 0: found, 1: kept = '', index }: RegExpExecArray, mask: string): SecretSpan {
  const masked = mask.replace('$1', () => kept);
  const shorter = Math.min(found.length, masked.length);
  let head = 0;
  while (head < shorter && found[head] === masked[head]) head++;
  let tail = 0;
  while (tail < shorter - head && found.at(-1 - tail) === masked.at(-1 - tail)) tail++;
  return { start: index + head, end: index + found.length - tail };
}

export const MAX_LOG_DATA_BYTES = 8192;

/** Data as it may stand in one log line: what is too large gives way to its beginning. */
export function capLogData(data: unknown): unknown {
  if (data === undefined) return undefined;
  const json = toJson(data);
  if (json === undefined) return { unserializable: true };
  const bytes = new TextEncoder().encode(json);
  if (bytes.length <= MAX_LOG_DATA_BYTES) return data;
  return {
    truncated: `已截断 ${bytes.length - MAX_LOG_DATA_BYTES} 字节`,
    preview: new TextDecoder().decode(bytes.subarray(0, MAX_LOG_DATA_BYTES)),
  };
}

function toJson(data: unknown): string | undefined {
  try {
    return JSON.stringify(data);
  } catch {
    return undefined;
  }
}
