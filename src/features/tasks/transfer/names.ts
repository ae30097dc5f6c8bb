// What people read about a file with tasks: the name that it gets, places of another computer that its steps speak of, and
// the skills that are here.

import { safeFileName } from '../../../base/files/fileName.ts';
import { isRecord } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { SkillLibrary } from '../../skills/library/installed.ts';
import type { SuperTaskPackage } from './package.ts';
import { CONFIG_MAX_DEPTH } from './secrets.ts';

const MAX_NAME = 80;
const MAX_PATHS = 3;
const MAX_PATH = 120;
const SKILLS_TIMEOUT_MS = 5000;

/** Without its extension. */
export function exportFileBaseName({ chain, tasks }: Pick<SuperTaskPackage, 'chain' | 'tasks'>): string {
  const fallback = t('超级任务');
  const [name = fallback] = tasks.map((task) => task.name);
  const given = chain?.title || (tasks.length > 1 ? t('{name}等 {n} 个超级任务', { name, n: tasks.length }) : name);
  const readable = given.normalize('NFC').replace(/\s+/g, ' ').trim().replace(/^\.+/, '');
  return safeFileName([...readable].slice(0, MAX_NAME).join('').trim(), fallback);
}

const LOCAL_PATH_RE = new RegExp(
  String.raw`(?:^|[\s"'${'`'}(（「:：=,，])` +
    String.raw`((?:/(?:Users|home|private|tmp|var|Volumes|opt|mnt|root|srv|data)/|~/|[A-Za-z]:[\\/]|\\\\[^\s\\/"']+\\)` +
    String.raw`[^\s"'${'`'})）」，,]+)`,
);

/** The first of each text, at most three in all. */
export function findLocalPaths(value: unknown): readonly string[] {
  const found = new Set<string>();
  const walk = (item: unknown, depth: number): void => {
    if (found.size >= MAX_PATHS || depth > CONFIG_MAX_DEPTH) return;
    if (typeof item === 'string') {
      const path = LOCAL_PATH_RE.exec(item)?.[1];
      if (path) found.add(path.slice(0, MAX_PATH));
    } else if (Array.isArray(item)) for (const one of item) walk(one, depth + 1);
    else if (isRecord(item)) for (const one of Object.values(item)) walk(one, depth + 1);
  };
  walk(value, 0);
  return [...found];
}

/** In lower case. Nothing when they can't be told in time. */
export async function installedSkillNames(
  library: Pick<SkillLibrary, 'listInstalledSkills'>,
): Promise<ReadonlySet<string> | undefined> {
  const { promise: late, resolve } = Promise.withResolvers<undefined>();
  const timer = setTimeout(resolve, SKILLS_TIMEOUT_MS, undefined);
  try {
    const skills = await Promise.race([library.listInstalledSkills(), late]);
    return skills && new Set(skills.map(({ name }) => name.toLowerCase()));
  } catch {
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}
