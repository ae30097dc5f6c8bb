// What a tool does. The agent's own tools stand in one table. For the tools of connectors and of other agents there is
// nothing but their names and the names of their inputs: what those tell is guessed here, and nowhere else. Names are
// compared trimmed and in lower case.

import { TOOL_ROWS, TOOLS, type ToolRow } from '../../../agent/contract.ts';
import { readVerbName, SECOND_VERB } from '../../base/readVerbName.ts';
import { i18nKey } from '../../base/texts/translate.ts';

const names = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));

/** Of other agents. */
const GUESSED = {
  reads: names(
    `read view_file open_file notebook_read feishu_doc_read grep glob find_files
    codebase_search session_search memory_search list_dir ls tool_directory web_search websearch search_web
    internet_search web_fetch webfetch web_extract fetch_url http_get clarify ask_user update_plan vision_analyze
    ocr_extract view_image image_analyze analyze_image describe_image image_ocr ocr read_image image_to_text screenshot
    screen_capture browser_snapshot browser_navigate browser_screenshot browser_scroll browser_back browser_vision
    browser_console browser_get_images`,
  ),
  /** Their input names the file that they write. */
  writes: names(
    `patch_file file_write file_edit write edit multiedit create_file str_replace notebook_edit excel_write excel_append
    excel_patch`,
  ),
  runs: names(
    `bash execute_command run_command shell sh zsh cmd powershell pwsh exec exec_command run_shell_command shell_command
    local_shell run_in_terminal run_terminal_cmd`,
  ),
  sends: names('send_message email_send email_reply email_forward sms_send'),
} as const satisfies Record<ToolRow['does'], ReadonlySet<string>>;

const DEEDS = ['reads', 'writes', 'runs', 'sends'] as const;

/** Nothing when even the name doesn't tell. */
function deedOf(toolName: string): ToolRow['does'] | undefined {
  const name = toolName.trim().toLowerCase();
  return TOOL_ROWS.get(name)?.does ?? DEEDS.find((deed) => GUESSED[deed].has(name));
}

/** A call reads and changes nothing. */
export const isReadOnlyToolName = (toolName: string): boolean => deedOf(toolName) === 'reads';

/** A call writes the files that its input names. */
export const isFileEdit = (toolName: string): boolean => deedOf(toolName) === 'writes';

/** Also for the shells that connectors offer. */
export const isShellTool = (toolName: string): boolean =>
  deedOf(connectorToolSuffix(toolName.trim().toLowerCase()) ?? toolName) === 'runs';

/** Besides the shells of other agents. */
const GUESSED_TITLES: ReadonlyMap<string, string> = new Map([
  ['shell_exec', TOOLS.terminal.title],
  ['run_shell', TOOLS.terminal.title],
  ['patch', TOOLS.edit_file.title],
  ['apply_patch', TOOLS.edit_file.title],
  ['web_fetch', i18nKey('读取网页')],
  ['web_extract', i18nKey('读取网页')],
  ['web_search', i18nKey('搜索网页')],
  ['execute_code', i18nKey('运行代码')],
  ['email_send', i18nKey('发送邮件')],
  ['send_message', i18nKey('发送消息')],
  ['computer_use', i18nKey('操作电脑')],
  ['network_access', i18nKey('访问网络')],
  ['desktop_app_control', i18nKey('操作桌面应用')],
  ['delegate_task', i18nKey('委派子任务')],
]);

/** What people call the tool: a source text. */
export function toolTitle(toolName: string): string | undefined {
  const name = toolName.trim().toLowerCase();
  return TOOL_ROWS.get(name)?.title ?? (isShellTool(name) ? TOOLS.terminal.title : GUESSED_TITLES.get(name));
}

/** What an agent that knows no read-only turns must do without. */
export const ACTING_TOOLS: readonly string[] = [
  ...[...TOOL_ROWS].flatMap(([name, { does }]) => (does === 'reads' ? [] : [name])),
  ...[GUESSED.writes, GUESSED.runs, GUESSED.sends].flatMap((set) => [...set]),
  ...names('execute_code cronjob quorvane_config'),
];

/** Inputs that name files and folders, those first that are written. */
const PATH_INPUTS: readonly string[] = [
  ...names(
    `path file_path filepath filePath file filename notebook_path output_path target_path new_path destination dest paths
    files old_path source_path directory dir`,
  ),
];
const INPUTS: ReadonlyMap<string, ToolRow['inputs'][string] | 'sql'> = new Map([
  ...PATH_INPUTS.map((name) => [name.toLowerCase(), 'path'] as const),
  ...[...names('command commands cmd cmdline command_line commandline shell_command argv')].map(
    (name) => [name, 'command'] as const,
  ),
  ['sql', 'sql'],
]);

/** What an input of a call names; nothing when neither table nor name tells. */
export function inputKind(toolName: string, input: string): ToolRow['inputs'][string] | 'sql' | undefined {
  const name = input.toLowerCase();
  const own = TOOL_ROWS.get(toolName.trim().toLowerCase())?.inputs;
  return own && Object.hasOwn(own, name) ? own[name] : INPUTS.get(name);
}

/** The inputs that may name files and folders. */
export function pathInputs(toolName: string): readonly string[] {
  const own = TOOL_ROWS.get(toolName.trim().toLowerCase())?.inputs;
  return own ? Object.keys(own).filter((name) => own[name] === 'path') : PATH_INPUTS;
}

/** Actions of the embedded browser that may submit something. */
export const BROWSER_ACT_TOOLS = names(
  'browser_click browser_click_coords browser_type browser_press browser_select browser_fill browser_dialog browser_evaluate',
);

export interface ConnectorTool {
  readonly connector: string;
  readonly tool: string;
}

/** The parts of "mcp__github__list_issues" or, in the older form, "mcp_github_list_issues". */
export function connectorToolParts(name: string): ConnectorTool | undefined {
  const [, connector, tool] = /^mcp__(.+?)__(.+)$/.exec(name) ?? /^mcp_([^_]+)_(.+)$/.exec(name) ?? [];
  return connector && tool ? { connector, tool } : undefined;
}

export const connectorToolSuffix = (name: string): string | undefined => connectorToolParts(name)?.tool;

export const isReadOnlyConnectorToolName = (given: string): boolean => verbsOfConnectorTool(given).some(readVerbName);

/** Whether the tool of a connector deletes something, as far as its name tells. */
export const isDeletingConnectorTool = (given: string): boolean =>
  verbsOfConnectorTool(given).some((name) => /^(?:bulk_|batch_)?(?:delete|remove|drop|destroy|purge|erase)/.test(name));

/** Some connectors repeat their own name before the verb: "mcp__github__github_list_issues". */
function verbsOfConnectorTool(given: string): readonly string[] {
  const parts = connectorToolParts(given.trim().toLowerCase());
  if (!parts) return [];
  const own = `${parts.connector.replace(/[-.]+/g, '_')}_`;
  const { tool } = parts;
  return tool.startsWith(own) ? [tool, tool.slice(own.length)] : [tool];
}

/** Where the desktop judges each call by itself, and not the agent. */
export const mayRunInReadOnlyChat = (toolName: string): boolean =>
  TOOL_ROWS.has(toolName)
    ? isReadOnlyToolName(toolName)
    : /^(?:read|list|search|get|glob|grep|view|fetch)/i.test(toolName) && !SECOND_VERB.test(toolName.toLowerCase());

const TOOLSET_BY_NAME: readonly (readonly [toolset: string, name: RegExp])[] = [
  ['messaging', /^(?:send_message|wechat_desktop_send|yb_send_|(?:qqbot|wecom|feishu|telegram|slack|whatsapp)_send)/],
  ['email', /^email_(?:send|reply|forward)/],
  ['sms', /^sms_send/],
  ['social_ops', /^social_ops_(?:publish|auto_reply|schedule|run|post)/],
  ['voice_call', /^voice_(?:call|campaign)/],
  ['voice_notify', /^voice_notify/],
  ['cronjob', /^cronjob$/],
];

/** Toolsets whose calls act on the outside world. */
export const EXTERNAL_TOOLSETS: ReadonlySet<string> = new Set(TOOLSET_BY_NAME.map(([toolset]) => toolset));

export const externalToolsetOf = (name: string): string | undefined =>
  TOOLSET_BY_NAME.find(([, pattern]) => pattern.test(name.toLowerCase()))?.[0];

const MUST_CONFIRM_TOOLS: ReadonlyMap<string, string> = new Map([
  ['social_ops_publish', 'publishes a post'],
  ['social_ops_post', 'publishes a post'],
  ['sms_send', 'sends a real text message'],
]);
const FUNDS_TOKENS = names(
  'pay payment payments payout payouts refund refunds remit remittance withdraw funds purchase',
);
const AD_TOKENS = names('ad ads advert advertising campaign campaigns');
const MAIL_TOKENS = names('mail mails email emails gmail');

const nameTokens = (name: string): readonly string[] =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .toLowerCase()
    .split(/[^a-z\d]+/);

/** Why a tool's call is real and can't be taken back, as far as its name tells. */
export function mustConfirmReason(given: string): string | undefined {
  const name = given.trim();
  const own = MUST_CONFIRM_TOOLS.get(name);
  if (own || name === '' || readVerbName(connectorToolSuffix(name) ?? name)) return own;
  const tokens = nameTokens(name);
  const has = (set: ReadonlySet<string>) => tokens.some((token) => set.has(token));
  if (has(FUNDS_TOKENS)) return 'moves money';
  if (tokens.includes('publish') && has(AD_TOKENS)) return 'publishes an ad campaign';
  return tokens.includes('sendmail') || (tokens.includes('send') && has(MAIL_TOKENS))
    ? 'sends a real email'
    : undefined;
}
