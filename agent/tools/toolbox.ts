// All tools of the agent's own, and which of them a turn offers.

import { selectTools, toolSearch } from '../connectors/searchTools.ts';
import { NO_TOOLS, TOOLS, type ToolName, type ToolRow, type TurnFrame } from '../contract.ts';
import { skillSearch, skillsList, skillView } from '../skills/skillTools.ts';
import { boardRead, boardWrite } from '../workflows/boardTools.ts';
import { databaseTool } from './database.ts';
import { editTool, readTool, writeTool } from './files.ts';
import { listTool, searchTool } from './search.ts';
import { terminalTool } from './terminal.ts';
import type { Tool } from './tool.ts';

/**
 * The mapped type wants one entry for each ToolName, made for that very name, so a tool that is
 * missing or stands under another's key doesn't compile. The order here is also the order in which
 * toolsFor offers them.
 */
const tools: { readonly [Name in ToolName]: Tool<Name> } = {
  read_file: readTool,
  write_file: writeTool,
  edit_file: editTool,
  list_directory: listTool,
  search_files: searchTool,
  terminal: terminalTool,
  db_query: databaseTool,
  skills_list: skillsList,
  skills_search: skillSearch,
  skill_view: skillView,
  tool_search: toolSearch,
  select_tools: selectTools,
  board_read: boardRead,
  board_write: boardWrite,
};

export const allTools: readonly Tool[] = Object.values(tools);

/** Whose tools are of no use where there is none. */
export interface AtHand {
  /**
   * Opens the toolset "data_query".
   */
  readonly databases: boolean;
  readonly skills: boolean;
  readonly connectors: boolean;
  /**
   * Opens the toolset "collaboration"; left out, it counts as no board.
   */
  readonly board?: boolean;
}

/** Without a list all are. */
export const isOffered = (
  toolset: string,
  toolsets: readonly string[] | undefined,
  disabledToolsets: readonly unknown[],
): boolean =>
  (!toolsets || ['all', '*', toolset].some((name) => toolsets.includes(name))) && !disabledToolsets.includes(toolset);

/**
 * Coarser than toolsFor: a single blocked capability is enough. With only "exec" blocked this is
 * true, yet toolsFor still offers the tools that write.
 */
export const mayOnlyRead = ({ approval_policy, blocked_capabilities = [] }: TurnFrame): boolean =>
  approval_policy?.mode === 'read_only' || blocked_capabilities.length > 0;

/** As far as the turn's policy and the settings go. */
export function toolsFor(
  turn: TurnFrame,
  toolsets: readonly string[] | undefined,
  disabledToolsets: readonly unknown[],
  atHand: AtHand = { databases: false, skills: false, connectors: false },
): readonly Tool[] {
  // Wins over whatever else the list names, "all" included.
  if (toolsets?.includes(NO_TOOLS)) return [];
  const isReadOnly = turn.approval_policy?.mode === 'read_only';
  // Tools that read are never blocked here. Of the others, "exec" holds back those that run
  // something and "write" all the rest; a read-only turn loses both kinds.
  const isBlocked = (does: ToolRow['does']) =>
    does !== 'reads' && (isReadOnly || turn.blocked_capabilities?.includes(does === 'runs' ? 'exec' : 'write'));
  // Tools of the toolset "connectors" pass by both toolset lists: whether connectors are at hand
  // decides, and then the turn's own blocks.
  return allTools.filter(({ name }) => {
    const { toolset, does } = TOOLS[name];
    return (
      (toolset === 'connectors' || isOffered(toolset, toolsets, disabledToolsets)) &&
      (toolset !== 'connectors' || atHand.connectors) &&
      (toolset !== 'skills' || atHand.skills) &&
      (toolset !== 'data_query' || atHand.databases) &&
      (toolset !== 'collaboration' || atHand.board) &&
      !isBlocked(does) &&
      !turn.disabled_tools?.includes(name)
    );
  });
}
