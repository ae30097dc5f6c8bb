// On Windows the program that reads pictures can't open its languages below a path with other letters than English ones, as
// in the folder of a user called 张伟. Then it gets a copy of them where all users' programs keep data, closed to the others.

import { execFile } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { cp, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { promisify } from 'node:util';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { jsonIn, record, text } from '../../../base/loose.ts';
import type { Environment } from '../../../base/processes/environment.ts';

const COPY_NAME = /^Quorvane-ocr-[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
const SYSTEM = '*S-1-5-18';
const ADMINISTRATORS = '*S-1-5-32-544';

const runProgram = promisify(execFile);
const isPlain = (path: string) => /^[ -~]*$/.test(path);

export interface LanguageDataOptions {
  readonly env?: Readonly<Environment>;
  readonly platform?: NodeJS.Platform;
  /** Remembers where the copy lies. */
  readonly stateFile?: string | undefined;
  readonly restrict?: (folder: string, env: Readonly<Environment>) => Promise<void>;
}

const usualStateFile = ({ LOCALAPPDATA: local }: Readonly<Environment>) =>
  local ? join(local, '@quorvane', 'desktop-shell', 'ocr-tessdata.json') : undefined;

/** Where the program finds its languages. Never fails: at worst it is the folder that was given. */
export async function tesseractDataDir(
  folder: string,
  {
    env = process.env,
    platform = process.platform,
    stateFile = usualStateFile(env),
    restrict = restrictToCurrentUser,
  }: LanguageDataOptions = {},
): Promise<string> {
  const shared = env.ProgramData;
  if (platform !== 'win32' || isPlain(folder) || !stateFile || !shared || !isPlain(shared)) return folder;
  try {
    const files = await filesBelow(folder);
    if (files.length === 0) return folder;
    const digest = await digestOf(folder, files);
    const former = await formerCopy(stateFile, shared);
    if (former && (await digestOf(join(former, 'tessdata'), files).catch(() => '')) === digest) {
      return join(former, 'tessdata');
    }
    const copy = join(shared, `Quorvane-ocr-${randomUUID()}`);
    const languages = join(copy, 'tessdata');
    try {
      await mkdir(copy);
      await restrict(copy, env);
      await cp(folder, languages, { recursive: true, dereference: true });
      if ((await digestOf(languages, files)) !== digest) throw new Error('OCR 语言包复制不完整');
      await writeFileAtomic(stateFile, JSON.stringify({ directory: copy }));
    } catch (error) {
      await rm(copy, { recursive: true, force: true });
      throw error;
    }
    if (former) await rm(former, { recursive: true, force: true }).catch(() => {}); // still in use
    return languages;
  } catch {
    // The program may still find them; if not, it says so itself.
    return folder;
  }
}

/** Only a folder that was made here: whatever else the file names isn't ours to remove. */
async function formerCopy(stateFile: string, shared: string): Promise<string | undefined> {
  const stored = await readFile(stateFile, 'utf8').catch(() => '');
  const directory = text(record(jsonIn(stored)).directory);
  return dirname(directory) === shared && COPY_NAME.test(basename(directory)) ? directory : undefined;
}

async function filesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => !entry.isDirectory());
  return files.map((entry) => relative(folder, join(entry.parentPath, entry.name))).sort();
}

async function digestOf(folder: string, files: readonly string[]): Promise<string> {
  const hash = createHash('sha256');
  for (const file of files) {
    hash.update(`${file}\0`);
    for await (const chunk of createReadStream(join(folder, file))) hash.update(chunk);
  }
  return hash.digest('hex');
}

export async function restrictToCurrentUser(
  folder: string,
  env: Readonly<Environment> = process.env,
  run: (file: string, args: string[], options: object) => Promise<{ readonly stdout: string }> = runProgram,
): Promise<void> {
  const system = join(env.SystemRoot || 'C:\\Windows', 'System32');
  const hidden = { windowsHide: true };
  const whoami = join(system, 'whoami.exe');
  const { stdout } = await run(whoami, ['/user', '/fo', 'csv', '/nh'], { ...hidden, encoding: 'latin1' });
  const user = /S-1-\d+(?:-\d+)*/.exec(stdout)?.[0];
  if (!user) throw new Error('无法读取当前用户 SID');
  const full = [SYSTEM, ADMINISTRATORS, `*${user}`].map((who) => `${who}:(OI)(CI)F`);
  await run(join(system, 'icacls.exe'), [folder, '/inheritance:r', '/grant:r', ...full], hidden).catch((cause) => {
    throw new Error('OCR 语言包目录权限收紧失败', { cause });
  });
}
