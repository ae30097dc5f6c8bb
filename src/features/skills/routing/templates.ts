// Some skills are templates for producing content, such as a poster in a certain style. Nobody wants one chosen by itself:
// people name them. A line in the header of their `SKILL.md` tells agents so.

import type { SkillFrontmatter } from '../../../base/documents/frontMatter.ts';
import { literally } from '../../../base/literally.ts';

/** Changes with the rules below: then libraries are built anew. */
export const TEMPLATE_RULES_REVISION = '2026-12-30.1';

export interface TemplateCandidate {
  readonly name: string;
  readonly path?: string;
  readonly category?: string;
  readonly title?: string;
  readonly summary?: string;
  readonly description?: string;
}

const USER_NAMED_ONLY = 'disable-model-invocation: true';
const DESCRIPTION_LENGTH = 1500;

const templateCategories = new Set(['templates', 'image-templates', 'poster-templates', 'video-templates', 'styles']);
const templateTokens = wordRegex(['template', 'templates', 'poster', 'wallpaper']);
/** These work on templates; they aren't one. */
const otherTokens = wordRegex(['engine', 'manager', 'checker', 'guide', 'lint', 'editor', 'builder', 'code', 'css']);
const templatePhrases = wordRegex([
  ...['生成模板', '风格模板', '海报模板', '提示词模板', '出图模板', '视频模板', '套用模板'],
  ...['prompt template', 'image template', 'poster template', 'video template', 'style template'],
]);

export function isGenerationTemplateSkill(skill: TemplateCandidate): boolean {
  const { name, path = '', category, title = '', summary = '', description = '' } = skill;
  const segments = path.split('/').filter(Boolean);
  if ([category ?? segments.at(-2) ?? '', ...segments].some((each) => templateCategories.has(each.toLowerCase()))) {
    return true;
  }
  const tokens = name.replace(/(?<=[a-z])(?=[A-Z])|[^\p{L}\p{N}]+/gu, '-');
  if (otherTokens.test(tokens)) return false;
  const text = [title, summary, description.slice(0, DESCRIPTION_LENGTH)].join('\n');
  return templateTokens.test(tokens) || templatePhrases.test(text);
}

/** Latin words count only whole. */
export function wordRegex(words: readonly string[]): RegExp {
  const patterns = words.map((word) =>
    /^[a-z]/i.test(word) ? `(?<![a-z0-9])${literally(word)}(?![a-z0-9])` : literally(word),
  );
  return new RegExp(patterns.join('|'), 'i');
}

/** As the header of its `SKILL.md` says it. */
export const isUserNamedOnly = ({ fields }: Pick<SkillFrontmatter, 'fields'>): boolean =>
  /^(?:true|yes|on|1)$/i.test(fields.get('disable-model-invocation') ?? '');

const header = /^(\ufeff?---[ \t]*\r?\n)([\s\S]*?\r?\n)?---[ \t]*(?:\r?\n|$)/;
const mark = /^disable-model-invocation[ \t]*:(.*)$/m;

/** The text with the line that only people choose this skill; nothing when it has that already. */
export function withUserNamedOnly(text: string): string | undefined {
  const newLine = text.includes('\r\n') ? '\r\n' : '\n';
  const [whole, fence = '', block = ''] = header.exec(text) ?? [];
  if (whole === undefined) {
    const [bom, rest] = text.startsWith('\ufeff') ? ['\ufeff', text.slice(1)] : ['', text];
    return `${bom}${['---', USER_NAMED_ONLY, '---', rest].join(newLine)}`;
  }
  const value = mark.exec(block)?.[1];
  if (value !== undefined && /^\s*(["']?)(?:true|yes|on|1)\1\s*$/i.test(value)) return undefined;
  const rest = text.slice(fence.length);
  if (value === undefined) return `${fence}${USER_NAMED_ONLY}${newLine}${rest}`;
  return fence + rest.replace(mark, USER_NAMED_ONLY);
}
