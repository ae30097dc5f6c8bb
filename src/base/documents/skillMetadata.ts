// What a skill is called, what it is for and which version it has: from its header, or else from what its text says.

import { parseSkillFrontmatter, type SkillFrontmatter } from './frontMatter.ts';
import { bodyDescription, capDescription, legacyBodyLine, validSkillDescription } from './skillSummary.ts';

export interface SkillMetadata {
  readonly name: string;
  readonly description: string;
  readonly version: string;
}

/**
 * Given when neither the header nor its metadata has a version.
 */
const FIRST_VERSION = '1.0.0';

/**
 * A line "key: value" below metadata. The list of them is flat; which key belongs to which follows
 * from order and indent alone.
 */
interface Child {
  readonly indent: number;
  readonly key: string;
  /**
   * Empty when nothing usable stands on the line, which makes the key a possible parent of deeper
   * ones.
   */
  readonly value: string;
}

/** `fallbackName` is as a rule the name of the skill's folder. */
export const readSkillMetadata = (text: string, fallbackName: string): SkillMetadata =>
  skillMetadataFromFrontmatter(parseSkillFrontmatter(text), fallbackName);

export function skillMetadataFromFrontmatter(
  { fields, body, block }: SkillFrontmatter,
  fallbackName: string,
): SkillMetadata {
  const [name, description, summary] = ['name', 'description', 'summary'].map((key) => {
    const value = fields.get(key);
    return validSkillDescription(value) ? value : undefined;
  });
  // A description from the header is taken at full length; a summary or words from the body are
  // capped. The body is asked last, and its plain first line only if no paragraph will do.
  return {
    name: name ?? fallbackName,
    description:
      description ??
      (summary === undefined ? undefined : capDescription(summary)) ??
      (bodyDescription(body) || legacyBodyLine(body)),
    version: fields.get('version') || metadataVersion(block) || FIRST_VERSION,
  };
}

/** The version below `metadata`, or below one of its keys. */
export function metadataVersion(block: string): string {
  const lines = block.split('\n');
  // Only an unindented key with nothing but a comment behind it counts, so "metadata: {version:
  // 1}" isn't searched.
  const head = lines.findIndex((line) => /^metadata[ \t]*:(?:\s*|\s+#.*)$/.test(line));
  if (head < 0) return '';
  const children = childrenBelow(lines.slice(head + 1));
  // The first child sets the indent of the direct children; keys at other indents are not taken
  // for direct ones.
  const base = children[0]?.indent;
  const own = children.filter(({ indent }) => indent === base);
  const declared = own.find(({ key, value }) => key === 'version' && value !== '');
  if (declared) return declared.value;
  for (const parent of own.filter(({ value }) => value === '')) {
    const below = children.slice(children.indexOf(parent) + 1);
    // The keys of a parent end at the first one indented no deeper than it. With -1 there is none,
    // and all the rest belongs to it.
    const end = below.findIndex(({ indent }) => indent <= parent.indent);
    const deeper = end < 0 ? below : below.slice(0, end);
    const version = deeper.find(({ indent, key }) => indent === deeper[0]?.indent && key === 'version');
    if (version?.value) return version.value;
  }
  return '';
}

function childrenBelow(lines: readonly string[]): Child[] {
  const children: Child[] = [];
  for (const line of lines) {
    // This has to come before the test for an indent: blank lines and unindented comments would
    // otherwise end the block.
    if (/^\s*(?:#|$)/.test(line)) continue;
    if (!/^[ \t]/.test(line)) break;
    const [, indent = '', key, value = ''] = /^([ \t]+)([A-Za-z0-9_-]+)[ \t]*:(?=\s|$)(.*)$/.exec(line) ?? [];
    if (key !== undefined) children.push({ indent: indent.length, key, value: scalarOf(value) });
  }
  return children;
}

function scalarOf(value: string): string {
  const scalar = value.replace(/(?:^|\s)#.*$/, '').trim();
  // Block texts, lists and objects written on the line count as no value.
  if (/^[|>[{]/.test(scalar)) return '';
  return /^(["'])(.*)\1$/.exec(scalar)?.[2] ?? scalar;
}
