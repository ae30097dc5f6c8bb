// Who polishes a prompt: three who are always there, up to two experts whom the request speaks of, and a host who merges
// what they said. And what each of them is told.

import { headOf } from '../../../base/texts/clip.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type {
  Opinion,
  PromptStudioSession,
  Sections,
  StudioQuestion,
  StudioRole,
  Suggestion,
} from '../../../bridge/requests/promptStudio.ts';
import { SECTION_KEYS } from '../../../bridge/vocabulary/promptSections.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import { isPmRoleId } from '../../conversations/roles/projectManager.ts';
import { sectionLabel } from './draft.ts';

/** An employee who may join as an expert. */
export interface CatalogEntry {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly department: string;
  readonly tags: readonly string[];
  readonly systemPrompt: string;
  readonly icon?: string | undefined;
}

const MAX_EXPERTS = 2;
const EXPERT_PERSONA_MAX_CHARS = 4000;

type FixedKind = Exclude<StudioRole['kind'], 'expert'>;

/**
 * Names are keys that `fixedRole` translates when it is called, so they follow the language of
 * that moment. Personas go to the model as they stand.
 */
const fixed: Readonly<Record<FixedKind, { readonly name: string; readonly icon: string; readonly persona: string }>> = {
  analyst: {
    name: i18nKey('需求分析师'),
    icon: 'ri-search-eye-line',
    persona:
      '你是需求分析师。你看清一句话背后真正要的结果：谁来用、用在哪里、为什么现在要。你找出没说清的前提和互相矛盾的地方，把含糊的说法换成可以判断的说法。不替用户编造事实。',
  },
  engineer: {
    name: i18nKey('提示词工程师'),
    icon: 'ri-quill-pen-line',
    persona:
      '你是提示词工程师。你把要求写成 AI 能一次做对的样子：目标只有一个，步骤有先后，输入和输出的格式写明，边界和例外说清。句子短，没有空话，不重复。',
  },
  qa: {
    name: i18nKey('质检审核'),
    icon: 'ri-shield-check-line',
    persona:
      '你是质检审核。你站在收货人的位置想：怎样才算做好，怎样一眼看出没做好。你补上能逐条核对的验收标准，指出会让结果跑偏、编造或漏项的写法。',
  },
  host: {
    name: i18nKey('主持人'),
    icon: 'ri-user-star-line',
    persona:
      '你是主持人。你听完所有人的发言，把有用的合成一版更好的草稿：保留用户的原意和已有的事实，去掉重复和空话，意见冲突时选对用户最有用的一种。你不迎合，也不堆砌。',
  },
};

export const fixedRole = (kind: FixedKind): StudioRole => {
  const { name, icon } = fixed[kind];
  return { id: kind, kind, name: t(name), icon };
};
/**
 * The host isn't among them, because the merge needs the opinions of the others first.
 */
export const fixedRoles = (): readonly StudioRole[] => (['analyst', 'engineer', 'qa'] as const).map(fixedRole);
export const hostRole = (): StudioRole => fixedRole('host');

export const personaOf = (kind: FixedKind): string => fixed[kind].persona;

/**
 * The prefix keeps the id apart from those of the fixed roles, which are their kinds: an employee
 * with the id "qa" becomes "expert:qa". `roleId` keeps the id from the catalog.
 */
export const expertToRoleSpec = ({ id, name, icon }: CatalogEntry): StudioRole => ({
  id: `expert:${id}`,
  kind: 'expert',
  name,
  icon: icon || 'ri-user-line',
  roleId: id,
});

/**
 * The employee's own prompt, or the description when that is blank. The task is added after the
 * cut, so a long prompt can't push it out.
 */
export function expertPersona({ name, description, systemPrompt }: CatalogEntry): string {
  const own = headOf(systemPrompt.trim() || description.trim(), EXPERT_PERSONA_MAX_CHARS);
  const task = `你作为「${name}」领域专家参与打磨：从本领域的专业角度补齐行业常识、术语与边界条件，指出外行容易漏掉的约束与验收点。`;
  return blocks(own, task);
}

/** Of an expert who has left meanwhile. */
export const lostExpertPersona = (name: string): string => `你作为「${name}」领域专家参与打磨。`;

/** What a text speaks of: pairs of Chinese characters, and words of Latin letters. */
export function grams(words: string): ReadonlySet<string> {
  const joined = words.replace(/\s+/g, '').toLowerCase();
  // The lookahead takes up no characters, so pairs overlap: "写周报" gives "写周" and "周报". Blanks are
  // removed before, so a pair may reach across one.
  const pairs = Array.from(joined.matchAll(/(?=([\u4e00-\u9fff]{2}))/g), ([, pair = '']) => pair);
  // Taken from the text with its blanks, as the words would otherwise run together. Words under
  // three letters, such as "AI", are dropped.
  const latin = words
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((word) => word.length >= 3);
  return new Set([...pairs, ...latin]);
}

/** They stand in every text, so they tell of no field. */
const COMMON_WORDS = new Set(
  'the and for with that this from you your our are was can will have has not but all any who what how into about write make need want help please 一个 帮我 我们 一份 一下 写一 这个 需要 可以 给我 进行'.split(
    ' ',
  ),
);

/** They know a little of everything. */
const isGenericRole = ({ id }: CatalogEntry): boolean => id === GENERAL_ASSISTANT || isPmRoleId(id);

/**
 * The best match of each department, at most two in all, and none when nothing matches. With
 * scores of 7 and 6 in one department and 3 in another, those with 7 and 3 are picked.
 */
export function pickExperts(goal: string, catalog: readonly CatalogEntry[]): readonly CatalogEntry[] {
  const terms = [...grams(goal)].filter((term) => !COMMON_WORDS.has(term));
  // Sorting is stable, so entries with equal scores stay in the order of the catalog.
  const scored = catalog
    .filter((entry) => entry.id !== '' && !isGenericRole(entry))
    .map((entry) => ({ entry, score: scoreOf(entry, terms) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score);
  // A Map keeps the order of insertion, which here is that of the scores. The first of a
  // department is therefore its best.
  const byDepartment = new Map<string, CatalogEntry>();
  for (const { entry } of scored) {
    // Without a department an entry stands for itself; otherwise all such entries would share one
    // place.
    const department = entry.department || entry.id;
    if (!byDepartment.has(department)) byDepartment.set(department, entry);
  }
  return [...byDepartment.values()].slice(0, MAX_EXPERTS);
}

/**
 * A term counts once: 3 in the name, department or tags, else 1 in the id or description. If "合同"
 * is in the name and "审查" only in the description, the score is 4. Parts of words match as well,
 * so "port" is found in "report".
 */
function scoreOf({ id, name, department, tags, description }: CatalogEntry, terms: readonly string[]): number {
  const head = [name, department, ...tags].join(' ').toLowerCase();
  const body = `${id} ${description}`.toLowerCase();
  return terms.reduce((sum, term) => sum + (head.includes(term) ? 3 : body.includes(term) ? 1 : 0), 0);
}

/**
 * Both directives include this. The keys it lists have to be the section keys, as the drafts are
 * shown to the model under those.
 */
const FORMAT_RULES =
  '只回复一个 JSON 对象，前后不要有别的文字。分节的键只能是 goal、background、constraints、deliverables、acceptance。';

const polishDirective = `请从你的角色出发，打磨下面这份给 AI 用的提示词。
${FORMAT_RULES}
{"suggestions": [{"section": "分节的键，或 general", "text": "一条具体的改进意见"}], "revised": {"分节的键": "这一节改写后的全文"}, "questions": ["只有用户能回答、而且答案会改变结果的问题"]}
只改写你确实能改得更好的分节。不编造用户没说过的事实；能合理推断的写成可以修改的假设。没有问题就给空列表。`;

const hostDirective = `请把各角色的发言合成下一版提示词。
${FORMAT_RULES}
{"sections": {"goal": "…", "background": "…", "constraints": "…", "deliverables": "…", "acceptance": "…"}, "summary": "一句话说明这一版好在哪里", "changes": ["改动"], "questions": ["必须由用户回答的问题"]}
五节都写全文，没有内容的一节给空字符串。保留用户的原意和用户补充过的信息。能靠合理假设往下走的就不要提问；最多三个问题。`;

/**
 * Empty parts vanish together with their blank line, which is why the renderers below return ''
 * when they have nothing to say.
 */
const blocks = (...all: readonly string[]): string => all.filter(Boolean).join('\n\n');
const bullet = ({ section, text }: Suggestion) => `- (${section}) ${text}`;

/**
 * Each section carries its key beside the translated label, so the model sees the key it has to
 * answer with. An empty one is marked, not left out.
 */
export const renderSectionsBlock = (sections: Sections): string =>
  SECTION_KEYS.map((key) => `[${key}] ${sectionLabel(key)}\n${sections[key] || '（空）'}`).join('\n');

/**
 * Questions that are open or answered with blanks are left out.
 */
export function renderAnswersBlock(questions: readonly StudioQuestion[]): string {
  const answered = questions.filter(({ answer }) => answer?.trim());
  if (answered.length === 0) return '';
  return ['【用户已补充的信息】', ...answered.map(({ text, answer }) => `Q: ${text}\nA: ${answer?.trim()}`)].join('\n');
}

/**
 * For the roles that speak later in the round. It is kept short, with five suggestions from each
 * and rewritten sections cut by `headOf` at 400, whereas the host gets everything in full.
 */
export function renderPriorOpinions(opinions: readonly Opinion[]): string {
  // An opinion that isn't done, or has neither suggestions nor rewritten sections, would leave a
  // bare heading.
  const said = opinions.filter(
    ({ status, suggestions, revised }) =>
      status === 'done' && (suggestions.length > 0 || Object.keys(revised).length > 0),
  );
  if (said.length === 0) return '';
  const parts = said.map(({ role, suggestions, revised }) => {
    const rewritten = Object.entries(revised).map(([key, text]) => `- ${key}: ${headOf(text, 400)}`);
    const lines = [`## ${role.name}`, ...suggestions.slice(0, 5).map(bullet)];
    return [...lines, ...(rewritten.length > 0 ? ['改写：', ...rewritten] : [])].join('\n');
  });
  return `【本轮前面角色已给出的意见（避免重复，可补充或反对）】\n${parts.join('\n\n')}`;
}

/**
 * What both prompts are built from. `opinions` may still be empty, as it is for whoever speaks
 * first.
 */
export interface RoundSoFar {
  readonly session: Pick<PromptStudioSession, 'goal' | 'questions'>;
  readonly round: number;
  /** Before the round. */
  readonly sections: Sections;
  readonly opinions: readonly Opinion[];
}

export const buildRolePrompt = ({ session, round, sections, opinions }: RoundSoFar): string =>
  blocks(
    polishDirective,
    `【用户原话】\n${session.goal.trim()}`,
    `【当前草稿（第 ${round} 轮）】\n${renderSectionsBlock(sections)}`,
    renderAnswersBlock(session.questions),
    renderPriorOpinions(opinions),
  );

/**
 * Differs from a role's prompt in its directive and in how opinions are shown: each one that is
 * done appears, with its questions, and with a remark where it has no suggestions or rewrote
 * nothing.
 */
export function buildHostPrompt({ session, round, sections, opinions }: RoundSoFar): string {
  const parts = opinions
    .filter(({ status }) => status === 'done')
    .map(({ role, suggestions, revised, questions }) => {
      const rewritten = Object.entries(revised).map(([key, text]) => `[${key}]\n${text}`);
      return [
        `## ${role.name}`,
        '建议：',
        ...(suggestions.length > 0 ? suggestions.map(bullet) : ['（无建议）']),
        '改写：',
        ...(rewritten.length > 0 ? rewritten : ['（未改写）']),
        ...(questions.length > 0 ? ['提问：', ...questions.map((question) => `- ${question}`)] : []),
      ].join('\n');
    });
  // When no role got through, the host is still given a task: small improvements on the last
  // draft.
  const said = parts.length > 0 ? parts.join('\n\n') : '（本轮没有角色成功发言，请在上一版基础上做最小改进）';
  return blocks(
    hostDirective,
    `【用户原话】\n${session.goal.trim()}`,
    `【上一版（第 ${round} 轮前）】\n${renderSectionsBlock(sections)}`,
    renderAnswersBlock(session.questions),
    `【各角色本轮发言】\n${said}`,
  );
}
