// Which toolsets a step needs. People or a plan say so; otherwise the words of its task tell. Nothing means that the agent
// gets all of them.

import { TOOL_ROWS } from '../../../agent/contract.ts';
import { list, record, text } from '../../base/loose.ts';
import { connectorToolParts, externalToolsetOf } from '../../core/approvals/toolNames.ts';
import type { NodeConfig } from './document/definition.ts';

/** Of other agents and connectors; the first row that matches counts. */
const TOOLSET_BY_PREFIX: readonly (readonly [prefix: RegExp, toolset: string])[] = [
  [/^email_/, 'email'],
  [/^browser_/, 'browser'],
  [/^(?:web_|web(?:fetch|search)|fetch_url|http_get|search_web|internet_search)/, 'web'],
  [/^(?:session_search)/, 'session_search'],
  [/^(?:todo|update_plan)/, 'todo'],
  [/^(?:clarify|ask_user)/, 'clarify'],
  [/^memory/, 'memory'],
  [/^skills?_/, 'skills'],
  [/^(?:vision_|view_image|analyze_image|ocr)/, 'vision'],
  [/^image_generate/, 'image_gen'],
  [/^(?:tts|text_to_speech)/, 'tts'],
  [/^video_/, 'video'],
  [/^execute_code/, 'code_execution'],
  [/^(?:excel|word|ppt|office)_/, 'office'],
  [/^pdf_/, 'pdf'],
  [/^(?:db_|data[._]db|data_query)/, 'data_query'],
  [/^(?:erp_|data[._]erp)/, 'erp_biz'],
  [/^computer_/, 'computer_use'],
  [/^delegate_/, 'delegation'],
  [/^kanban_/, 'kanban'],
  [/^social_ops_/, 'social_ops'],
  [/^(?:terminal|bash|shell|run_command|execute_command)/, 'terminal'],
  [/^(?:file_|read_|write_|edit_|patch|list_dir|glob|grep)/, 'file'],
];

/** What every step may use, whatever it works on. */
const USUAL = ['todo', 'clarify', 'memory', 'skills', 'session_search'];
/** Numbers come from a source and are computed by code. */
const DATA_STEP = [...USUAL, 'data_query', 'erp_biz', 'file', 'terminal', 'code_execution', 'office', 'pdf'];
const HELPER = ['web', 'search', 'browser', 'file', 'terminal', 'code_execution', 'office', 'pdf', 'vision', 'skills'];
/** Helpers are many: they neither ask people, nor write to them, nor start others. */
const NOT_FOR_HELPERS: ReadonlySet<string> = new Set([
  ...['clarify', 'memory', 'messaging', 'email', 'sms', 'social_ops', 'voice_call', 'voice_notify', 'cronjob'],
  ...['delegation', 'dynamic_workflow', 'cluster_orchestration', 'kanban'],
]);

type Words = readonly (readonly [words: RegExp, toolsets: readonly string[]])[];

const ACTIONS: Words = [
  [/发送|发给|发到|群发|转发|通知|推送|提醒|发.{0,6}(?:邮件|消息)|\b(?:send|notify|message|mail)\b/i, ['messaging']],
  [
    /网页|网站|官网|网上|上网|联网|搜索|浏览器|\b(?:web|websites?|online|browser|search)\b/i,
    ['web', 'search', 'browser'],
  ],
  [/图片|海报|配图|插画|封面|\b(?:images?|pictures?|posters?)\b/i, ['image_gen', 'vision']],
  [/视频|短片|\bvideos?\b/i, ['video']],
  [/配音|朗读|\b(?:voice-?over|read aloud)\b/i, ['tts']],
  [/小红书|公众号|微博|抖音|社交媒体|\bsocial media\b/i, ['social_ops']],
];
const MEANS: Words = [
  [/邮件|邮箱|\be-?mails?\b/i, ['email']],
  [/excel|表格|word|ppt|幻灯片|文档|\boffice\b/i, ['office', 'file']],
  [/pdf/i, ['pdf', 'file']],
  [/python|代码|脚本|计算|\b(?:code|scripts?)\b/i, ['code_execution', 'terminal', 'file']],
  [/数据库|\b(?:sql|databases?)\b/i, ['data_query']],
  [/\berp\b|用友|金蝶/i, ['erp_biz']],
  [/文件|\bfiles?\b/i, ['file']],
  [/命令行|终端|\b(?:terminal|shell)\b/i, ['terminal']],
];
const MAIL = /邮件|邮箱|\be-?mails?\b/i;
/** Their words say nothing about the task. */
const PLACES = /(?:https?:\/\/|www\.|(?<!\w)(?:[a-z]:[\\/]|~?\/))[^\s，。；、）】"']+/gi;
/** The workflow does that itself. */
const ORCHESTRATION = /工作流|编排|子任务|多智能体|委派|\b(?:workflow|orchestrat\w*|delegat\w*|subagents?)\b/i;

const matching = (table: Words, words: string): string[] =>
  table.flatMap(([pattern, toolsets]) => (pattern.test(words) ? toolsets : []));
const orNothing = (toolsets: readonly string[]): string[] | undefined =>
  toolsets.length > 0 ? [...new Set(toolsets)] : undefined;

export function toolsetOfTool(toolName: string): string | undefined {
  const name = toolName.trim().toLowerCase();
  const connector = connectorToolParts(name)?.connector;
  if (connector) return `mcp-${connector}`;
  return (
    TOOL_ROWS.get(name)?.toolset ??
    externalToolsetOf(name) ??
    TOOLSET_BY_PREFIX.find(([prefix]) => prefix.test(name))?.[1]
  );
}

export function dataNodeToolsets(task: string): string[] {
  const words = task.replace(PLACES, ' ');
  const toolsets = [...DATA_STEP, ...matching(ACTIONS, words)];
  return [...new Set([...toolsets, ...(toolsets.includes('messaging') && MAIL.test(words) ? ['email'] : [])])];
}

export interface ToolsetOptions {
  /** The step's name. */
  readonly name?: string | undefined;
  /** One of many who share the step's work. */
  readonly helper?: boolean | undefined;
}

const taskOf = ({ goal, prompt, deliverable }: NodeConfig, name = '', extraText = ''): string =>
  [name, goal, prompt, deliverable, extraText].filter(Boolean).join('\n');

const declaredBy = ({ toolsets }: NodeConfig): string[] | undefined =>
  orNothing(
    list(toolsets)
      .map((toolset) => text(toolset).trim())
      .filter((toolset) => toolset !== ''),
  );

export function resolveNodeToolsets(config: NodeConfig, options: ToolsetOptions = {}): string[] | undefined {
  const { name, helper = false } = options;
  const forData = () => (helper ? DATA_STEP : dataNodeToolsets(taskOf(config, name)));
  const base = declaredBy(config) ?? (config.involvesData === true ? forData() : undefined);
  return helper ? (base ?? HELPER).filter((toolset) => !NOT_FOR_HELPERS.has(toolset)) : base;
}

/** A plan names tools in its own words, such as "Excel" or "web search". */
export function preferredToolsetsFromPlanTools(tools: readonly unknown[]): string[] {
  const phrases = tools.map((tool) => text(tool).trim()).filter((tool) => tool !== '' && !ORCHESTRATION.test(tool));
  const found = phrases.flatMap((phrase) => toolsetOfTool(phrase) ?? matching([...ACTIONS, ...MEANS], phrase));
  return found.length > 0 ? [...new Set([...found, ...USUAL])] : [];
}

const inferNodeToolsets = (task: string): string[] | undefined =>
  orNothing(matching([...ACTIONS, ...MEANS], task.replace(PLACES, ' ')));

/** What the step is expected to use: other tools are a sign that it strays. */
export function preferredBaseToolsets(
  config: NodeConfig,
  { name, extraText }: { readonly name?: string | undefined; readonly extraText?: string | undefined } = {},
): string[] | undefined {
  return (
    declaredBy(config) ??
    orNothing(preferredToolsetsFromPlanTools(list(record(config.plan).tools))) ??
    resolveNodeToolsets(config, { name }) ??
    inferNodeToolsets(taskOf(config, name, extraText))
  );
}
