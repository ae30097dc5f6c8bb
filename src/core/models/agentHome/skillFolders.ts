// The folders from which the agent loads skills, `skills.external_dirs`. Long paths in it get broken over several lines by
// other programs, which makes the whole file unreadable: that is mended here.

import { join, resolve } from 'node:path';
import { list, record } from '../../../base/loose.ts';
import { detectEol, parseSettings, yamlProblem } from '../../../base/settingsText/yamlText.ts';
import {
  fileStamp,
  isConfigError,
  readQuorvaneConfigDocument,
  repairAgentConfigText,
  sectionOf,
  updateAgentConfig,
} from './configFile.ts';

export interface SkillFolderAdded {
  readonly changed: boolean;
  /** The settings are damaged beyond what can be mended here. */
  readonly unparseable?: true;
}

export function ensureQuorvaneSkillsExternalDir(home: string, folder: string): SkillFolderAdded {
  if (!readQuorvaneConfigDocument(home)) repairQuorvaneSkillsExternalDirs(home);
  try {
    const changed = updateAgentConfig(home, (settings) => {
      const folders = textsIn(record(settings.skills).external_dirs);
      if (folders.some((known) => isSameFolder(known, folder))) return;
      sectionOf(settings, 'skills').external_dirs = [...folders, folder];
    });
    return { changed };
  } catch (error) {
    if (isConfigError(error, 'corrupt')) return { changed: false, unparseable: true };
    throw error;
  }
}

/** Only touches a file that can't be read; `backup` is where the old one lies then. */
export function repairQuorvaneSkillsExternalDirs(home: string): {
  readonly repaired: boolean;
  readonly backup?: string;
} {
  const { written, backup } = repairAgentConfigText(
    home,
    (text) => (yamlProblem(text) ? repairSkillsExternalDirsContent(text) : undefined),
    () => join(home, 'backups', `config.yaml.corrupt-${fileStamp()}`),
  );
  return { repaired: written, ...(backup && { backup }) };
}

/** The text with every path on a line of its own; nothing when that doesn't make it readable. */
export function repairSkillsExternalDirsContent(text: string): string | undefined {
  const lines = text.split(/\r?\n/);
  const skills = lines.findIndex((line) => /^skills\s*:/.test(line));
  const nextSection = lines.findIndex((line, at) => at > skills && /^[^\s#-]/.test(line));
  const head = lines.findIndex((line, at) => at > skills && /^ {2}external_dirs:\s*$/.test(line));
  if (skills < 0 || head < 0 || (nextSection >= 0 && head > nextSection)) return undefined;
  const afterList = lines.findIndex((line, at) => at > head && !/^( {4}-| {6,}\S)/.test(line));
  const end = afterList < 0 ? lines.length : afterList;
  const folders = joinedPaths(lines.slice(head + 1, end));
  if (!folders || folders.length === 0) return undefined;
  const items = folders.map((folder) => `    - '${folder.replaceAll("'", "''")}'`);
  const repaired = [...lines.slice(0, head + 1), ...items, ...lines.slice(end)].join(detectEol(text));
  try {
    parseSettings(repaired, { uniqueKeys: false });
    return repaired;
  } catch {
    return undefined;
  }
}

/** Each folder once; nothing when a line belongs to no path. */
function joinedPaths(lines: readonly string[]): string[] | undefined {
  const paths: string[] = [];
  let isOpen = false;
  for (const line of lines) {
    const item = /^ {4}-(.*)$/.exec(line)?.[1]?.trim();
    if (item === undefined) {
      if (!isOpen) return undefined;
      paths.push(`${paths.pop()} ${line.trim()}`);
      continue;
    }
    const path = unquoted(item);
    if (path === undefined) return undefined;
    paths.push(path);
    isOpen = path === item;
  }
  return paths.filter(
    (path, at) => path !== '' && paths.findIndex((other) => other !== '' && isSameFolder(other, path)) === at,
  );
}

function unquoted(item: string): string | undefined {
  const [, single] = /^'(.*)'$/.exec(item) ?? [];
  if (single !== undefined) return single.replaceAll("''", "'");
  if (!item.startsWith('"')) return item;
  try {
    return String(JSON.parse(item));
  } catch {
    return undefined;
  }
}

const textsIn = (value: unknown) => list(value).filter((entry) => typeof entry === 'string');

function isSameFolder(one: string, other: string): boolean {
  const [first, second] = [one, other].map((path) => {
    const full = resolve(path);
    return process.platform === 'win32' ? full.toLowerCase() : full;
  });
  return first === second;
}
