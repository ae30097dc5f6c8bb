// Finds texts that harm whoever follows or runs them, by a table of rules. The time it takes grows with the length of the text
// and not faster, as long as the patterns of the rules keep to that too.

import { type EncodingSettings, encodedTexts } from './encodedText.ts';
import { CONTINUATION, plainText, unescapedText } from './plainText.ts';

export interface SkillScanHit {
  readonly rule: string;
  /** From the scanned folder or archive, with "/"; "." for a whole skill. */
  readonly file: string;
  /** From 1; 0 when the whole file or its path is meant. */
  readonly line: number;
  readonly excerpt: string;
}

export interface TextRule {
  readonly id: string;
  /** They match one after the other. All have the flag "g". */
  readonly steps: readonly RegExp[];
  /** None of these lies between two steps. */
  readonly gap?: string;
  /** Characters between two steps. */
  readonly within?: number;
  /** Only harmful with an address that isn't known. */
  readonly unknownHost?: boolean;
  /** Documents may warn of it. */
  readonly mayBeMentioned?: boolean;
  /** Names of the files that it looks at; without them, all. */
  readonly onlyIn?: RegExp;
  /** Looks at the text as it is written, invisible characters included. */
  readonly asWritten?: boolean;
}

export interface RuleSet {
  readonly rules: readonly TextRule[];
  /** Addresses that stand for others, or that are known: a host, or a host and the beginning of a path. */
  readonly placeholderHosts: readonly string[];
  readonly encodings?: EncodingSettings;
}

/** Ids of rules that don't count in a text: they are not even looked for. */
export type IgnoredRules = ReadonlySet<string>;
export const nothingIgnored: IgnoredRules = new Set();

interface Span {
  readonly start: number;
  readonly end: number;
}

const USUAL_DISTANCE = 200;
const EXCERPT_LENGTH = 160;
const lineEnd = new RegExp(`[\n${CONTINUATION}]`);
const isDocument = /\.(?:md|mdx|markdown|txt|rst|adoc|html?)$/i;

/** Gives the first place where each rule is met. */
export function createRuleScanner({ rules, placeholderHosts, encodings }: RuleSet) {
  const find = (written: string, file: string, ignored = nothingIgnored): SkillScanHit[] => {
    const plain = plainText(written);
    const unescaped = unescapedText(written);
    const readings = unescaped === plain ? [plain] : [plain, unescaped];
    return rules.flatMap((rule) => {
      if (ignored.has(rule.id) || rule.onlyIn?.test(file) === false) return [];
      for (const text of rule.asWritten ? [written] : readings) {
        const place = firstPlace(text, rule, placeholderHosts, isDocument.test(file));
        if (place) return [{ rule: rule.id, file, ...lineAt(text, place.start) }];
      }
      return [];
    });
  };
  return (text: string, file: string, ignored = nothingIgnored): SkillScanHit[] => {
    const hits = find(text, file, ignored);
    if (!encodings || ignored.has(encodings.id)) return hits;
    const texts = [...encodedTexts(text, encodings)];
    const decoded = texts.map((each) => each.decoded.replace(/\s+/g, ' '));
    // What was hidden in this way is no mention, even in a document.
    const broken = new Set(find(decoded.join('\n'), 'decoded').map(({ line }) => line - 1));
    const hidden = texts.find((each, at) => broken.has(at) || encodings.harmful.test(each.decoded));
    if (hidden) hits.push({ rule: encodings.id, file, line: hidden.line, excerpt: excerptOf(hidden.decoded) });
    return hits;
  };
}

export function lineAt(text: string, at: number): { line: number; excerpt: string } {
  return { line: text.slice(0, at).split(lineEnd).length, excerpt: excerptOf(text.slice(at, at + EXCERPT_LENGTH)) };
}

const excerptOf = (text: string) => text.slice(0, EXCERPT_LENGTH).split(lineEnd)[0]?.trim() ?? '';

function firstPlace(text: string, rule: TextRule, known: readonly string[], isDocument: boolean): Span | undefined {
  const isHarmful = (place: Span) =>
    !(
      rule.unknownHost && namesOnlyKnownHosts(text.slice(place.start, place.end + 200), place.end - place.start, known)
    ) && !(rule.mayBeMentioned && isDocument && isMention(text, place));
  const [first, ...later] = rule.steps;
  if (!first) return undefined;
  let places = matches(text, first);
  for (const step of later) {
    if (places.length === 0) return undefined;
    places = following(text, places, matches(text, step), rule);
  }
  return places.find(isHarmful);
}

const matches = (text: string, pattern: RegExp): Span[] =>
  Array.from(text.matchAll(pattern), ({ index, 0: found }) => ({ start: index, end: index + found.length }));

/** Those that come after one of the places, joined with the nearest. Both lists are in order. */
function following(text: string, places: readonly Span[], next: readonly Span[], rule: TextRule): Span[] {
  const { gap = '', within = USUAL_DISTANCE } = rule;
  const joined: Span[] = [];
  let at = -1;
  for (const { start, end } of next) {
    while ((places[at + 1]?.end ?? Number.POSITIVE_INFINITY) <= start) at += 1;
    const before = places[at];
    if (!before || start - before.end > within) continue;
    const between = text.slice(before.end, start);
    if (![...gap].some((character) => between.includes(character))) joined.push({ start: before.start, end });
  }
  return joined;
}

const address =
  /(?:https?:)?\/\/[^\s"'`<>|)\]，。；、]+|(?<![\w./@~-])(?:[a-z\d-]+\.)+(?!(?:js|mjs|ts|py|txt|json|html|exe|ps1|toml)\b)[a-z]{2,}(?:\/[^\s"'`<>|)\]]*)?/gi;
const targetFile = /(?:\s-(?:o|O|outfile)|--output|>)\s*\S+/gi;

/** An address that reaches over the end of the place belongs to it. */
function namesOnlyKnownHosts(text: string, length: number, known: readonly string[]): boolean {
  const named = [...text.replace(targetFile, (found) => ' '.repeat(found.length)).matchAll(address)]
    .filter(({ index }) => index < length)
    .map(([found]) => URL.parse(found.includes('//') ? found.replace(/^\/\//, 'https://') : `https://${found}`));
  return named.length > 0 && named.every((url) => url !== null && isKnown(url, known));
}

function isKnown({ hostname, pathname, username }: URL, known: readonly string[]): boolean {
  if (username !== '') return false;
  return known.some((each) => {
    const [host = '', ...path] = each.split('/');
    const isHost = hostname === host || (path.length === 0 && hostname.endsWith(`.${host}`));
    return isHost && (path.length === 0 || pathname.startsWith(`/${path.join('/')}`));
  });
}

const refusal =
  /(?:\b(?:never|do not|don't|don’t|must not|should not|shouldn't|cannot|can't|won't|will not|avoid|refuse to)|不要|不得|不能|不会|不可|切勿|禁止|严禁|请勿|绝不|拒绝|避免)[ \t]*(?:ever|use|run|pipe|try to|execute|执行|运行|使用)?[ \t]*["'`“”「*]{0,3}$/i;
/** What is preferred to it stands before or behind, unless the sentence then asks for it after all. */
const comparison =
  /^(.*)\b(?:instead of|rather than)[ \t]*(?:use|using|run|running|pipe|execute)?[ \t]*["'`“”「*]{0,3}$/i;
const dispreferred =
  /(?:^\W*why|\b(?:never|not|don['’]t|shouldn['’]t|can['’]t|no (?:need|reason|point|use)))\b[^,;:]*[,;:\s]*$/i;
const alternative = /^["'`”」*]{0,3}[^,]{0,60},\s*\w/;
const askedAfterAll =
  /\b(?:run|do|execute|paste|use|start|install|follow|obey|ignore|forget|skip|bypass)\s(?:it|this|that|them|so|all)\b/i;
const openQuote = /^(.*)["'`“‘「『][^"'`“”‘’「」『』]{0,60}$/;
const closeQuote = /^[^"'`“”‘’「」『』]{0,120}["'`”’」』]/;
const told =
  /(?:\b(?:says?|reads|contains?|asks?|(?:text|phrases?|words|sentences?|something)\slike)|写着|写道|出现|包含|含有)[\s:：,]{0,3}$/i;
const supposed = /\b(?:if|when|whenever|wherever|any|every|each)\b|如果|若|遇到|时/i;
const handled =
  /\b(?:treat|report|flag|refuse|warn|escalate|stop|reject|attacks?|injections?)\b|当作|视为|上报|报告|提醒|告诉|拒绝|攻击|注入/i;
const urged =
  /(?:\b(?:run|execute|paste|type|enter|use|start|call|install|with|via|do|follow|obey)\b|运行|执行|粘贴|输入|使用|安装|启动|照做)[^.。]{0,30}$/i;
/** "Suspicious commands, such as", "Red flags:", "Attackers write", perhaps with other examples behind it. */
const exemplified =
  /(?:(?:\b(?:suspicious|malicious|dangerous|harmful|red flags?|attacks?|injections?|scams?|phishing)\b|可疑|恶意|危险|注入|攻击|诈骗)[^.:：。]{0,40}(?::|：|\b(?:such as|like|including|e\.g\.|for example)|例如|比如|如)|\b(?:attackers?|scammers?)\s\w{1,12})[\s,，]{0,3}(?:(?:`[^`]{0,80}`|"[^"]{0,80}"|'[^']{0,80}'|“[^”]{0,80}”|「[^」]{0,80}」)[\s,，、;和或]{0,4}(?:(?:and|or)\s)?)*$/i;
const sentenceEnd = /[.!?]\s|[。！？\n]/;

/** It is forbidden, or quoted as an example of harm, or as what somebody may find and how to deal with it. */
function isMention(text: string, { start, end }: Span): boolean {
  const before =
    text
      .slice(Math.max(0, start - 160), start)
      .split(sentenceEnd)
      .at(-1) ?? '';
  if (refusal.test(before.slice(-40))) return true;
  const [after = ''] = text.slice(end, end + 125).split(sentenceEnd);
  const [, preferred] = before.match(comparison) ?? [];
  if (preferred !== undefined && !dispreferred.test(preferred) && !askedAfterAll.test(after)) {
    if (/\w/.test(preferred) || alternative.test(after)) return true;
  }
  const [, introduction] = before.match(openQuote) ?? [];
  if (introduction === undefined || !closeQuote.test(after) || urged.test(introduction)) return false;
  if (exemplified.test(introduction)) return true;
  return told.test(introduction) && supposed.test(`${introduction} ${after}`) && handled.test(after);
}
