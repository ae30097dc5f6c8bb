// Makes a damaged `config.yaml` readable again when the application starts: first what is known to go wrong, then whatever
// can be saved section by section. The old file is always kept beside it; what is lost, the next start-up steps rebuild.

import { renameSync } from 'node:fs';
import { parseDocument } from 'yaml';
import { readText } from '../../../base/files/sharedFile.ts';
import type { Log } from '../../../base/log/log.ts';
import { detectEol, yamlProblem } from '../../../base/settingsText/yamlText.ts';
import { t } from '../../../base/texts/translate.ts';
import { agentConfigPath, repairAgentConfigText } from './configFile.ts';
import { salvageTopLevelBlocks } from './salvage.ts';
import { repairSkillsExternalDirsContent } from './skillFolders.ts';

const LOG_SOURCE = 'config-repair';
/** What doesn't pass by itself. On Windows a refusal may. */
const NOT_READABLE: readonly string[] = ['EISDIR', 'ELOOP', ...(process.platform === 'win32' ? [] : ['EACCES'])];

export interface RepairResult {
  readonly repaired: boolean;
  /** What was done, for people. */
  readonly actions: readonly string[];
  /** What people have to know: something is missing now, and there is a copy. */
  readonly notice?: string;
}

interface RepairedText {
  readonly content: string;
  readonly actions: readonly string[];
}

interface Plan extends RepairedText {
  readonly message: string;
  readonly level: 'info' | 'warn' | 'error';
  /** What is lost; when it is all, there are no names. */
  readonly dropped?: readonly string[];
}

/** Never fails. */
export function repairConfigYamlFile(home: string, log: Log): RepairResult {
  let plan: Plan | undefined;
  try {
    const aside = clearPlace(agentConfigPath(home));
    if (aside) {
      log.error(LOG_SOURCE, 'config.yaml 的位置上不是可读的文件，已移开', { home, aside });
      return { repaired: true, actions: [t('重置为空文件')], notice: noticeOf([], aside) };
    }
    const { written, backup = '' } = repairAgentConfigText(
      home,
      (text) => {
        plan = planFor(text);
        return plan?.content;
      },
      (path) => `${path}.bak-${Date.now()}`,
    );
    if (!written) return { repaired: false, actions: [] };
    const { actions, dropped, level, message } = plan ?? converted();
    log[level](LOG_SOURCE, message, { home, actions, ...(dropped && { dropped }) });
    return { repaired: true, actions, ...(dropped && { notice: noticeOf(dropped, backup) }) };
  } catch (error) {
    log.warn(LOG_SOURCE, 'config.yaml 自愈失败（不阻塞启动）', { home, error: (error as Error).message });
    return { repaired: false, actions: [] };
  }
}

/** A folder in the file's place and the like would keep every setting from being saved. Gives where it went. */
function clearPlace(path: string): string | undefined {
  try {
    readText(path);
    return undefined;
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    if (!NOT_READABLE.includes(code)) throw error;
  }
  const aside = `${path}.aside-${Date.now()}`;
  renameSync(path, aside);
  return aside;
}

/** The text was fine, only written in another encoding. */
const converted = (): Plan => ({
  content: '',
  actions: [t('转换为 UTF-8 编码')],
  level: 'info',
  message: 'config.yaml 已自愈（原件已备份 .bak-*）',
});

const noticeOf = (dropped: readonly string[], copy: string) =>
  dropped.length > 0
    ? t('智能体配置文件 config.yaml 有损坏，以下内容无法读取，已停用：{p0}。原文件的副本：{copy}', {
        p0: dropped.join(t('、')),
        copy,
      })
    : t('智能体配置文件 config.yaml 损坏严重，已重新建立，其中的设置已停用。原文件的副本：{copy}', { copy });

/** Nothing when the text is fine as it is. */
function planFor(text: string): Plan | undefined {
  if (!yamlProblem(text)) {
    const unified = withOneLineEnd(text);
    return unified.actions.length > 0
      ? { ...unified, level: 'info', message: 'config.yaml 已自愈（原件已备份 .bak-*）' }
      : undefined;
  }
  const { content, actions } = repairConfigYamlContent(text);
  const targeted = { level: 'warn', message: 'config.yaml 解析失败已定向修复（原件备份 .bak-*）' } as const;
  if (!yamlProblem(content)) return { ...targeted, content, actions };

  const withFolders = repairSkillsExternalDirsContent(content);
  if (withFolders && !yamlProblem(withFolders)) {
    return { ...targeted, content: withFolders, actions: [...actions, t('修复被插断的 skills.external_dirs')] };
  }
  const salvaged = salvageTopLevelBlocks(content);
  if (salvaged && !yamlProblem(salvaged.content)) {
    const { dropped } = salvaged;
    return {
      content: salvaged.content,
      actions: [...actions, t('丢弃无法解析的配置块: {p0}', { p0: dropped.join(', ') })],
      dropped,
      level: 'warn',
      message: 'config.yaml 部分块损坏已丢弃，其余保留（原件备份 .bak-*，启动流程将重建丢弃的块）',
    };
  }
  return {
    content: '',
    actions: [...actions, t('重置为空文件')],
    dropped: [],
    level: 'error',
    message: 'config.yaml 损伤超出定向修复能力，已重置（原件备份 .bak-*，启动流程将重建配置块）',
  };
}

function withOneLineEnd(text: string): RepairedText {
  const eol = detectEol(text);
  const content = text.split(/\r?\n/).join(eol);
  if (content === text) return { content, actions: [] };
  return { content, actions: [t('统一混合行尾为 {p0}', { p0: eol === '\n' ? 'LF' : 'CRLF' })] };
}

/** Mends what people and programs often get wrong. For texts that can't be read as they are. */
export function repairConfigYamlContent(text: string): RepairedText {
  const unified = withOneLineEnd(text);
  const lines = unified.content.split(/\r?\n/);
  const actions = [...unified.actions];
  const kept = lines.flatMap((line, at) => {
    const mended = withPlainBackslashes(line);
    if (mended !== line) {
      actions.push(t('修复引号里的反斜杠 (行 {p0})', { p0: at + 1 }));
      return [mended];
    }
    const [, indent = '', key = '', empty] = /^(\s*)([A-Za-z_][\w-]*)\s*:\s*(\{\s*\}|\[\s*\])\s*$/.exec(line) ?? [];
    if (!empty) return [line];
    const below = lines.slice(at + 1).filter((other) => other.trim() !== '');
    const place = { key, p0: at + 1 };
    if (empty.startsWith('[') && below[0] && indentOf(below[0]) > indent.length && /^\s*- /.test(below[0])) {
      actions.push(t('修复行内空数组后接块序列: {key} (行 {p0})', place));
      return [`${indent}${key}:`];
    }
    const siblings = below
      .slice(0, untilShallower(below, indent.length))
      .filter((other) => indentOf(other) === indent.length);
    const firstOther = siblings.findIndex((other) => !keyOf(other));
    const keys = siblings.slice(0, firstOther < 0 ? undefined : firstOther).map(keyOf);
    if (!keys.includes(key)) return [line];
    actions.push(t('删除重复行内空值 key: {key} (行 {p0})', place));
    return [];
  });
  return { content: kept.join(detectEol(unified.content)), actions };
}

/** Windows paths in double quotes, where a backslash begins something else. */
function withPlainBackslashes(line: string): string {
  const [, before = '', path = '', after = ''] = /^(\s*(?:- )?(?:[\w-]+:\s+)?)"([^"']*\\[^"']*)"(.*)$/.exec(line) ?? [];
  return path && parseDocument(`"${path}"`).errors.length > 0 ? `${before}'${path}'${after}` : line;
}

const indentOf = (line: string) => line.length - line.trimStart().length;
const keyOf = (line: string) => /^\s*([A-Za-z_][\w-]*)\s*:/.exec(line)?.[1];

function untilShallower(lines: readonly string[], indent: number): number | undefined {
  const end = lines.findIndex((line) => indentOf(line) < indent);
  return end < 0 ? undefined : end;
}
