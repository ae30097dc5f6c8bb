// Somebody says who is to do it, by name or by department: 让财务帮我算一下利润, "ask finance and legal whether we may sign this",
// "@Copywriter …". Whoever tells what was done, or what not to do, names nobody.

import { literally } from '../../../../base/literally.ts';
import { localeForms } from '../../../../base/texts/translate.ts';
import type { LoadedRole } from '../../roles/catalogue.ts';
import { colleagueNames } from '../../roles/departments.ts';
import { isPmRoleId } from '../../roles/projectManager.ts';
import { AT_CLAUSE_START, asWritten, EMPTY_MARKS, HAN, NEGATED, POLITE, pattern, whole } from './matchWords.ts';

const MARK = String.raw`\uE000\d+\uE001`;
const AND = String.raw`\s*(?:和|与|跟|及|以及|、|,|，|،|&|و|${whole('and|và|dan|with')})+\s*`;
const ARTICLE = `(?:${whole('the|our|my|bộ phận|phòng|bên|anh|chị|jabatan|bahagian|pihak|قسم|فريق|إدارة')}\\s*)?`;
const BEHIND = `(?:\\s*(?:部门?|组|那边|同事|团队|都|一起|两位|几位|${whole('team|department|people|colleagues|both')}))*`;
const ONE = `${ARTICLE}${MARK}${BEHIND}`;
const LIST = `${ONE}(?:${AND}${ONE})*`;
const THEY_DO = whole(
  'help|look|check|review|write|prepare|discuss|draft|make|put|plan|work|tell|find|calculate|create|explain|sort|handle',
  'come|compare|answer|confirm|approve|suggest|list',
);
/** Who is asked, between the verb and what they are asked. */
const ASKED = new RegExp(
  pattern(
    `(?:让|请|找|叫|麻烦|交给)\\s*${LIST}\\s*(?=[来帮给替看审算写查做核评把对说讨商聊分准拟起整处出能可是我这])`,
    `(?:问问?|咨询一?下?)\\s*${LIST}\\s*(?=\\S)`,
    `${whole('ask|let|have|get|tell')}\\s+${LIST}\\s+(?=${THEY_DO}|${whole('to|whether|if|what|how|about|for|which|when|why|can')})`,
    `${whole('can|could|would')}\\s+${LIST}\\s+(?=${THEY_DO})`,
    `${whole('(?:check|talk|speak) (?:with|to)|consult')}\\s+${LIST}\\s+(?=\\S)`,
    `${LIST}\\s*(?:能不能|可不可以|可以|能)\\s*(?=帮)`,
    `${whole('اسأل|اطلب من|استشر|دع|خل|hỏi|nhờ|bảo|yêu cầu|để|tanya|minta|suruh|biar')}\\s+${LIST}\\s+(?=\\S)`,
  ).source,
  'giu',
);
const MENTION = new RegExp(`(?<![\\p{L}\\p{N}._%+-])[@＠]\\s?${MARK}`, 'gu');
const MARKS = /\uE000(\d+)\uE001/g;

/** Their ids, in the order in which they are named; none when nothing is left for them to do. */
export function namedExperts(input: string, roles: readonly LoadedRole[]): readonly string[] {
  const { idByName, anyName } = namesOf(roles);
  const ids = [...new Set(idByName.values())];
  // Arabic writes its "and" in one with the next word.
  const marked = asWritten(input)
    .replace(/(?<!\p{L})و(?=ال)/gu, 'و ')
    .replace(anyName, (name) => `\uE000${ids.indexOf(idByName.get(name.toLowerCase()) ?? '')}\uE001`);
  const taken = new Set<string>();
  const take = (said: string) => {
    for (const [, at] of said.matchAll(MARKS)) taken.add(ids[Number(at)] ?? '');
    return ' ';
  };
  const rest = marked
    .replace(MENTION, (mention, index: number) => (NEGATED.test(marked.slice(0, index)) ? mention : take(mention)))
    .replace(ASKED, (asked, index: number, text: string) => {
      const before = text.slice(0, index);
      return AT_CLAUSE_START.test(before) && !NEGATED.test(before) ? take(asked) : asked;
    })
    .replace(POLITE, '')
    .replace(EMPTY_MARKS, '');
  return rest.length < 2 ? [] : [...taken];
}

interface Names {
  /** In lower case. */
  readonly idByName: ReadonlyMap<string, string>;
  readonly anyName: RegExp;
}

/** Of the employees who were there last time: gathering them takes longer than reading a sentence. */
let latest: (Names & { readonly key: string }) | undefined;

function namesOf(roles: readonly LoadedRole[]): Names {
  const key = roles.map(({ id, name }) => `${id} ${name}`).join('\n');
  if (latest?.key !== key) latest = { key, ...gatherNames(roles.filter(({ id }) => !isPmRoleId(id))) };
  return latest;
}

function gatherNames(roles: readonly LoadedRole[]): Names {
  const own = roles.flatMap(({ id, name, source }) =>
    (source === 'custom' ? [name] : localeForms(name)).map((form) => [form, id] as const),
  );
  const byDepartment = roles.flatMap(({ id, department }) =>
    colleagueNames(department).map((name) => [name, id] as const),
  );
  const idByName = new Map<string, string>();
  for (const [name, id] of [...own, ...byDepartment]) {
    const written = asWritten(name).toLowerCase();
    if (written.length > 1 && !idByName.has(written)) idByName.set(written, id);
  }
  const names = [...idByName.keys()].sort((one, other) => other.length - one.length);
  const forms = names.map((name) => (HAN.test(name) ? literally(name) : whole(literally(name))));
  return { idByName, anyName: new RegExp(forms.join('|') || '(?!)', 'giu') };
}
