// The names of agent tools and what they tell about a tool.

/** Calls that read and change nothing. */
export const READ_ONLY_TOOLS: ReadonlySet<string> = new Set(
  `read_file read view_file open_file notebook_read feishu_doc_read skill_view skills_search skills_list search_files
  grep glob find_files codebase_search session_search memory_search list_directory list_dir ls tool_directory web_search
  websearch search_web internet_search web_fetch webfetch web_extract fetch_url http_get clarify ask_user update_plan
  vision_analyze ocr_extract view_image image_analyze analyze_image describe_image image_ocr ocr read_image image_to_text
  screenshot screen_capture browser_snapshot browser_navigate browser_screenshot browser_scroll browser_back
  browser_vision browser_console browser_get_images`.split(/\s+/),
);

/** Calls whose input names the file that they write. */
export const WRITE_TOOLS: ReadonlySet<string> = new Set(
  `write_file edit_file patch_file file_write file_edit write edit multiedit create_file str_replace notebook_edit
  excel_write excel_append excel_patch`.split(/\s+/),
);

const SHELL_TOOLS: ReadonlySet<string> = new Set(
  `terminal bash execute_command run_command shell sh zsh cmd powershell pwsh exec exec_command run_shell_command
  shell_command local_shell run_in_terminal run_terminal_cmd`.split(/\s+/),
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

/** Also for the shells that connectors offer. */
export function isShellTool(toolName: string): boolean {
  const name = toolName.trim().toLowerCase();
  return SHELL_TOOLS.has(connectorToolParts(name)?.tool ?? name);
}
