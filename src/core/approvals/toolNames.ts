// The names of agent tools and what they tell about a tool. Names are compared trimmed and in lower case.

const names = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));

/** Calls that read and change nothing. */
export const READ_ONLY_TOOLS = names(
  `read_file read view_file open_file notebook_read feishu_doc_read skill_view skills_search skills_list search_files
  grep glob find_files codebase_search session_search memory_search list_directory list_dir ls tool_directory web_search
  websearch search_web internet_search web_fetch webfetch web_extract fetch_url http_get clarify ask_user update_plan
  vision_analyze ocr_extract view_image image_analyze analyze_image describe_image image_ocr ocr read_image image_to_text
  screenshot screen_capture browser_snapshot browser_navigate browser_screenshot browser_scroll browser_back
  browser_vision browser_console browser_get_images`,
);

/** Calls whose input names the file that they write. */
export const WRITE_TOOLS = names(
  `write_file edit_file patch_file file_write file_edit write edit multiedit create_file str_replace notebook_edit
  excel_write excel_append excel_patch`,
);

export const SHELL_TOOLS = names(
  `terminal bash execute_command run_command shell sh zsh cmd powershell pwsh exec exec_command run_shell_command
  shell_command local_shell run_in_terminal run_terminal_cmd`,
);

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

/** Also for the shells that connectors offer. */
export function isShellTool(toolName: string): boolean {
  const name = toolName.trim().toLowerCase();
  return SHELL_TOOLS.has(connectorToolSuffix(name) ?? name);
}

const READ_VERB = /^(?:get|list|search|read|find|fetch|view|show|query|describe|lookup|count|check|inspect)(?![a-z])/;

export const readVerbName = (name: string): boolean => READ_VERB.test(name);

export const isReadOnlyToolName = (name: string): boolean => READ_ONLY_TOOLS.has(name);

/** Some connectors repeat their own name before the verb: "mcp__github__github_list_issues". */
export function isReadOnlyConnectorToolName(given: string): boolean {
  const parts = connectorToolParts(given.trim().toLowerCase());
  if (!parts) return false;
  const own = `${parts.connector.replace(/[-.]+/g, '_')}_`;
  const { tool } = parts;
  return readVerbName(tool) || (tool.startsWith(own) && readVerbName(tool.slice(own.length)));
}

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
