// Translations that installed solutions bring for their own pages. Each entry is checked by itself: a bad one is named and
// left out, the others serve. The application's own translations win over all of them, then the solution whose id sorts
// first.

import { clipMiddle } from './clip.ts';
import { containsHanText } from './hanText.ts';
import {
  appTranslation,
  type Dictionary,
  type DictionaryLocale,
  SOLUTION_DICT_LOCALES,
  setSolutionOverlay,
} from './translate.ts';

/** The folder of a solution package that holds its dictionaries, and its file for each language. */
export const SOLUTION_I18N_DIR = 'i18n';
/**
 * There is no file for zh-CN, since the keys are themselves the Chinese texts.
 */
export const SOLUTION_I18N_FILES: Readonly<Record<string, DictionaryLocale>> = {
  'en.json': 'en-US',
  'ar.json': 'ar',
  'vi.json': 'vi',
  'ms.json': 'ms',
};

const MIB = 1024 * 1024;
/**
 * Only the file limit counts bytes; the two lengths are string lengths in UTF-16 units.
 */
export const SOLUTION_I18N_LIMITS = {
  maxFileBytes: 2 * MIB,
  maxEntries: 20_000,
  maxKeyLength: 2_000,
  maxValueLength: 10_000,
} as const;

const SHOWN_KEY_LENGTH = 40;
/**
 * Entries are assigned to a plain object, where writing to __proto__ would reach its prototype
 * setter instead of adding an entry.
 */
const FORBIDDEN_KEYS = new Set(['__proto__', 'constructor', 'prototype']);
/**
 * This and the next pattern are global, which suits replace and matchAll. With test() they would
 * carry lastIndex from one call into the next.
 */
const LITERAL_RE = /\{'[^']*'\}/g;
/**
 * A name starts with a letter or underscore, so {p0} and {a.b} count, while the braces of {0} are
 * left over and get refused.
 */
const PLACEHOLDER_RE = /\{([A-Za-z_][\w.]*)\}/g;
/**
 * Has no global flag, so that each test() starts at the beginning. An attribute needs three
 * letters after "on": "on = 1" passes, "ONCLICK = x" is found.
 */
const DANGEROUS_MARKUP_RE = new RegExp(
  [
    String.raw`<\s*\/?\s*(?:script|iframe|frame|frameset|object|embed|applet|img|svg|math|style|link|meta|base|form|input|` +
      String.raw`button|textarea|select|video|audio|source|track|template|portal)\b`,
    String.raw`\bon[a-z]{3,}\s*=`,
    String.raw`\b(?:javascript|vbscript)\s*:`,
    String.raw`data\s*:\s*text\/html`,
    String.raw`\bsrcdoc\s*=`,
  ].join('|'),
  'i',
);

export interface CheckedDictionary {
  readonly dict: Dictionary;
  /** What was left out and why; for logs. */
  readonly problems: readonly string[];
}

type CountByLocale = { readonly [locale in DictionaryLocale]?: number };

export interface SolutionDictReport {
  readonly owner: string;
  /** Entries that now serve, for each language that kept any. */
  readonly accepted: CountByLocale;
  /**
   * Keys that the application translates in any dictionary language, not just in the one counted
   * here.
   */
  readonly shadowedByApp: CountByLocale;
  readonly shadowedBySolution: CountByLocale;
  readonly problems: readonly string[];
}

interface OwnedTranslation {
  readonly owner: string;
  readonly translation: string;
}

type Overlay = ReadonlyMap<string, ReadonlyMap<string, OwnedTranslation>>;

/**
 * Holds the checked dictionaries of each owner, including entries that are shadowed at present.
 * The overlay is derived from it and can be rebuilt at any time.
 */
const sources = new Map<string, ReadonlyMap<DictionaryLocale, Dictionary>>();
const listeners = new Set<() => void>();
let overlay: Overlay = new Map();

/**
 * One translated language reserves the key in all of them, so a page never mixes both sources for
 * one text. Asking also reads dictionaries that were registered as functions, until one has the
 * key.
 */
export const isAppDictionaryKey = (key: string): boolean =>
  SOLUTION_DICT_LOCALES.some((locale) => appTranslation(locale, key) !== undefined);

export function syntaxProblem(text: string): string | undefined {
  // Literals and placeholders are cut out first, so whatever braces, @ or | remain stand bare:
  // "{a.b} {'|'}" leaves only a space.
  const rest = text.replace(LITERAL_RE, '').replace(PLACEHOLDER_RE, '');
  if (/[{}]/.test(rest)) return "花括号只能用于 {占位符} 或 {'x'} 字面量";
  // A bare bar would make tIn take the translation for a list of plural forms, so solutions can't
  // supply plurals this way.
  if (/[@|]/.test(rest)) return "「@」「|」须写成 {'@'} / {'|'}";
  return undefined;
}

/**
 * Gives the first problem found, or undefined for a good entry. The type checks come first because
 * the later steps need strings, and the length checks keep overlong texts away from the markup
 * patterns.
 */
export function solutionDictEntryProblem(key: unknown, value: unknown): string | undefined {
  const { maxKeyLength, maxValueLength } = SOLUTION_I18N_LIMITS;
  if (typeof key !== 'string' || key === '') return 'key 必须是非空字符串';
  if (FORBIDDEN_KEYS.has(key)) return `key 不能是 ${key}`;
  if (key.length > maxKeyLength) return `key 超过 ${maxKeyLength} 字`;
  if (!containsHanText(key)) return 'key 必须是中文原文（与代码里 t() 的参数一致）';
  if (typeof value !== 'string') return '译文必须是字符串';
  if (value.trim() === '') return '译文为空';
  if (value.length > maxValueLength) return `译文超过 ${maxValueLength} 字`;
  if ([key, value].some((text) => DANGEROUS_MARKUP_RE.test(text))) {
    return '含可执行标记（script / 事件属性 / javascript: 等）';
  }
  const syntax = syntaxProblem(value);
  // Placeholders are compared only once the syntax is right, so a stray brace is reported as such
  // and not as a missing name.
  return syntax ? `译文${syntax}` : placeholderProblem(key, value);
}

function placeholderProblem(key: string, value: string): string | undefined {
  const [inKey, inValue] = [placeholdersOf(key), placeholdersOf(value)];
  // Names are compared as sets: a translation may reorder or repeat them but not drop or add one.
  // For {a}到{b} against {a} the sizes 2 and 1 already differ.
  if (inKey.size === inValue.size && [...inKey].every((name) => inValue.has(name))) return undefined;
  const shown = (names: ReadonlySet<string>) => [...names].map((name) => `{${name}}`).join('') || '无';
  return `占位符不一致（key ${shown(inKey)}，译文 ${shown(inValue)}）`;
}

const placeholdersOf = (text: string): Set<string> =>
  new Set(Array.from(text.matchAll(PLACEHOLDER_RE), (match) => match[1] ?? ''));

/**
 * Never throws for bad content: a wrong kind or too many entries gives an empty dictionary with
 * one problem, a bad entry costs only itself.
 */
export function sanitizeSolutionDict(value: unknown): CheckedDictionary {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    return { dict: {}, problems: ['词典必须是 JSON 对象（中文 key → 译文）'] };
  }
  const entries = Object.entries(value);
  const { maxEntries } = SOLUTION_I18N_LIMITS;
  if (entries.length > maxEntries) {
    return { dict: {}, problems: [`词条 ${entries.length}条，超过上限 ${maxEntries}`] };
  }
  const dict: Record<string, string> = {};
  const problems: string[] = [];
  for (const [key, translation] of entries) {
    const problem = solutionDictEntryProblem(key, translation);
    if (problem) problems.push(`「${clipMiddle(key, SHOWN_KEY_LENGTH)}」${problem}`);
    else dict[key] = translation;
  }
  return { dict, problems };
}

/** Reads one dictionary file; the caller gives its size when it knows it. */
export function parseSolutionDictText(text: string, byteLength?: number): CheckedDictionary {
  const { maxFileBytes } = SOLUTION_I18N_LIMITS;
  // Without a finite size the text is measured as UTF-8. Its length would come out too low, as a
  // Chinese character usually takes three bytes.
  const size = Number.isFinite(byteLength) ? Number(byteLength) : new TextEncoder().encode(text).length;
  if (size > maxFileBytes) {
    return { dict: {}, problems: [`文件 ${(size / MIB).toFixed(1)}MB，超过上限 ${maxFileBytes / MIB}MB`] };
  }
  try {
    // JSON.parse refuses a leading byte order mark, which some editors write.
    return sanitizeSolutionDict(JSON.parse(text.replace(/^\uFEFF/, '')));
  } catch (error) {
    return { dict: {}, problems: [`不是合法 JSON：${error instanceof Error ? error.message : error}`] };
  }
}

/** Puts an owner's dictionaries in place of all its earlier ones. */
export function setSolutionDictionaries(
  owner: string,
  dictionaries: { readonly [locale: string]: unknown },
): SolutionDictReport {
  // Other languages, and those given as null, are dropped without a problem in the report.
  const given = SOLUTION_DICT_LOCALES.filter((locale) => dictionaries[locale] != null);
  const checked = given.map((locale) => ({ locale, ...sanitizeSolutionDict(dictionaries[locale]) }));
  const kept = checked.filter(({ dict }) => Object.keys(dict).length > 0);
  // The owner's whole map is replaced, so a language missing this time is gone. When no entry
  // passes, the owner is removed and its old translations stop too.
  if (kept.length > 0) sources.set(owner, new Map(kept.map(({ locale, dict }) => [locale, dict])));
  else sources.delete(owner);
  // Has to come before the counting, which reads the new overlay to see whose entry serves.
  rebuildSolutionOverlay();

  const counts = kept.map(({ locale, dict }) => {
    const keys = Object.keys(dict);
    const shadowedByApp = keys.filter(isAppDictionaryKey).length;
    const accepted = keys.filter((key) => overlay.get(locale)?.get(key)?.owner === owner).length;
    // What is left belongs to other owners. The subtraction holds because the overlay never takes
    // an application key: 2 keys, 1 of the application and 1 accepted, leave 0. The report isn't
    // updated when another owner comes or goes later.
    return { locale, accepted, shadowedByApp, shadowedBySolution: keys.length - shadowedByApp - accepted };
  });
  // Languages with a count of zero are left out here, whereas accepted lists every kept language,
  // even with 0.
  const shadowed = (by: 'shadowedByApp' | 'shadowedBySolution') =>
    Object.fromEntries(counts.filter((count) => count[by] > 0).map((count) => [count.locale, count[by]]));
  return {
    owner,
    accepted: Object.fromEntries(counts.map(({ locale, accepted }) => [locale, accepted])),
    shadowedByApp: shadowed('shadowedByApp'),
    shadowedBySolution: shadowed('shadowedBySolution'),
    problems: checked.flatMap(({ locale, problems }) => problems.map((problem) => `${locale}: ${problem}`)),
  };
}

/**
 * An unknown owner does no harm, but the overlay is still rebuilt and the listeners are called.
 */
export function removeSolutionDictionaries(owner: string): void {
  sources.delete(owner);
  rebuildSolutionOverlay();
}

/** Calls the listener after every change; the result ends that. */
export function onSolutionOverlay(listener: () => void): () => void {
  // A listener added twice is held once, so the first of its two end functions stops it
  // altogether.
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/**
 * Builds everything anew from the sources instead of patching, so that removing one owner brings
 * back entries it had hidden. A dictionary the application registers later is considered only at
 * the next rebuild; until then tIn still asks the application first.
 */
function rebuildSolutionOverlay(): void {
  // The default sort compares code units, so the winner depends neither on the machine's language
  // nor on the order of installation.
  const owners = [...sources.keys()].sort();
  const rebuilt = new Map(
    SOLUTION_DICT_LOCALES.map((locale) => [locale as string, new Map<string, OwnedTranslation>()]),
  );
  for (const owner of owners) {
    for (const [locale, dictionary] of sources.get(owner) ?? []) {
      const translations = rebuilt.get(locale);
      for (const [key, translation] of Object.entries(dictionary)) {
        // The first owner to bring a key keeps it, which is what makes the sorted order decide.
        if (!translations?.has(key) && !isAppDictionaryKey(key)) translations?.set(key, { owner, translation });
      }
    }
  }
  overlay = rebuilt;
  // Must be installed before the listeners run, since they may translate again at once.
  setSolutionOverlay((locale, key) => rebuilt.get(locale)?.get(key)?.translation);
  for (const listener of listeners) {
    try {
      listener();
    } catch {
      // one failing listener keeps the others informed
    }
  }
}
