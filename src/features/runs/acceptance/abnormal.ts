// Results that can't be right, found without a model: hardly a word, a refusal, files that aren't there.

import { access, readdir } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { type I18nMsg, i18nMsg, renderI18nMsg } from '../../../base/texts/messages.ts';
import { t } from '../../../base/texts/translate.ts';
import { ABNORMAL_OUTPUT_MIN_CHARS } from '../governance/limits.ts';
import { baseNameOf, isScript, mentionsFile, placesOfName } from './fileNames.ts';
import { LONG_TASK_NOTE_KEYS, listed } from './notes.ts';

export interface AbnormalReason {
  readonly reason: string;
  /** The same, to be said in another language. */
  readonly reasonMsg: I18nMsg;
  /** What the employee is told. */
  readonly fix: string;
}

export interface HandedIn {
  readonly requiresDeliverable: boolean;
  /** Files that the step made. */
  readonly producedFiles: readonly string[];
  /** Files that it says it wrote, or seems to have written. */
  readonly written: readonly string[];
  /** What the step is to hand on. */
  readonly deliverable?: string | undefined;
  readonly runDir?: string | undefined;
  readonly searchDirs?: readonly string[];
}

const LONGEST_REFUSAL = 1000;
const FILES_NAMED = 5;

const REFUSAL =
  /无法完成|我没有权限|没有权限访问|请提供|i cannot|i can['’]t|i am unable to|unable to (?:complete|proceed)|(?:don['’]t|do not) have (?:access|permission)/i;
const WRITE_CLAIM =
  /写[出入到好了成]|生成|产出|输出到|保存|存[到为]|落盘|创建|新建|导出|放在|\b(?:write|wrote|written|saved?|created?|generated?|produced?|exported|export)\b/i;
const GONE =
  /删除|删[掉了]|移[走到入至]|移动到|挪[到进至]|搬到|改名|重命名|不再|旧的|旧文件|旧版|废弃|\b(?:deleted?|removed?|renamed?|moved?|obsolete|old|no longer)\b/i;
const CLAUSE_END = /[。！？!?；;，,\n]/;
/** So near to a file's name stands what was done with it. */
const CLAUSE_REACH = 30;

export async function detectAbnormal(output: string, handedIn: HandedIn): Promise<AbnormalReason[]> {
  const said = output.trim();
  const { requiresDeliverable, producedFiles } = handedIn;
  const found: AbnormalReason[] = [];
  const add = (reasonMsg: I18nMsg, fix: string) => found.push({ reason: renderI18nMsg(reasonMsg), reasonMsg, fix });

  if (requiresDeliverable && said.length < ABNORMAL_OUTPUT_MIN_CHARS && producedFiles.every(isScript)) {
    add(
      i18nMsg(LONG_TASK_NOTE_KEYS.tooShort, { n: said.length }),
      t('把这一步的交付写完整：交付物路径、主要内容和结论、还缺什么'),
    );
  }
  if (said.length < LONGEST_REFUSAL && REFUSAL.test(said)) {
    add(i18nMsg(LONG_TASK_NOTE_KEYS.refusal), t('能做的先做完再交付；确实缺资料就走「等人补充」，不要只回一句做不了'));
  }
  const missing = await missingFiles(output, handedIn);
  if (missing.length > 0) {
    add(
      i18nMsg(LONG_TASK_NOTE_KEYS.missingFiles, { files: listed(missing.slice(0, FILES_NAMED)) }),
      t('把文件写到回复里说的位置，或在回复里改成文件的实际位置'),
    );
  }
  return found;
}

async function missingFiles(output: string, handedIn: HandedIn): Promise<string[]> {
  const { written, deliverable = '', runDir, searchDirs = [] } = handedIn;
  const missing: string[] = [];
  for (const path of new Set(written)) {
    if (path === '' || path.startsWith('~')) continue;
    if (!mentionsFile(deliverable, path) && !claimsWritten(output, path)) continue;
    const absolute = isAbsolute(path) ? path : runDir && join(runDir, path);
    if (!absolute || (await isThere(absolute))) continue;
    const folders = [dirname(absolute), runDir ?? '', ...searchDirs];
    if (!(await existsByName(baseNameOf(path), folders))) missing.push(path);
  }
  return missing;
}

const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

/** Whether the text says that this file was written, and not that it is gone. */
export const claimsWritten = (text: string, path: string): boolean => {
  const name = baseNameOf(path);
  return placesOfName(text, name).some((at) => {
    const end = at + name.length;
    const before = text
      .slice(Math.max(0, at - CLAUSE_REACH), at)
      .split(CLAUSE_END)
      .at(-1);
    const [after] = text.slice(end, end + CLAUSE_REACH).split(CLAUSE_END, 1);
    const clause = `${before} ${after}`;
    return !GONE.test(clause) && WRITE_CLAIM.test(clause);
  });
};

const MAX_ENTRIES = 5000;
const MAX_DEPTH = 4;

/** Whether a file of exactly this name lies in one of the folders, or not far below. */
export async function existsByName(fileName: string, folders: readonly string[]): Promise<boolean> {
  let entriesLeft = MAX_ENTRIES;
  const isIn = async (folder: string, depth: number): Promise<boolean> => {
    if (entriesLeft <= 0) return false;
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    entriesLeft -= entries.length;
    if (entries.some((entry) => entry.isFile() && entry.name === fileName)) return true;
    if (depth === MAX_DEPTH) return false;
    for (const entry of entries) {
      const isSearched = entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules';
      if (isSearched && (await isIn(join(folder, entry.name), depth + 1))) return true;
    }
    return false;
  };
  for (const folder of new Set(folders)) if (folder !== '' && (await isIn(folder, 0))) return true;
  return false;
}
