// What an AI employee wants to do, in the few words that fit a notice or a bubble.

import { type Loose, record, text } from '../../base/loose.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import { collectHighRisk, OPAQUE_COMMAND_REASON } from '../../core/approvals/call/alwaysConfirm.ts';
import { analyzeCommand } from '../../core/approvals/command/analyze.ts';
import { isShellTool } from '../../core/approvals/toolNames.ts';

const SHELL = 'terminal';
/**
 * Anchored at both ends and lower case only, so "rm" counts and "rmate" doesn't.
 */
const DELETES = /^(?:rm|rmdir|unlink|shred|del|erase|rd|remove-item|ri)$/;
const MAX_FILES = 3;

/**
 * The two are found apart: one deleting program anywhere makes the kind "delete", even when the
 * headline tells of another danger.
 */
export interface CommandSummary {
  readonly headline: string;
  readonly kind: 'delete' | 'danger' | 'plain';
}

/** The first danger, else the first program. */
export function summarizeCommand(command: string): CommandSummary {
  const analysis = analyzeCommand(command);
  const dangers = collectHighRisk(SHELL, [{ category: 'command', text: command, analysis }]);
  // That a command can't be read says little in a headline, so this reason is passed over. A
  // command with no other danger is told by its first program and is "plain" unless it deletes.
  const danger = dangers.find((reason) => reason !== OPAQUE_COMMAND_REASON);
  // Segments without a program drop out, so the first one left is the first that has a name.
  const programs = analysis.segments.map(({ program }) => program).filter(Boolean);
  // "cd x && rm -rf build" has the programs cd and rm, and rm makes it "delete".
  const kind = programs.some((program) => DELETES.test(program)) ? 'delete' : danger ? 'danger' : 'plain';
  if (danger) return { headline: t(danger), kind };
  const [program] = programs;
  return { headline: program ? t('运行命令 {program}', { program }) : t('系统命令'), kind };
}

const FILE_EDITS = i18nKey('修改文件');
const FILE_READS = i18nKey('读取文件');
const NETWORK = i18nKey('网络访问');
const CODE = i18nKey('运行代码');
const COMPUTER = i18nKey('操作电脑');

/**
 * Turned inside out, from each tool's name to its label's key. The key is translated only when
 * toolKindLabel looks it up.
 */
const LABELS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    [FILE_EDITS]: 'write_file patch apply_patch edit_file str_replace create_file delete_file move_file',
    [FILE_READS]: 'read_file list_directory search_files glob grep',
    [NETWORK]: 'web_fetch web_extract web_search network_access http_request browser_navigate',
    [CODE]: 'execute_code run_code code_interpreter',
    [COMPUTER]: 'computer_use desktop_app_control',
  }).flatMap(([label, names]) => names.split(' ').map((name) => [name, label] as const)),
);
const SENDS = /(?:^|_)(?:send|email|sms|publish|post|voice_call|tax_submit|pay)(?:_|$)/;

/** The kind of a tool; empty when neither its name nor a connector tells. */
export function toolKindLabel(toolName: string, connector = ''): string {
  // The order decides: "mcp_send_email" is a connector before its sending word is tried, and
  // "browser_navigate" is found by its exact name before the prefix "browser_" would make it
  // computer use.
  const name = toolName.trim().toLowerCase();
  if (name && isShellTool(name)) return t('系统命令');
  if (connector || name.startsWith('mcp_')) return t('连接器');
  const label = LABELS.get(name) ?? (name.startsWith('browser_') ? COMPUTER : undefined);
  if (label) return t(label);
  return SENDS.test(name) ? t('对外发送') : '';
}

/** Of an approval, also of one that is told only in part. */
export function approvalHeadline({ toolName: given, subject: about, connector }: Loose): string {
  const [toolName, subject] = [text(given), text(about)];
  // Without a tool's name the subject is taken for a command. For tools other than a shell it
  // plays no part in the headline.
  if (subject && (toolName === '' || isShellTool(toolName))) return summarizeCommand(subject).headline;
  // The connector may come as a bare name or as a record with one; a blank name counts as none.
  const name = text(connector).trim() || text(record(connector).name).trim();
  return name || toolKindLabel(toolName) || t('一个需要确认的操作');
}

export interface FileEffects {
  readonly deletes?: readonly string[];
  readonly modifies?: readonly string[];
  readonly writes?: readonly string[];
  /** Files that nobody can name. */
  readonly deletesSomething?: boolean;
  readonly writesSomething?: boolean;
}

/** The headline with what becomes of which files, as far as that is known. */
export function withEffects(
  action: string,
  effects: FileEffects = {},
): { readonly headline: string; readonly files: readonly string[] } {
  // Only the first effect that applies is told, in the order below. The two flags count only when
  // all three lists are empty.
  const { deletes = [], modifies = [], writes = [], deletesSomething, writesSomething } = effects;
  // The headline gets short names, while the files go back whole: full paths, and more than
  // MAX_FILES if there are more.
  const named = (headline: (values: { action: string; files: string }) => string, files: readonly string[]) => ({
    headline: headline({ action, files: listFiles(files) }),
    files,
  });
  if (deletes.length > 0) return named((values) => t('{action}（删除 {files}）', values), deletes);
  if (modifies.length > 0) return named((values) => t('{action}（修改 {files}）', values), modifies);
  if (writes.length > 0) return named((values) => t('{action}（写入 {files}）', values), writes);
  if (deletesSomething) return { headline: t('{action}（会删除文件）', { action }), files: [] };
  if (writesSomething) return { headline: t('{action}（会写入文件）', { action }), files: [] };
  return { headline: action, files: [] };
}

function listFiles(files: readonly string[]): string {
  // Splits at both kinds of slash. A path that ends in one has an empty last part and is shown
  // whole.
  const names = files.slice(0, MAX_FILES).map((path) => path.split(/[\\/]/).at(-1) || path);
  const shown = names.join(t('、'));
  // The number is that of all files, not of those left out: four files show three names and a 4.
  return files.length > MAX_FILES ? t('{files} 等 {n} 个文件', { files: shown, n: files.length }) : shown;
}
