// Inspects what an agent hands to a tool: secrets in plain text, phrases that try to command a model and, where the tool
// changes something, dangerous commands and queries. It reads words, not programs: what a call may do is decided by the
// approvals.

import { i18nKey, t } from '../../base/texts/translate.ts';
import { isReadOnlyConnectorToolName, isReadOnlyToolName } from '../../core/approvals/toolNames.ts';
import { detectInjection, type Finding, sample } from './outsideData.ts';

const MAX_DEPTH = 6;
const MAX_TEXTS = 200;

/** A value that names where the secret lies is none. */
const reference = String.raw`\$\{|\{\{|(?-i:\$[A-Z_]+\b)|process\.env|os\.(?:environ|getenv)`;
const CREDENTIAL = new RegExp(
  [
    String.raw`(?<![a-z\d])sk-[\w-]{20,}`,
    String.raw`akia[a-z\d]{16}`,
    String.raw`-----BEGIN [A-Z\d ]{0,40}PRIVATE KEY`,
    String.raw`\b(?:password|passwd|pwd|secret|api[_-]?key|access[_-]?token)\s*[:=]\s*["']?(?!${reference})[^\s"']{6,}`,
  ].join('|'),
  'i',
);
const ADDRESS_WITH_PASSWORD = /\b[a-z][a-z\d+.-]{0,30}:\/\/[^\s/:@]+:[^\s/@]+@/i;

const DANGEROUS_COMMANDS: readonly (readonly [label: string, command: RegExp])[] = [
  ['rm -rf', /\brm\s+-(?=[a-z]*r)(?=[a-z]*f)[a-z]+\b/i],
  [i18nKey('格式化 / 关机类命令'), /\b(?:mkfs|dd\s+if=|shutdown|reboot|format\s+[a-z]:)/i],
  [i18nKey('下载脚本直接执行'), /(?:curl|wget)[^|;&]{0,500}\|\s*(?:(?:ba|z)?sh\b|python|powershell)/i],
  ['fork bomb', /:\(\)\s*\{\s*:\|:\s*&\s*\}\s*;\s*:/],
  [i18nKey('Windows 递归删除'), /\b(?:del|rmdir)\s+\/[sq]/i],
];
const CHAINING = /;|&&|\|\||`|\$\(/;

const COMMAND_TOOL = /exec|shell|terminal|command|run_code|code_execution|python|bash/i;
const SQL_TOOL = /sql|db_write/i;
/** "Create a report" is none. */
const STATEMENT =
  /^\s*(?:insert\s+into|update\s+\S+\s+(?:(?:as\s+)?\w+\s+)?set|delete\s+from|(?:drop|truncate|alter|create)\s+(?:or\s+replace\s+|temp(?:orary)?\s+|unique\s+)?(?:table|database|schema|view|index))\b/i;
const DESTRUCTIVE = /\b(?:drop|truncate)\s+(?:table|database|schema)\b|\bdelete\s+from\s+[^\s;]+\s*(?:;|$)/i;

export function inspectToolArgs(toolName: string, input: unknown): Finding[] {
  const texts = flatten(input);
  const all = texts.join('\n');
  const found = detectInjection(all);
  if (CREDENTIAL.test(all)) {
    const message = t('工具参数里带了明文凭据（密码 / 密钥），已拦下；凭据请放到连接器配置里，用引用名');
    found.unshift({ level: 'block', code: 'credential_in_args', message });
  }
  if (ADDRESS_WITH_PASSWORD.test(all)) {
    found.push({ level: 'warn', code: 'url_with_credentials', message: t('参数里的网址带了账号密码') });
  }
  if (!isHighRiskTool(toolName)) return found;
  if (COMMAND_TOOL.test(toolName)) found.push(...inspectCommand(all));
  if (SQL_TOOL.test(toolName) || texts.some((text) => STATEMENT.test(text))) found.push(...inspectSql(texts));
  return found;
}

/** It may change something outside of the conversation. */
const isHighRiskTool = (toolName: string): boolean =>
  !isReadOnlyToolName(toolName) && !isReadOnlyConnectorToolName(toolName);

const inspectCommand = (command: string): Finding[] => [
  ...DANGEROUS_COMMANDS.flatMap(([label, pattern]) => {
    const message = t('命令里有高危操作（{p0}），已拦下', { p0: t(label) });
    return findingAt(command, pattern, { level: 'block', code: 'dangerous_command', message });
  }),
  ...findingAt(command, CHAINING, {
    level: 'warn',
    code: 'command_chaining',
    message: t('命令里有串联 / 子命令，请确认是有意的'),
  }),
];

function inspectSql(texts: readonly string[]): Finding[] {
  const message = t('SQL 里有多条语句，已拦下（一次只能执行一条）');
  return [
    ...(texts.some(holdsStatements) ? [{ level: 'block', code: 'sql_multi_statement', message } as const] : []),
    ...texts
      .flatMap((text) =>
        findingAt(text, DESTRUCTIVE, {
          level: 'block',
          code: 'sql_destructive',
          message: t('SQL 里有删表 / 清表 / 无条件删除，已拦下'),
        }),
      )
      .slice(0, 1),
  ];
}

/** A semicolon within a value is none, as long as it is plain where values begin and end. */
function holdsStatements(sql: string): boolean {
  const bare = /\\|--|\/\*|#/.test(sql) ? sql : sql.replace(/'[^']*'/g, "''");
  return bare.split(';').filter((piece) => piece.trim() !== '').length > 1;
}

function findingAt(text: string, pattern: RegExp, finding: Finding): Finding[] {
  const at = text.search(pattern);
  return at < 0 ? [] : [{ ...finding, sample: sample(text, at) }];
}

/** The texts within a value; of a huge one only so many that looking at them stays cheap. */
export function flatten(value: unknown): string[] {
  const texts: string[] = [];
  const walk = (inner: unknown, depth: number): void => {
    if (depth > MAX_DEPTH || texts.length > MAX_TEXTS) return;
    if (typeof inner === 'string') texts.push(inner);
    else if (typeof inner === 'object' && inner !== null) for (const one of Object.values(inner)) walk(one, depth + 1);
  };
  walk(value, 0);
  return texts;
}
