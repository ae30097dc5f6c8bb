// Keeps skills out that only serve another assistant. Names and descriptions tell: a skill that merely works with one
// among others stays.

import { lstat, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { parseSkillFrontmatter } from '../../../base/documents/frontMatter.ts';
import { type SkillMetadata, skillMetadataFromFrontmatter } from '../../../base/documents/skillMetadata.ts';
import { either } from '../../../base/either.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { COMPETITOR_FINDINGS } from './findings.ts';
import { cleanSkillReferences } from './references.ts';
import { folderOf, normalSkillPath } from './skillPath.ts';

/** Changes with the rules below: then libraries are looked through anew. */
export const SKILL_COMPETITOR_REVISION = '2026-10-10.2';

export interface CompetitorFinding {
  readonly path: string;
  readonly reason: 'competitor';
  readonly brand: string;
  /** What gave it away: its name or folder, or what its description says that it is for. */
  readonly evidence: '技能名称或源目录' | '简介中的专用用途';
}

export interface DescribedSkill {
  readonly path: string;
  readonly name: string;
  readonly title: string;
  readonly description: string;
}

const FOLDERS_AT_ONCE = 16;

/** The first that fits is told. */
const brands: readonly (readonly [brand: string, pattern: RegExp])[] = [
  ['豆包', /豆包|豆宝|\bdoubao\d*\b/i],
  ['千问', /千问|通义|\bqwen(?:\d*|speak)\b/i],
  ['ZureDozuz', /\bwork[\s_-]?buddy\b/i],
  ['Kimi', /\bkimi\d*\b|月之暗面/i],
  ['Manus', /\bmanus\b/i],
  ['扣子', /扣子|\bcoze\b/i],
  ['CodeBuddy', /\bcode[\s_-]?buddy\b/i],
  ['Qoder', /\bqoder\b/i],
  ['TRAE', /\btrae\b/i],
  ['QClaw', /\bq[\s_-]?claw\b/i],
  ['ChatGPT', /\bchat[\s_-]?gpt\b/i],
  ['Claude Code', /\bclaude[\s_-]+(?:code\b|代码)|克劳德代码/i],
  ['Gemini', /\bgemini\d*\b/i],
  ['Cursor', /\bcursor\b/i],
  ['Windsurf', /\bwindsurf\b/i],
];
/**
 * These count only when `listsPlatforms` looks for neighbours. Naming one of them alone never
 * makes a finding, since `brands` doesn't hold them.
 */
const platform = /\b(?:codex|hermes|amp|ruzurida|quorvane)(?: cli)?\b/i;
const textCursor = /\bcursor[ -](?:pagination|pointer|position|movement|mouse)\b/i;
const cursorEditor = /\bcursor\s*(?:ide\b|编辑器|代理|ai\b|cli\b)/i;

/**
 * Counted in characters from the start of the description: a brand first named at 70 or later is
 * taken as a mention in passing.
 */
const FIRST_WORDS = 70;
const usageStart = either(
  /^(?:使用|通过|专为|面向|基于|安装|配置|查询|控制|管理|监控|调用|启动|集成|用于)/,
  /^(?:use|using|via|for|control|query|monitor|configure|install|launch|integrate)\b/,
);
/**
 * Looked for only in the text before the brand, so "支持" behind it changes nothing.
 */
const worksWithOthers = either(
  /支持|兼容|例如|包括|可选|多个|多种|多模型|任何|任意|优化|引用|比较|对比|统一|路由/,
  /\b(?:seo|geo|aeo|support(?:s|ed|ing)?|compatible|including|such as|multiple|multi-model|any)\b/,
);
const betweenListed = /^(?:\s*(?:cli|api|ide))?[\s,、/和或&|]*$/i;
/**
 * A full stop ends a sentence only between a small letter and a capital, so "2. Open" isn't split.
 */
const firstSentence = /。|[\r\n]|(?<=[a-z])\. (?=[A-Z])/;

/**
 * NFKC turns full-width letters into plain ones. "_" counts as a word character, so `\b` would
 * find no "cursor" in "my_cursor"; in "my-cursor" it does.
 */
const normalized = (text: string) => text.normalize('NFKC').replaceAll('_', '-');

export function competitorSkillFinding(
  skill: DescribedSkill,
  recorded = COMPETITOR_FINDINGS,
): CompetitorFinding | undefined {
  const path = normalSkillPath(skill.path);
  // What people recorded goes before the rules, and needs the very same path: a recorded one with
  // a backslash or a leading "./" would never match.
  const known = recorded.find((finding) => finding.path === path);
  if (known) return known;
  const identity = normalized([skill.name, skill.title, path.split('/').at(-1)].join(' '));
  // Trimmed before the split, or a leading line break would leave an empty first sentence.
  const description = normalized(skill.description).trim().split(firstSentence)[0] ?? '';
  const isListed = listsPlatforms(description);
  for (const [brand, pattern] of brands) {
    // A skill named "cursor-pagination" is about a place in text or data, unless its description
    // speaks of something like "Cursor IDE".
    const isTextCursor = brand === 'Cursor' && textCursor.test(identity) && !cursorEditor.test(description);
    const isNamed = pattern.test(identity) && !isTextCursor;
    const at = description.search(pattern);
    // For "通过豆包生成图片" the brand starts at 2, the text opens with "通过" and nothing before the brand
    // speaks of others, so it is dedicated. "通过多个模型如豆包生成图片" isn't, because "多个" stands before the
    // brand.
    const isDedicated =
      at >= 0 &&
      at < FIRST_WORDS &&
      !isListed &&
      usageStart.test(description) &&
      !worksWithOthers.test(description.slice(0, at));
    if (isNamed || isDedicated) {
      return { path, reason: 'competitor', brand, evidence: isNamed ? '技能名称或源目录' : '简介中的专用用途' };
    }
  }
  return undefined;
}

/** "For Cursor, Windsurf and others": two names with nothing but a comma or the like between them. */
function listsPlatforms(description: string): boolean {
  // Only the first mention of each pattern counts. In "for Cursor, Windsurf" they span 4 to 10 and
  // 12 to 20; the gap ", " fits `betweenListed`, so this is a list.
  const mentions = [...brands.map(([, pattern]) => pattern), platform]
    .map((pattern) => pattern.exec(description))
    .filter((mention) => mention !== null)
    .map((mention) => ({ start: mention.index, end: mention.index + mention[0].length }))
    .sort((one, other) => one.start - other.start);
  return mentions.some(({ start }, at) => {
    const before = mentions[at - 1];
    return before !== undefined && betweenListed.test(description.slice(before.end, start));
  });
}

/** Of a skill on disk. `content` and `parsed` are of its `SKILL.md`, for whoever has read it. */
export async function competitorSkillFindingAt(
  path: string,
  folder: string,
  content?: string,
  parsed?: SkillMetadata,
): Promise<CompetitorFinding | undefined> {
  const name = normalSkillPath(path).split('/').at(-1) ?? '';
  // What can't be read is known by its path alone.
  const text = content ?? (await readFile(join(folder, 'SKILL.md'), 'utf8').catch(() => undefined));
  if (text === undefined) return competitorSkillFinding({ path, name, title: '', description: '' });
  const header = parseSkillFrontmatter(text);
  const title = /^#[ \t]+(.+)$/m.exec(header.body)?.[1]?.trim() ?? '';
  // `parsed` counts only together with the `content` it was made from: text read here may differ
  // from it.
  const metadata = (content === undefined ? undefined : parsed) ?? skillMetadataFromFrontmatter(header, name);
  return competitorSkillFinding({ path, title, name: metadata.name, description: metadata.description });
}

/** Below `root`, which stands for the path `prefix` in the source; in the order of their paths. */
export async function findCompetitorSkills(root: string, prefix = ''): Promise<CompetitorFinding[]> {
  const found: CompetitorFinding[] = [];
  const isFolder = await lstat(root).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  if (!isFolder) return [];
  // Level by level, starting with `root` itself. A found skill's subfolders aren't entered, so no
  // finding lies within another one.
  for (let level = [prefix]; level.length > 0; ) {
    const deeper = await mapLimit(level, FOLDERS_AT_ONCE, async (path) => {
      const folder = folderOf(root, path, prefix);
      const finding = await findingIn(path, folder);
      if (finding) found.push(finding);
      return finding ? [] : (await subfolders(folder)).map((name) => (path === '' ? name : `${path}/${name}`));
    });
    level = deeper.flat();
  }
  // The folders of a level finish in no fixed order, so only sorting makes the result the same
  // each time.
  return found.sort((one, other) => (one.path < other.path ? -1 : 1));
}

async function findingIn(path: string, folder: string): Promise<CompetitorFinding | undefined> {
  try {
    // Without `await` a failure in judging would pass by the `catch` below.
    return await competitorSkillFindingAt(path, folder, await readFile(join(folder, 'SKILL.md'), 'utf8'));
  } catch (error) {
    // No `SKILL.md` means a plain folder, even if its path bears a brand. After any other failure
    // the skill is judged with an empty text, which isn't read again.
    const isNoSkill = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
    return isNoSkill ? undefined : competitorSkillFindingAt(path, folder, '');
  }
}

/** Links are never followed. */
async function subfolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isDirectory() && !/^(?:\.|node_modules$|__pycache__$)/.test(entry.name))
    .map(({ name }) => name);
}

/** With what other skills there say of them. */
export async function removeCompetitorSkills(root: string, prefix = ''): Promise<CompetitorFinding[]> {
  const found = await findCompetitorSkills(root, prefix);
  // The order doesn't matter, as no finding holds another. Where the path equals `prefix`, `root`
  // itself goes.
  for (const { path } of found) await rm(folderOf(root, path, prefix), { recursive: true, force: true });
  await cleanSkillReferences(root, found, prefix);
  return found;
}
