// Folders that a request names for its results: "把报告存到 /data/reports". Steps may write there unasked, so what is only
// read doesn't count, nor do folders that hold much more than results.

import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { either } from '../../../base/either.ts';
import type { TaskRunPersister } from '../../tasks/resuming/snapshots.ts';
import { taskRunSourceIds } from '../../tasks/resuming/sourceRuns.ts';
import { freshFilesIn } from '../../tasks/runFiles/freshFiles.ts';
import { belowRunFolder } from '../../tasks/runFiles/runFolder.ts';
import { listFiles } from './fileChanges.ts';
import type { RequestedOutputScope } from './needs.ts';

const CLAUSE_END = /[。；;\n，,]/;
/** In quotes a path may hold blanks. */
const PATH =
  /(?<![\w.:/\\~])(?:["'`“「](?<quoted>(?:~?\/|~\\|[a-z]:[\\/])[^"'`”」\n]+)["'`”」]|(?<bare>(?:~?\/|~\\|[a-z]:[\\/])[^\s"'`“”「」<>|（）()]*[^\s"'`“”「」<>|（）()\u3000-\u9fff]))/gi;
/** What may stand between a path and the words that say what it is for. */
const PUTS_BEFORE = either(
  /(?:写|存|保存|放|输出|导出|生成|归档|复制|拷贝|交付|落)(?:出|入)?(?:到|在|进|至|成|为)[^/\\]{0,12}$/,
  /(?:输出|保存|导出|交付|结果|成果)(?:的)?(?:目录|文件夹|位置|路径|地址)(?:是|为|：|:)?\s*$/,
  /\b(?:save|write|put|store|export|output|place|generate|create|copy|deliver)(?:s|d|ed)?\b[^/\\]{0,60}\b(?:to|in|into|at|under|as)\b[^/\\]{0,20}$/,
  /\boutput (?:folder|directory|dir|path)\b\s*(?:is|:|=)?\s*$/,
  /(?:lưu|ghi|xuất|đặt)[^/\\]{0,60}(?:vào|tại|ở|trong)[^/\\]{0,20}$/,
  /\b(?:simpan|tulis|letak|eksport)\w*\b[^/\\]{0,60}\b(?:ke|di|dalam)\b[^/\\]{0,20}$/,
  /(?:احفظ|اكتب|ضع|صدّر)[^/\\]{0,60}(?:في|إلى)[^/\\]{0,20}$/,
);
const STANDS_IN = /(?:^|[^\p{L}])(?:在|到|往|于|向|至)\s*$|^\s*$/u;
const PUTS_BEHIND =
  /^\s*(?:这个)?(?:目录|文件夹)?(?:里面|里|中|下面|下|内)?\s*(?:写|存|保存|放|输出|导出|生成|新建|创建)/;
const ONLY_READS =
  /只读|不要(?:写|改|动)|不得(?:写|改|动)|别(?:写|改|动)|\b(?:read[- ]only|(?:do not|don't|never) (?:write|change|touch|modify))\b/i;

const SYSTEM_FOLDERS =
  /^(?:\/(?:bin|boot|dev|etc|lib\w*|opt|proc|root|run|sbin|sys|usr|var|system|library|applications|private\/(?:etc|var))|[a-z]:\/(?:windows|program files[^/]*|programdata))(?:\/|$)/i;

/** Below the user's home, what programs keep there. */
const PROGRAM_FOLDERS = /^\/(?:library|appdata)(?:\/|$)/i;

/** Each folder once, in the order of the text. */
export function requestedOutputDirs(text: string, home: string = homedir()): readonly string[] {
  const folders = text.split(CLAUSE_END).flatMap((clause) => {
    if (ONLY_READS.test(clause)) return [];
    const found = [...clause.matchAll(PATH)];
    return found.flatMap((match, at) => {
      const before = clause.slice(endOf(found[at - 1]), match.index);
      const behind = clause.slice(endOf(match), found[at + 1]?.index);
      const isForResults =
        PUTS_BEFORE.test(before.toLowerCase()) || (STANDS_IN.test(before) && PUTS_BEHIND.test(behind));
      const { quoted, bare = '' } = match.groups ?? {};
      const folder = isForResults && folderOf(quoted ?? bare, home);
      return folder && !isTooWide(folder, home) && belowRunFolder(`${folder}/`) === undefined ? [folder] : [];
    });
  });
  return [...new Set(folders)];
}

const endOf = (match: RegExpExecArray | undefined): number => (match ? match.index + match[0].length : 0);

/** A file stands for its folder. */
function folderOf(named: string, home: string): string {
  const path = named.replace(/[.:]+$/, '').replace(/^~(?=[/\\])/, () => home);
  const { basename, dirname, normalize } = /^[a-z]:/i.test(path) ? win32 : posix;
  const isFile = /.\.\w{1,5}$/.test(basename(path)) && !/[/\\]$/.test(path);
  return normalize(isFile ? dirname(path) : path).replace(/(?<=[^:/\\])[/\\]+$/, '');
}

/** Also just below such a folder; results lie deeper. */
function isTooWide(folder: string, home: string): boolean {
  const slashed = (path: string) => path.replaceAll('\\', '/');
  const [path, own] = [slashed(folder), slashed(home)];
  const tops = new Set([posix.dirname(own), own]);
  const isTop = (one: string) => /^(?:[a-z]:)?\/?$/i.test(one) || tops.has(one);
  const isHidden = path.split('/').some((part) => part.startsWith('.'));
  const isSystem = path.startsWith(`${own}/`)
    ? PROGRAM_FOLDERS.test(path.slice(own.length))
    : SYSTEM_FOLDERS.test(path);
  return isTop(path) || isTop(posix.dirname(path)) || isHidden || isSystem;
}

/** `sourceRunId`: the run that this one goes on with. What that one wrote counts, too. */
export async function requestedOutputScope(
  dirs: readonly string[],
  thisRunStart: number,
  snapshots: Pick<TaskRunPersister, 'loadById'>,
  sourceRunId?: string,
): Promise<RequestedOutputScope> {
  const sources = dirs.length > 0 && sourceRunId ? await taskRunSourceIds(snapshots, sourceRunId).catch(() => []) : [];
  const runs = await Promise.all(sources.map((id) => snapshots.loadById(id).catch(() => undefined)));
  const starts = runs.flatMap((run) => (run && Number.isFinite(run.startedAt) ? [run.startedAt] : []));
  const since = Math.min(thisRunStart, ...starts);
  return { dirs, since: () => since };
}

/** Paths within their folders: all in these, and what is new where the request wants results. */
export async function runDeliverableNames(
  folders: readonly string[],
  { dirs, since }: RequestedOutputScope,
): Promise<readonly string[]> {
  const [own, fresh] = await Promise.all([
    Promise.all(folders.filter(Boolean).map(async (folder) => [...(await listFiles(folder)).files.keys()])),
    Promise.all(dirs.map((folder) => freshFilesIn(folder, since()))),
  ]);
  return [...new Set([...own, ...fresh].flat())];
}
