// All tools, and which of them a turn offers.

import { NO_TOOLS, TOOLS, type ToolName, type ToolRow, type TurnFrame } from '../contract.ts';
import { databaseTool } from './database.ts';
import { editTool, readTool, writeTool } from './files.ts';
import { listTool, searchTool } from './search.ts';
import { terminalTool } from './terminal.ts';
import type { Tool } from './tool.ts';

const tools: { readonly [Name in ToolName]: Tool<Name> } = {
  read_file: readTool,
  write_file: writeTool,
  edit_file: editTool,
  list_directory: listTool,
  search_files: searchTool,
  terminal: terminalTool,
  db_query: databaseTool,
};

/**
 * Without `toolsets` all of them, as far as the turn's policy and the settings go. Who knows no database isn't offered to
 * ask one.
 */
export function toolsFor(
  turn: TurnFrame,
  toolsets: readonly string[] | undefined,
  disabledToolsets: readonly unknown[],
  knowsDatabases = false,
): readonly Tool[] {
  if (toolsets?.includes(NO_TOOLS)) return [];
  const isReadOnly = turn.approval_policy?.mode === 'read_only';
  const isBlocked = (does: ToolRow['does']) =>
    does !== 'reads' && (isReadOnly || turn.blocked_capabilities?.includes(does === 'runs' ? 'exec' : 'write'));
  return Object.values(tools).filter(({ name }) => {
    const { toolset, does } = TOOLS[name];
    return (
      (!toolsets || toolsets.includes(toolset)) &&
      !disabledToolsets.includes(toolset) &&
      (toolset !== 'data_query' || knowsDatabases) &&
      !isBlocked(does) &&
      !turn.disabled_tools?.includes(name)
    );
  });
}
