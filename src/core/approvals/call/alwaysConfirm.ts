// What a person must confirm in every mode: no rule and no level makes these run unasked.

import { readVerbName } from '../../../base/readVerbName.ts';
import { i18nKey } from '../../../base/texts/translate.ts';
import type { CommandAnalysis, CommandSegment } from '../command/analyze.ts';
import { WRITTEN_RUNS_LATER } from '../command/filesRunLater.ts';
import { normalizeForMatch } from '../command/normalize.ts';
import { type ReadCommand, readingsOf } from '../rules/match.ts';
import type { ExecPolicyRule } from '../rules/rule.ts';
import { connectorToolSuffix, isDeletingConnectorTool, isReadOnlyToolName, mustConfirmReason } from '../toolNames.ts';
import { deletesInCloud } from './cloudDeletion.ts';
import { commandsIn, DANGEROUS_COMMANDS, dangersOf } from './dangerousCommands.ts';
import { detectDelete, detectDiscard, detectForcePush, emptiesFile } from './deletion.ts';
import { endsOurProcesses } from './endingProcesses.ts';
import { pushesToNewRemote, sendsAway, sendsVariable } from './sending.ts';
import type { ToolSubject } from './subjects.ts';
import {
  changesInstructions,
  changesWhatMayRun,
  changesWhatRunsLater,
  INSTRUCTS_EMPLOYEES,
  namesSecret,
  readsSecret,
  SAYS_WHAT_MAY_RUN,
} from './watchedFiles.ts';

/** One danger, and where it shows. */
interface ConfirmEntry {
  /** A source text, translated when shown. */
  readonly reason: string;
  /** In the name of the tool. */
  readonly tool?: RegExp;
  /**
   * Judges one reading of one segment. The segment is passed along for its "privileged" mark and
   * its text, where DISK looks for a redirection.
   */
  readonly command?: (command: ReadCommand, segment: CommandSegment) => boolean;
  /**
   * Tested against the text of each whole pipeline, with " | " between the commands. No pattern in
   * this table has the g flag: with it, "test" would remember where it stopped and could miss the
   * next match.
   */
  readonly pipeline?: RegExp;
  /**
   * Of a path that the call reads or changes. Only "test" is asked for, so that a plain function
   * such as namesSecret fits as well as a pattern.
   */
  readonly path?: Pick<RegExp, 'test'>;
  /** Of a path that the call may change. */
  readonly changedPath?: RegExp;
  /**
   * The names "path" and "sql" must equal the categories of a subject, because reasonsOfValue
   * picks the field by the category.
   */
  readonly sql?: RegExp;
  /** The beginnings of such commands, for an agent that judges commands itself. */
  readonly commands?: string;
}

/**
 * Also added by assessToolCall when the input of a shell tool couldn't be read to the end.
 */
export const OPAQUE_COMMAND_REASON = i18nKey('命令无法完整读懂');
/**
 * Used by the table for a single command and by reasonsOfCommand for the segments together; one
 * shared text lets the set in collectHighRisk fold both into one reason.
 */
const SENDS_AWAY = i18nKey('把本机数据发送到外部');
/**
 * A longer path or statement isn't matched at all but counts as unreadable, so a person is asked
 * instead of the patterns running over it.
 */
const MAX_MATCHED_CHARACTERS = 256_000;

const SYSTEM_FOLDER =
  /^(?:[a-z]:[\\/]?|\/(?:\*|(?:bin|boot|etc|home|lib\w*|opt|root|sbin|usr|var|Users|System|Library|Applications)(?:\/\*?)?)?)$/i;
/**
 * A redirection onto a device, as in "> /dev/sda"; "> /dev/null" doesn't match.
 */
const DISK = />\s*\/dev\/(?:sd|hd|vd|xvd|nvme|mmcblk|r?disk|mapper)/;
/**
 * Two lookaheads from the start of the pipeline: one wants a downloader somewhere, the other a
 * shell right after a " | ". One word and a folder may precede the shell, so "curl x | sudo
 * /bin/bash" matches.
 */
const DOWNLOAD_TO_SHELL =
  /^(?=[\s\S]*\b(?:curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod)\b)(?=[\s\S]* \| (?:\S+ )?(?:\S*\/)?(?:\w{0,2}sh|iex|invoke-expression)\b)/i;
/**
 * Its source is built into DATABASE_CHANGE too, so a statement added here also counts in a command
 * that runs a database client.
 */
const SQL_CHANGE =
  /\b(?:drop\s+(?:table|database|schema|view|user|role|column|index)|truncate\s+(?:table\s+)?\w+|delete\s+from)\b/i;
/**
 * Needs a database client as well as a change, as in "psql -c 'DROP TABLE a'". Taking the source
 * of SQL_CHANGE leaves its flags behind, hence the "i" given again.
 */
const DATABASE_CHANGE = new RegExp(
  String.raw`^(?=[\s\S]*\b(?:psql|mysql|mariadb|sqlite3?|sqlcmd|osql|duckdb|clickhouse\S*|mongosh?|cockroach)\b)` +
    String.raw`(?=[\s\S]*(?:${SQL_CHANGE.source}|\bdropDatabase\b|\.drop\(|\bdeleteMany\())`,
  'i',
);

/**
 * Each field serves one reader: "tool" deletionsByName, "command" and "pipeline" reasonsOfCommand,
 * the paths and "sql" reasonsOfValue, "commands" the rules for the agent. An entry is skipped
 * wherever it lacks the field. The order here is the order in which reasons are shown within one
 * such pass.
 */
export const ALWAYS_CONFIRM: readonly ConfirmEntry[] = [
  {
    reason: i18nKey('删除文件'),
    tool: /(?:delete|remove|erase|unlink|trash|wipe)\w*(?:file|folder|dir|path)|(?:file|folder|dir)\w*_(?:delete|remove|trash)/i,
    command: ({ program, args }, { text }) => detectDelete(program, args) || emptiesFile(text),
    // What PowerShell deletes may come from the command before.
    pipeline: /\|\s*(?:rm|del|rd|erase)(?:\s+-\w+)*(?: \||$)/i,
    commands: 'rm, rmdir, unlink, shred, del, rd, erase, remove-item, git clean -f',
  },
  {
    reason: i18nKey('强制推送或删除远程分支'),
    command: ({ program, args }) => detectForcePush(program, args),
    commands: 'git push --force, git push -f, git push --force-with-lease, git push --delete, git push --mirror',
  },
  {
    reason: i18nKey('以管理员权限运行'),
    // Privilege belongs to the segment, so every reading of it yields this reason again; the set
    // in collectHighRisk folds them.
    command: (_, { privileged }) => privileged,
    commands: 'sudo, doas, pkexec, runas',
  },
  { reason: i18nKey('丢弃未提交的改动或历史'), command: ({ program, args }) => detectDiscard(program, args) },
  { reason: i18nKey('运行从网络下载的代码'), pipeline: DOWNLOAD_TO_SHELL },
  // A program that feeds itself, as in a fork bomb.
  { reason: i18nKey('耗尽系统资源'), pipeline: /(?:^| \| )(\S+) \| \1(?: \||$)/ },
  // With every process of the user.
  { reason: i18nKey('关机或重启'), command: ({ program, args }) => program === 'kill' && args.at(-1) === '-1' },
  {
    reason: i18nKey('格式化或改写磁盘'),
    // "format" needs a drive such as "c:", and "dd" a device other than null or the standard
    // streams: "of=/dev/sda" counts, "of=/dev/null" doesn't. The last test holds for any program,
    // since any output can be redirected.
    command: ({ program, args }, { text }) =>
      (program === 'format' && args.some((word) => /^[a-z]:/i.test(word))) ||
      (program === 'dd' && args.some((word) => /^of=\/dev\/(?!null|std)/.test(word))) ||
      DISK.test(text),
  },
  {
    reason: i18nKey('修改系统账户或权限'),
    // Both a recursive option and a system folder are needed: "chmod -R 777 /etc" counts, "chmod
    // 777 /etc" and "chmod -R 755 ./build" don't.
    command: ({ program, args }) =>
      /^(?:chmod|chown|chgrp|icacls|setfacl)$/.test(program) &&
      args.some((word) => /^(?:-[a-zA-Z]*R|--rec|\/t$)/i.test(word)) &&
      args.some((word) => SYSTEM_FOLDER.test(word)),
  },
  {
    reason: i18nKey('销毁云端或集群资源'),
    command: deletesInCloud,
  },
  {
    reason: i18nKey('清空或删除数据库内容'),
    // The statement must begin the segment. In "echo drop table a" it is found at index 5, so a
    // mere mention doesn't count; within other commands, "pipeline" asks for a database client as
    // well.
    command: (_, { text }) => SQL_CHANGE.exec(text)?.index === 0,
    pipeline: DATABASE_CHANGE,
    sql: SQL_CHANGE,
  },
  {
    reason: i18nKey('读取密码或密钥'),
    // The entry has "path" and not "changedPath", so a tool that only reads is held up too, as
    // read_file is for "~/.ssh/id_rsa".
    command: (command, { text }) => readsSecret(command, text),
    path: { test: namesSecret },
  },
  {
    reason: i18nKey('修改以后会自动运行的文件'),
    command: (command, { text }) => changesWhatRunsLater(command, text),
    changedPath: WRITTEN_RUNS_LATER,
  },
  {
    reason: i18nKey('修改所有 AI 员工以后都会照做的说明'),
    command: (command, { text }) => changesInstructions(command, text),
    changedPath: INSTRUCTS_EMPLOYEES,
  },
  {
    reason: i18nKey('修改审批设置'),
    command: (command, { text }) => changesWhatMayRun(command, text),
    changedPath: SAYS_WHAT_MAY_RUN,
  },
  { reason: SENDS_AWAY, command: (command, { text }) => sendsAway(command, text) },
];

/** What the name of a tool tells, and how a person reads it. */
const TOOL_REASONS: Readonly<Record<string, string>> = {
  'moves money': i18nKey('资金操作'),
  'publishes an ad campaign': i18nKey('投放广告'),
  'sends a real email': i18nKey('发送真实邮件'),
  'publishes a post': i18nKey('对外发布内容'),
  'sends a real text message': i18nKey('发送真实短信'),
};

/** The same dangers as rules that ask, for an agent that judges commands itself. */
export const BUILTIN_CONFIRM_RULES: readonly ExecPolicyRule[] = [...ALWAYS_CONFIRM, ...DANGEROUS_COMMANDS].flatMap(
  ({ reason, commands }) =>
    commands === undefined
      ? []
      : commandsIn(commands).map((line): ExecPolicyRule => {
          // The line becomes the id, so no line may stand twice in the two tables. "git clean -f"
          // gives the pattern "git", "clean", "-f".
          return { id: `builtin:${line}`, pattern: line.split(' '), decision: 'prompt', justification: reason };
        }),
);

/**
 * May yield the same reason several times; collectHighRisk removes the repeats.
 */
function* reasonsOfCommand({ opaque, pipelines, segments }: CommandAnalysis): Generator<string> {
  // One unreadable piece is enough, and the rest is still judged, so that the person sees the
  // known dangers as well.
  if (opaque.length > 0) yield OPAQUE_COMMAND_REASON;
  for (const segment of segments) {
    for (const command of readingsOf(segment)) {
      // A segment may be read in several ways, and one dangerous reading suffices.
      for (const entry of ALWAYS_CONFIRM) if (entry.command?.(command, segment)) yield entry.reason;
      yield* dangersOf(command);
    }
  }
  // These get the whole list of segments, unlike the checks above, which see one at a time.
  if (sendsVariable(segments) || pushesToNewRemote(segments)) yield SENDS_AWAY;
  if (endsOurProcesses(segments)) yield i18nKey('可能结束本应用自己的进程');
  // Pipelines span segments, so they are tested once after the loop and not for each segment.
  for (const { reason, pipeline } of ALWAYS_CONFIRM) {
    if (pipeline && pipelines.some((text) => pipeline.test(text))) yield reason;
  }
}

function* reasonsOfValue({ category, text }: ToolSubject, onlyReads: boolean): Generator<string> {
  // Comes before the look at the category, so a value of any kind that is too long counts as
  // unreadable.
  if (text.length > MAX_MATCHED_CHARACTERS) yield OPAQUE_COMMAND_REASON;
  else if (category === 'path' || category === 'sql') {
    const normalized = normalizeForMatch(text);
    for (const entry of ALWAYS_CONFIRM) {
      // A tool that only reads may name such a file freely: read_file on "~/.bashrc" gives no
      // reason, write_file would.
      const isChanged = category === 'path' && !onlyReads && entry.changedPath?.test(normalized);
      if (isChanged || entry[category]?.test(normalized)) yield entry.reason;
    }
  }
}

/** Files, or whatever else a connector keeps. */
function deletionsByName(tool: string): readonly string[] {
  const ofFiles = ALWAYS_CONFIRM.filter((entry) => entry.tool?.test(tool)).map(({ reason }) => reason);
  // The general reason is only a fallback: "delete_file" is already named by the table, while
  // "delete_customer" matches no file pattern and gets this one.
  return ofFiles.length === 0 && isDeletingConnectorTool(tool) ? [i18nKey('删除数据')] : ofFiles;
}

/** Why a person must confirm a call; empty when nobody must. */
export function collectHighRisk(toolName: string, subjects: readonly ToolSubject[]): string[] {
  const tool = normalizeForMatch(toolName).trim().toLowerCase();
  // For a connector's tool the verb is sought in the part after the connector's name, otherwise in
  // the whole name.
  const onlyReads = isReadOnlyToolName(tool) || readVerbName(connectorToolSuffix(tool) ?? tool);
  // Turns the English reason into a source text, as "moves money" for "create_refund". A reason
  // without a row in TOOL_REASONS adds nothing, so a new one needs a row there.
  const byName = TOOL_REASONS[mustConfirmReason(tool) ?? ''];
  // A command must arrive with its analysis, which assessToolCall attaches; without one,
  // reasonsOfValue would check nothing but its length.
  const reasons = [
    ...(byName ? [byName] : []),
    ...deletionsByName(tool),
    ...subjects.flatMap((subject) => [
      ...(subject.analysis ? reasonsOfCommand(subject.analysis) : reasonsOfValue(subject, onlyReads)),
    ]),
  ];
  // A set keeps the order of first appearance, so what the name tells stays ahead of what the
  // input tells.
  return [...new Set(reasons)];
}
