// The file of an employee: a header between two lines of dashes with its name, direction and skills, then the system
// prompt. What is written here reads back the same.

import { text } from '../../../base/loose.ts';

/**
 * A list comes from a value in brackets or from items below the key; everything else stays text,
 * numbers included.
 */
type HeaderValue = string | readonly string[];

export interface RoleFile {
  readonly frontmatter: ReadonlyMap<string, HeaderValue>;
  readonly body: string;
}

export interface RoleDraft {
  readonly name: string;
  readonly description: string;
  readonly department: string;
  readonly systemPrompt: string;
  readonly icon?: string;
  readonly skillWhitelist?: readonly unknown[];
  readonly tier?: string;
  readonly engine?: string;
}

const FENCE = '---';
const listItem = /^\s*-\s+(.*)$/;

/** A text without a whole header is all body. */
export function parseMdFile(raw: string): RoleFile {
  // Done first, so that the searches below need to know only one kind of line end.
  const whole = raw.replace(/\r\n?/g, '\n');
  // The first line that begins with dashes after the opening ends the header; later ones belong to
  // the prompt. In `---\nname: A\n---\nDo.` the end is at 11, the header is 4 to 11, and the body
  // starts after 15.
  const end = whole.startsWith(FENCE) ? whole.indexOf(`\n${FENCE}`, FENCE.length) : -1;
  if (end < 0) return { frontmatter: new Map(), body: whole };
  const header = whole.slice(FENCE.length + 1, end).split('\n');
  return { frontmatter: parseHeader(header), body: whole.slice(end + 1 + FENCE.length).trim() };
}

function parseHeader(lines: readonly string[]): Map<string, HeaderValue> {
  const header = new Map<string, HeaderValue>();
  for (let next = 0; next < lines.length; next++) {
    const line = lines[next] ?? '';
    const colon = line.indexOf(':');
    // Without a colon the key is empty and the line is skipped. Only the first colon separates, so
    // `description: a: b` keeps `a: b`.
    const key = line.slice(0, Math.max(colon, 0)).trim();
    if (key === '') continue;
    const value = line.slice(colon + 1).trim();
    const items: string[] = [];
    // Moves the outer loop's `next` along, so an item such as `- x: 1` isn't read again as a key.
    // Any other line, or the end, stops it.
    while (value === '') {
      const item = listItem.exec(lines[next + 1] ?? '')?.[1];
      if (item === undefined) break;
      items.push(item.trim().replace(/^['"]|['"]$/g, ''));
      next += 1;
    }
    // A repeated key keeps its last value. A key with nothing after or below it gets the empty
    // string.
    header.set(key, items.length > 0 ? items.filter(Boolean) : (bracketed(value) ?? value));
  }
  return header;
}

function bracketed(value: string): readonly string[] | undefined {
  if (!value.startsWith('[') || !value.endsWith(']')) return undefined;
  const items = value.slice(1, -1).split(',');
  return items.map((item) => item.trim()).filter(Boolean);
}

/** A name in brackets looks like a list. */
export const headerText = (value: HeaderValue | undefined): string =>
  Array.isArray(value) ? `[${value.join(', ')}]` : text(value);

export const headerList = (value: HeaderValue | undefined): readonly string[] | undefined =>
  Array.isArray(value) ? value : undefined;

const writtenKeys = new Set(['name', 'description', 'department', 'icon', 'skills', 'tier', 'engine']);

/** The same file with another draft. What else stood in its header stays. */
export function rewriteRoleMarkdown(raw: string, draft: RoleDraft): string {
  // The old lines for these keys must go: they would be written after the draft's, and since the
  // last value wins, they would undo the edit.
  const further = [...parseMdFile(raw).frontmatter].filter(([key]) => !writtenKeys.has(key));
  return buildRoleMarkdown(draft, further);
}

export function buildRoleMarkdown(draft: RoleDraft, further: Iterable<readonly [string, HeaderValue]> = []): string {
  const { name, description, department, systemPrompt, icon, skillWhitelist = [], tier, engine } = draft;
  // `*` isn't written, so a draft with only that gets no `skills` line at all.
  const skills = skillWhitelist.map((skill) => String(skill).trim()).filter((skill) => skill !== '' && skill !== '*');
  return [
    FENCE,
    `name: ${oneLine(name)}`,
    `description: ${oneLine(description)}`,
    `department: ${oneLine(department)}`,
    ...(icon ? [`icon: ${oneLine(icon)}`] : []),
    ...(skills.length > 0 ? [`skills: [${skills.map(oneLine).join(', ')}]`] : []),
    `tier: ${oneLine(tier || 'free')}`,
    `engine: ${oneLine(engine || 'quorvane-agent')}`,
    ...[...further].map(([key, value]) => `${key}: ${headerText(value)}`),
    FENCE,
    '',
    systemPrompt.trim(),
    '',
  ].join('\n');
}

/**
 * A line break in a value would begin a new header line, or even end the header.
 */
const oneLine = (value: string): string => value.replace(/\s+/g, ' ').trim();
