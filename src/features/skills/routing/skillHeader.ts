// What the `SKILL.md` of a skill says in its header.

import { open } from 'node:fs/promises';
import { parseSkillFrontmatter } from '../../../base/documents/frontMatter.ts';
import { skillMetadataFromFrontmatter } from '../../../base/documents/skillMetadata.ts';
import { isUserNamedOnly } from './templates.ts';

const HEADER_CHARS = 8000;
/** Of the longest characters. */
const HEADER_BYTES = HEADER_CHARS * 3;

export interface SkillMdHeader {
  readonly name: string;
  readonly description: string;
  /** It is only used when people name it. */
  readonly userNamedOnly: boolean;
}

/** Nothing when the file can't be read or the skill has no name. */
export async function readSkillMdFrontmatter(path: string, fallbackName: string): Promise<SkillMdHeader | undefined> {
  const text = await firstChars(path);
  if (text === undefined) return undefined;
  const header = parseSkillFrontmatter(text);
  const { name, description } = skillMetadataFromFrontmatter(header, fallbackName);
  if (name.trim() === '') return undefined;
  return {
    name: name.trim(),
    description: description.trim(),
    userNamedOnly: isUserNamedOnly(header),
  };
}

/** A `SKILL.md` may be megabytes long. */
async function firstChars(path: string): Promise<string | undefined> {
  try {
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0);
    return buffer.toString('utf8', 0, bytesRead).slice(0, HEADER_CHARS);
  } catch {
    return undefined;
  }
}
