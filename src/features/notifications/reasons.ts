// Why an agent has to ask, sorted into what people understand. Our own reasons come in their language already; those of other
// agents are lines of English, one after the other.

import { containsHanText } from '../../base/texts/hanText.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import { summarizeCommand } from './headline.ts';

/**
 * The order is a ranking: a line gets the first category whose pattern fits. "Deletes files over
 * the network" is "delete", though "network" fits as well. Most patterns hold stems, so "delet"
 * covers "deletes" and "deleting".
 */
const CATEGORIES = {
  delete: [/\b(?:delet|remov|eras|wip|destroy|truncat)\w*|\brm\b/i, i18nKey('会删除文件或数据')],
  control: [
    /\b(?:kill|terminat|shut ?down|reboot|restart|stop(?:s|ping)? (?:a )?(?:process|service))\w*/i,
    i18nKey('会结束程序或改动系统服务'),
  ],
  'inline-script': [
    /\binline (?:script|code)|\b(?:script|code) execution|\bvia -[ce]\b/i,
    i18nKey('会运行一段写在命令里的脚本'),
  ],
  opaque: [
    /\bdynamic\b|\bobfuscat|\bencoded\b|\bcannot be (?:read|analy[sz]ed)|\bopaque\b/i,
    i18nKey('命令里有看不出会做什么的部分'),
  ],
  privilege: [
    /\b(?:sudo|root|admin(?:istrator)?|privileg|permission|chmod|chown)\w*/i,
    i18nKey('会使用或改动更高的权限'),
  ],
  secret: [/\b(?:credential|secret|password|token|private key|api key)s?\b/i, i18nKey('会用到密码或密钥')],
  send: [/\b(?:send|upload|publish|post|push|exfiltrat|email)\w*/i, i18nKey('会把内容发送到外部')],
  network: [/\b(?:network|download|fetch|http|url|internet)\w*/i, i18nKey('会访问网络')],
  write: [/\b(?:write|overwrit|modif|chang|creat|edit)\w*/i, i18nKey('会改动文件')],
} as const satisfies Readonly<Record<string, readonly [RegExp, string]>>;

export type ReasonCategory = keyof typeof CATEGORIES;
/**
 * Object.keys gives these names in the order written above, which classifyReason relies on.
 */
const categories = Object.keys(CATEGORIES) as ReasonCategory[];

export interface ReasonAnalysis {
  readonly categories: readonly ReasonCategory[];
  /** What rules give as their reason. */
  readonly policyNotes: readonly string[];
  /** A rule asks and doesn't say why. */
  readonly policyWithoutNote: boolean;
  /** Lines for people already. */
  readonly native: readonly string[];
  readonly unknown: readonly string[];
}

const PREFIX = /^(?:reason|(?:approval|confirmation) required|requires (?:approval|confirmation)|flagged)\s*:\s*/i;
/**
 * The last choice also fits an empty text, so empty pieces between semicolons drop out here too.
 */
const PLACEHOLDER = /^(?:n\/?a|none|null|unknown|undefined|[-.…]*)$/i;
const SCAN = /^(?:security )?scan\b/i;
const TAGGED = /^\[[^\]]+\]/;
const POLICY = /^(?:command |exec )?policy(?: rule)?\s*:\s*(.*)$/i;
const ONLY_RULE = /^rule\s+\S+$/i;
const DYNAMIC_ONLY = /\bdynamic\b/i;
/**
 * Fits a shell or interpreter that gets its code in the command, such as "bash -lc" or "python3
 * -c", and also a here-document.
 */
const INLINE_SCRIPT =
  /\b(?:ba|z|da)?sh\s+-\w*c\b|\b(?:python[\d.]*|perl|ruby|node|php|osascript)\s+-\w*[cer]\b|\b(?:powershell|pwsh)\b.*\s-c|<<-?\s*\S/i;
const NAMES_CONTROL = /\b(?:kill|pkill|killall|taskkill|systemctl|service|launchctl|shutdown|reboot|stop-process)\b/i;

export const reasonCategoryText = (category: ReasonCategory): string => t(CATEGORIES[category][1]);

const classifyReason = (line: string): ReasonCategory | undefined =>
  categories.find((category) => CATEGORIES[category][0].test(line));

/** Each once; the findings of a scan stay one line. */
export function rawReasonLines(reason: string): readonly string[] {
  const lines: string[] = [];
  let isInScan = false;
  for (const piece of reason.trim().split(/;\s*/)) {
    const line = piece.replace(PREFIX, '').trim();
    if (PLACEHOLDER.test(line)) continue;
    // The finding joins the scan's line, which must be the last one pushed: isInScan is true only
    // after such a push. "scan found; [HIGH] x; other" gives "scan found; [HIGH] x" and "other".
    if (isInScan && TAGGED.test(line)) lines.push(`${lines.pop()}; ${line}`);
    else {
      // Any other line ends the scan, so a tagged line after it stands alone. A placeholder was
      // skipped before and doesn't end it.
      isInScan = SCAN.test(line);
      lines.push(line);
    }
  }
  return [...new Set(lines)];
}

export function analyzeReasons(reason: string, subject?: string): ReasonAnalysis {
  // When the command isn't known, it counts as having a script, so "inline-script" is kept as the
  // agent gave it.
  const hasScript = subject === undefined || INLINE_SCRIPT.test(subject);
  const found = { categories: new Set<ReasonCategory>(), policyNotes: new Set<string>() };
  const [native, unknown] = [new Set<string>(), new Set<string>()];
  let policyWithoutNote = false;
  for (const line of rawReasonLines(reason)) {
    // Undefined when the line is no policy at all, empty when the policy gives no reason. Policies
    // are settled before the category counts, so "policy: never delete logs" becomes a note and
    // not a deletion.
    const note = POLICY.exec(line)?.[1]?.trim();
    const category = classifyReason(line);
    if (note !== undefined) {
      if (note === '' || ONLY_RULE.test(note)) policyWithoutNote = true;
      else found.policyNotes.add(note);
    } else if (containsHanText(line)) native.add(line);
    else if (!category) unknown.add(line);
    else
      found.categories.add(category === 'inline-script' && !hasScript && DYNAMIC_ONLY.test(line) ? 'opaque' : category);
  }
  return {
    categories: [...found.categories],
    policyNotes: [...found.policyNotes],
    policyWithoutNote,
    native: [...native],
    unknown: [...unknown],
  };
}

/** A deletion is called one, whatever the agent says it controls. */
export function plainReasonCategories(reason: string, subject = ''): readonly ReasonCategory[] {
  // A function, so that commands are analysed only when "control" was found. A program named in
  // NAMES_CONTROL rules it out: "cd x; rm -r y" counts as a deletion, "kill 1; rm -r y" doesn't.
  const deletes = () =>
    !NAMES_CONTROL.test(subject) &&
    subject.split(/&&|\|\||;|\n/).some((part) => part.trim() !== '' && summarizeCommand(part).kind === 'delete');
  // An empty subject is passed on as undefined, since analyzeReasons would otherwise take it for a
  // command without a script.
  const { categories: found } = analyzeReasons(reason, subject || undefined);
  if (!found.includes('control') || !deletes()) return found;
  // "delete" may be there already, so the set keeps it from appearing twice: "delete" and
  // "control" become one "delete".
  return [...new Set(found.map((category) => (category === 'control' ? 'delete' : category)))];
}
