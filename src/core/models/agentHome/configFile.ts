// The one road by which anybody changes the agent's `config.yaml` and `.env`. The agent and the user edit these files
// too: what they write in the meantime is never lost, and a damaged file is kept as it is until it is repaired.

import { isUtf8 } from 'node:buffer';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { decodeTextBytes } from '../../../base/documents/textDecoding.ts';
import { readText, replaceText } from '../../../base/files/sharedFile.ts';
import { type Log, silentLog } from '../../../base/log/log.ts';
import {
  isSettings,
  parseSettings,
  patchAgentConfigText,
  type Settings,
  yamlProblem,
} from '../../../base/settingsText/yamlText.ts';
import { t } from '../../../base/texts/translate.ts';

const MAX_ATTEMPTS = 3;
const LOG_SOURCE = 'agent-config';

export class AgentConfigError extends CodedError {
  declare readonly code: 'corrupt' | 'invalid_result' | 'conflict';
  /** The copy of a damaged file. */
  readonly archivePath: string | undefined;

  constructor(code: AgentConfigError['code'], message: string, archivePath?: string) {
    super(code, message);
    this.name = 'AgentConfigError';
    this.archivePath = archivePath;
  }
}

/** Gives the new text; nothing when it stays as it is. */
export type TextEdit = (text: string) => string | undefined;

interface Checks {
  readonly source?: (path: string, text: string) => void;
  readonly result?: (path: string, text: string) => void;
}

let log: Log = silentLog;
/** The last damaged text of each file and its copy: however many edits it refuses, it is copied once. */
const archived = new Map<string, { readonly hash: string; readonly file: string }>();

/** Every turn asks what the file says, and it rarely changes. */
let lastRead: { readonly path: string; readonly text: string; readonly settings: Settings } | undefined;

/** Start-up says where refused edits are reported. */
export function logAgentFilesTo(handed: Log): void {
  log = handed;
}

export const agentConfigPath = (home: string): string => join(home, 'config.yaml');

/** True when it wrote. When somebody else writes in between, the edit is made again on the newer text. */
export function updateAgentHomeFileText(path: string, edit: TextEdit, checks: Checks = {}): boolean {
  for (let attempt = 1; ; attempt++) {
    const base = readText(path);
    checks.source?.(path, base);
    const next = edit(base);
    if (next === undefined || next === base) return false;
    checks.result?.(path, next);
    try {
      writeIfUnchanged(path, next, base);
      return true;
    } catch (error) {
      if (attempt === MAX_ATTEMPTS || !isConfigError(error, 'conflict')) throw error;
    }
  }
}

export const updateAgentConfigText = (home: string, edit: TextEdit): boolean =>
  updateAgentHomeFileText(agentConfigPath(home), edit, { source: assertSourceParses, result: assertResultParses });

/** Changes the settings in place; only what changed is written anew. True when it wrote. */
export const updateAgentConfig = (home: string, mutate: (settings: Settings) => void): boolean =>
  updateAgentConfigText(home, (text) => patchAgentConfigText(text, mutate));

/** A section to write into, created when absent. What the user keeps in its place is never replaced. */
export function sectionOf(settings: Settings, name: string): Settings {
  settings[name] ??= {};
  const section = settings[name];
  if (!isSettings(section)) throw new AgentConfigError('invalid_result', invalidResult());
  return section;
}

/** Merges these entries into a top-level section. */
export const upsertConfigSection = (home: string, name: string, entries: Settings): boolean =>
  updateAgentConfig(home, (settings) => void Object.assign(sectionOf(settings, name), entries));

/** For reading only: empty when there is no file, nothing when it can't be read or is damaged. */
export function readQuorvaneConfigDocument(home: string): Settings | undefined {
  try {
    const path = agentConfigPath(home);
    const text = readText(path);
    if (lastRead?.path !== path || lastRead.text !== text) {
      lastRead = { path, text, settings: parseSettings(text, { uniqueKeys: false }) };
    }
    return lastRead.settings;
  } catch {
    return undefined;
  }
}

/** The text to work on, for edits that take longer; `writeAgentConfigText` wants it back. */
export function readAgentConfigForEdit(home: string): string {
  const path = agentConfigPath(home);
  const text = readText(path);
  assertSourceParses(path, text);
  return text;
}

/** Fails with "conflict" when the file no longer holds `base`. */
export function writeAgentConfigText(home: string, next: string, base: string): void {
  const path = agentConfigPath(home);
  assertResultParses(path, next);
  writeIfUnchanged(path, next, base);
}

/** For damaged files: the only edit that may start from one. `backupPath` says where the old file is copied first. */
export function repairAgentConfigText(
  home: string,
  repair: TextEdit,
  backupPath?: (path: string) => string,
): { readonly written: boolean; readonly backup?: string } {
  const path = agentConfigPath(home);
  const base = readText(path);
  const text = isOfOtherEncoding(path, base) ? decodeTextBytes(readFileSync(path)).text : base;
  const next = repair(text) ?? text;
  if (next === base) return { written: false };
  assertResultParses(path, next);
  const backup = existsSync(path) ? backupPath?.(path) : undefined;
  if (backup) {
    mkdirSync(dirname(backup), { recursive: true });
    copyWithoutModelKeys(path, backup);
  }
  writeIfUnchanged(path, next, base);
  return { written: true, ...(backup && { backup }) };
}

export const isConfigError = (error: unknown, code: AgentConfigError['code']): boolean =>
  error instanceof AgentConfigError && error.code === code;

/** The current time for a file name. */
export const fileStamp = (): string => new Date().toISOString().replaceAll(/[:.]/g, '-');

function writeIfUnchanged(path: string, next: string, base: string): void {
  if (!replaceText(path, next, base)) throw new AgentConfigError('conflict', t('配置文件刚被其他程序修改，请重试'));
}

/** Editors on some systems write other encodings. Such a text can be read here only in part, so it can't be written back. */
const isOfOtherEncoding = (path: string, text: string) => text.includes('\uFFFD') && !isUtf8(readFileSync(path));

function assertSourceParses(path: string, text: string): void {
  const problem = isOfOtherEncoding(path, text) ? 'not UTF-8' : yamlProblem(text);
  if (!problem) return;
  const archivePath = archiveCorrupt(path, text);
  log.error(LOG_SOURCE, '[agent-config] config.yaml 无法解析，拒绝写入（原文件未改动）', {
    path,
    archivePath,
    problem,
  });
  const message = t(
    '智能体配置文件 config.yaml 无法解析，本次修改没有保存（原文件未改动，副本已留档：{path}）。重启应用会尝试自动修复。',
    // A whole path would make the sentence one that people aren't shown.
    { path: basename(archivePath ?? path) },
  );
  throw new AgentConfigError('corrupt', message, archivePath);
}

function assertResultParses(path: string, text: string): void {
  const problem = yamlProblem(text);
  if (!problem) return;
  log.error(LOG_SOURCE, '[agent-config] 修改后的 config.yaml 无法解析，已取消写入', { path, problem });
  throw new AgentConfigError('invalid_result', invalidResult());
}

const invalidResult = () => t('这次修改会让智能体配置文件 config.yaml 无法解析，已取消保存（原文件未改动）');

function archiveCorrupt(path: string, text: string): string | undefined {
  const hash = sha256Hex(text);
  const known = archived.get(path);
  if (known?.hash === hash && existsSync(known.file)) return known.file;
  const stamped = `${path}.corrupt-${fileStamp()}`;
  let file = stamped;
  for (let count = 1; existsSync(file); count++) file = `${stamped}-${count}`;
  try {
    copyWithoutModelKeys(path, file);
  } catch (error) {
    log.error(LOG_SOURCE, '[agent-config] 坏 config.yaml 留档失败', { path, error: (error as Error).message });
    return undefined;
  }
  archived.set(path, { hash, file });
  return file;
}

/** The application knows the keys of models itself: a copy that outlives them would only give them away. */
function copyWithoutModelKeys(from: string, to: string): void {
  const bytes = readFileSync(from);
  // Whatever its encoding, the rest stays as it is, byte by byte.
  const encoding = bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf16le' : 'latin1';
  const copy = bytes
    .toString(encoding)
    .replace(
      /^([^\S\n]*)([^\n]*\bapi_?key["']?[^\S\n]*:[^\S\n]*(?:[>|]\S*)?\s*\n)(?:\1[^\S\n]+\S.*(?:\n|$))+/gim,
      '$1$2',
    )
    .replace(/(\bapi_?key["']?[^\S\n]*:[^\S\n]*)[^\s,}#>|][^\n,}]*/gi, '$1');
  writeFileSync(to, copy, { encoding, mode: 0o600 });
}

const COPIES_KEPT_MS = 30 * 24 * 3_600_000;

/** Removes copies of damaged settings that nobody has come back for. Never fails. */
export function removeOldCopies(home: string, now: number = Date.now()): void {
  for (const folder of [home, join(home, 'backups')]) {
    try {
      const copies = readdirSync(folder).filter((name) => /^config\.yaml\.(corrupt|bak)-/.test(name));
      for (const path of copies.map((name) => join(folder, name))) {
        if (now - statSync(path).mtimeMs > COPIES_KEPT_MS) rmSync(path, { force: true });
      }
    } catch {
      // The next start tries again.
    }
  }
}
