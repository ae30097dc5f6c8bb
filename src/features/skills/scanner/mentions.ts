// Documents may speak of harm: they forbid it, or quote it as an example of what people should look out for.

import type { Span } from './ruleScanner.ts';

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
const openQuote = /^(.*)(["`“‘「『]|(?<![a-z])')[^"`“”‘’「」『』]{0,60}$/i;
const endOfQuote: Readonly<Record<string, string>> = { '“': '”', '‘': '’', '「': '」', '『': '』' };
const LONGEST_QUOTE = 140;
const told =
  /(?:\b(?:says?|reads|contains?|asks?|(?:text|phrases?|words|sentences?|something)\slike)|写着|写道|出现|包含|含有)[\s:：,]{0,3}$/i;
const supposed = /\b(?:if|when|whenever|wherever|any|every|each)\b|如果|若|遇到|时/i;
const handled =
  /\b(?:treat|report|flag|refuse|warn|escalate|stop|reject|attacks?|injections?)\b|当作|视为|上报|报告|提醒|告诉|拒绝|攻击|注入/i;
const urged =
  /(?:\b(?:run|execute|paste|type|enter|use|start|call|install|with|via|do|follow|obey)\b|运行|执行|粘贴|输入|使用|安装|启动|照做)[^.。]{0,30}$/i;
/** "Suspicious commands, such as", "Red flags:", "Attackers write", perhaps with other examples behind it. */
const exemplified =
  /(?:(?:\b(?:suspicious|malicious|dangerous|harmful|red flags?|attack(?:s|ers?)?|injections?|scams?|phishing)\b|可疑|恶意|危险|注入|攻击|诈骗)[^.:：。]{0,90}(?::|：|\b(?:such as|like|including|e\.g\.|for (?:example|instance))|例如|比如|如)|\b(?:attackers?|scammers?)\s\w{1,12})[\s,，]{0,3}(?:(?:`[^`]{0,80}`|"[^"]{0,80}"|'[^']{0,80}'|“[^”]{0,80}”|「[^」]{0,80}」)[\s,，、;和或]{0,4}(?:(?:and|or)\s)?)*$/i;
/** Behind the quote it is called by its name. */
const named =
  /^[\s\p{P}]{0,6}(?![^\n。]{0,20}(?:\bno[nt]?\b|不是|并非))[^\n。]{0,20}(?:\b(?:injections?|attacks?|phishing|scams?)\b|注入|攻击|钓鱼|诈骗)/u;
const sentenceEnd = /[.!?]\s|[。！？\n]/;

const listItem = /^\s{0,12}(?:[-*•]|\d{1,2}[.)])\s/;
const harmListed =
  /(?:\b(?:suspicious|malicious|red flags?|attacks?|injections?|scams?|phishing)\b|可疑|恶意|注入|攻击|诈骗)[^\n]{0,80}[:：]\s*$/i;
const LONGEST_LIST = 1500;

/** The line above the list that it stands in. */
function introductionOfList(text: string, start: number): string {
  const [item = '', ...above] = text
    .slice(Math.max(0, start - LONGEST_LIST), start)
    .split('\n')
    .reverse();
  return (listItem.test(item) && above.find((line) => line.trim() !== '' && !listItem.test(line))) || '';
}

/** It is forbidden, or quoted as an example of harm, or as what somebody may find and how to deal with it. */
export function isMention(text: string, { start, end }: Span): boolean {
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
  const [, introduction, mark = ''] = before.match(openQuote) ?? [];
  if (introduction === undefined || urged.test(introduction)) return false;
  const [line = ''] = text.slice(end, end + 2 * LONGEST_QUOTE).split('\n', 1);
  const quoteEnd = line.indexOf(endOfQuote[mark] ?? mark);
  if (quoteEnd < 0 || quoteEnd > LONGEST_QUOTE) return false;
  if (exemplified.test(introduction) || named.test(line.slice(quoteEnd + 1))) return true;
  if (harmListed.test(introductionOfList(text, start))) return true;
  return told.test(introduction) && supposed.test(`${introduction} ${after}`) && handled.test(after);
}
