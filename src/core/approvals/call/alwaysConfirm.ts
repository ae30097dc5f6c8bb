// What a person must confirm in every mode: no rule and no level makes these run unasked.

import type { CommandSegment } from '../command/analyze.ts';
import { normalizeForMatch } from '../command/normalize.ts';
import { type ReadCommand, readingsOf } from '../rules/match.ts';
import type { ExecPolicyRule } from '../rules/rule.ts';
import { mustConfirmReason } from '../toolNames.ts';
import { DANGEROUS_COMMANDS, dangerTest, linesOf } from './dangerousCommands.ts';
import { detectDelete, detectForcePush } from './deletion.ts';
import type { SubjectCategory, ToolSubject } from './subjects.ts';

export interface ConfirmEntry {
  /** A source text, translated when shown. */
  readonly reason: string;
  readonly appliesTo: readonly (SubjectCategory | 'tool')[];
  /** Searched in "tool(text)", or in the name for "tool". */
  readonly pattern?: RegExp;
  readonly detect?: (command: ReadCommand, segment: CommandSegment) => boolean;
  /** Looks at whole pipelines in place of their parts. */
  readonly granularity?: 'pipeline';
  /** The beginnings of commands, for the agent's own rules. */
  readonly commands?: string;
}

export const OPAQUE_COMMAND_REASON = '命令无法完整读懂';
const MAX_MATCHED_CHARACTERS = 256_000;

const DELETES = '删除文件';
const REWRITES_REMOTE = '强制推送或删除远程分支';
const CHANGES_DATA = '清空或删除数据库内容';
const READS_SECRETS = '读取密码或密钥';

const SYSTEM_FOLDER =
  /^\/(?:\*|(?:bin|boot|etc|home|lib\w*|opt|root|sbin|usr|var|Users|System|Library|Applications)(?:\/\*?)?)?$/;
const SECRET_FILE =
  /\.ssh[/\\](?!config\b|known_hosts|authorized_keys)[\w.-]+(?<!\.pub)(?![\w.-])|\.aws[/\\]credentials|\.gnupg[/\\]|\/etc\/(?:shadow|sudoers)|\.git-credentials|\.netrc|\.kube[/\\]config|Login Data|\.docker[/\\]config\.json/;
const USES_KEYS = /^(?:ssh\S*|scp|sftp|rsync|git|ls|dir|stat|chmod|test|\[\[?|mkdir|kubectl|docker)$/;
const SQL_CHANGES = String.raw`\b(?:drop\s+(?:table|database|schema|view|user|role|column|index)|truncate\s+(?:table\s+)?\w+|delete\s+from)\b`;
const SQL_CLIENT = String.raw`\b(?:psql|mysql|mariadb|sqlite3?|sqlcmd|osql|duckdb|clickhouse\S*|mongosh?|cockroach)\b`;
const MONGO_CHANGES = String.raw`\bdropDatabase\b|\.drop\(|\bdeleteMany\(`;

export const ALWAYS_CONFIRM: readonly ConfirmEntry[] = [
  {
    reason: DELETES,
    appliesTo: ['command'],
    detect: ({ program, args }) => detectDelete(program, args),
    commands: 'rm\nrmdir\nunlink\nshred\ndel\nrd\nerase\nremove-item\ngit clean -f',
  },
  {
    reason: DELETES,
    appliesTo: ['command'],
    granularity: 'pipeline',
    pattern: /\|\s*(?:rm|del|rd|erase)(?:\s+-\w+)*(?: \||$)/i,
  },
  {
    reason: DELETES,
    appliesTo: ['tool'],
    pattern:
      /(?:delete|remove|erase|unlink|trash|wipe)\w*(?:file|folder|dir|path)|(?:file|folder|dir)\w*_(?:delete|remove|trash)/i,
  },
  {
    reason: REWRITES_REMOTE,
    appliesTo: ['command'],
    detect: ({ program, args }) => detectForcePush(program, args),
    commands: 'git push --force\ngit push -f\ngit push --force-with-lease\ngit push --delete\ngit push --mirror',
  },
  {
    reason: '以管理员权限运行',
    appliesTo: ['command'],
    detect: (_, { privileged }) => privileged,
    commands: 'sudo\ndoas\npkexec',
  },
  {
    reason: '运行从网络下载的代码',
    appliesTo: ['command'],
    granularity: 'pipeline',
    pattern:
      /\b(?:curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod)\b.*\|\s*(?:\S+\s+)?(?:\S*\/)?(?:\w{0,2}sh|iex|invoke-expression)\b/is,
  },
  { reason: '耗尽系统资源', appliesTo: ['command'], granularity: 'pipeline', pattern: /(?:^| \| )(\S+) \| \1(?: \||$)/ },
  {
    reason: '格式化或改写磁盘',
    appliesTo: ['command'],
    detect: ({ program, args }, { text }) =>
      (program === 'format' && args.some((word) => /^[a-z]:/i.test(word))) ||
      (program === 'dd' && args.some((word) => /^of=\/dev\/(?!null|std)/.test(word))) ||
      />\s*\/dev\/(?:sd|hd|vd|xvd|nvme|mmcblk|r?disk|mapper)/.test(text),
  },
  {
    reason: '修改系统账户或权限',
    appliesTo: ['command'],
    detect: ({ program, args }) =>
      /^(?:chmod|chown|chgrp|icacls|setfacl)$/.test(program) &&
      args.some((word) => /^(?:-[a-zA-Z]*R|--rec|\/t$)/i.test(word)) &&
      args.some((word) => SYSTEM_FOLDER.test(word) || /^[a-z]:[\\/]?$/i.test(word)),
  },
  {
    reason: '销毁云端或集群资源',
    appliesTo: ['command'],
    detect: ({ program, args }) =>
      /^(?:aws|gcloud|az|doctl|ibmcloud|oci|aliyun|tccli|hcloud|linode-cli)$/.test(program) &&
      args.some((word) =>
        /^(?:delete|terminate|destroy|remove|purge|deregister|release)(?:-|$)|^Delete[A-Z]/.test(word),
      ),
  },
  {
    reason: CHANGES_DATA,
    appliesTo: ['command'],
    granularity: 'pipeline',
    pattern: new RegExp(`^(?=[^]*${SQL_CLIENT})(?=[^]*(?:${SQL_CHANGES}|${MONGO_CHANGES}))`, 'i'),
  },
  { reason: CHANGES_DATA, appliesTo: ['command'], pattern: new RegExp(String.raw`^[^(]*\(${SQL_CHANGES}`, 'i') },
  { reason: CHANGES_DATA, appliesTo: ['sql'], pattern: new RegExp(SQL_CHANGES, 'i') },
  {
    reason: READS_SECRETS,
    appliesTo: ['command'],
    detect: ({ program }, { text }) => !USES_KEYS.test(program) && SECRET_FILE.test(text),
  },
  { reason: READS_SECRETS, appliesTo: ['path'], pattern: SECRET_FILE },
  ...DANGEROUS_COMMANDS.map((entry): ConfirmEntry => {
    return { reason: entry.reason, appliesTo: ['command'], detect: dangerTest(entry), commands: entry.commands };
  }),
];

/** What the names of tools tell, and how a person reads it. */
const TOOL_REASONS: Readonly<Record<string, string>> = {
  'moves money': '资金操作',
  'publishes an ad campaign': '投放广告',
  'sends a real email': '发送真实邮件',
  'publishes a post': '对外发布内容',
  'sends a real text message': '发送真实短信',
};

/** The same actions as rules that ask, for an agent that judges commands itself. */
export const BUILTIN_CONFIRM_RULES: readonly ExecPolicyRule[] = ALWAYS_CONFIRM.flatMap(({ reason, commands }) =>
  commands === undefined
    ? []
    : linesOf(commands).map((line): ExecPolicyRule => {
        return { id: `builtin:${line}`, pattern: line.split(' '), decision: 'prompt', justification: reason };
      }),
);

const stripShellNoise = (text: string) => text.replace(/["'\\^`]/g, '');

export function textHit({ pattern }: ConfirmEntry, text: string): boolean {
  if (!pattern) return false;
  const bare = stripShellNoise(text);
  return pattern.test(text) || (bare !== text && pattern.test(bare));
}

export const segmentDetect = ({ detect }: ConfirmEntry, segment: CommandSegment): boolean =>
  detect !== undefined && readingsOf(segment).some((command) => detect(command, segment));

/** Why a person must confirm a call; empty when nobody must. */
export function collectHighRisk(toolName: string, subjects: readonly ToolSubject[]): string[] {
  const tool = normalizeForMatch(toolName);
  const reasons = new Set<string>();
  const own = TOOL_REASONS[mustConfirmReason(tool.trim().toLowerCase()) ?? ''];
  if (own) reasons.add(own);
  for (const entry of ALWAYS_CONFIRM) {
    if (entry.appliesTo.includes('tool') && textHit(entry, tool)) reasons.add(entry.reason);
  }
  for (const { category, text, analysis } of subjects) {
    if (analysis ? analysis.opaque.length > 0 : text.length > MAX_MATCHED_CHARACTERS)
      reasons.add(OPAQUE_COMMAND_REASON);
    if (!analysis && text.length > MAX_MATCHED_CHARACTERS) continue;
    const described = analysis ? '' : `${tool}(${normalizeForMatch(text)})`;
    for (const entry of ALWAYS_CONFIRM) {
      if (reasons.has(entry.reason) || !entry.appliesTo.includes(category)) continue;
      const hits = !analysis
        ? textHit(entry, described)
        : entry.granularity === 'pipeline'
          ? analysis.pipelines.some((pipeline) => textHit(entry, pipeline))
          : analysis.segments.some(
              (segment) => segmentDetect(entry, segment) || textHit(entry, `${tool}(${segment.text})`),
            );
      if (hits) reasons.add(entry.reason);
    }
  }
  return [...reasons];
}
