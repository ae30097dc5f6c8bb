// The message of a turn: what the user wrote, between what the system has to say this once.

/** Something that holds for one turn only, under a name that says what it is. */
export interface TurnContextBlock {
  readonly id: string;
  readonly content: string;
}

export interface TurnMessageParts {
  readonly governanceBlocks?: readonly TurnContextBlock[];
  readonly knowledgeReference?: string;
  /** What was remembered of earlier chats. */
  readonly memoryReference?: string;
  /** What the user's prompt hooks added. */
  readonly hookBlock?: string;
  /** Follows the message as it is: it brings its own empty line. */
  readonly skillHint?: string;
  /** Names connectors that may help. */
  readonly mcpHint?: string;
  /** Says that the employee's memory has changed, as `expertNote` does of the employee itself. */
  readonly memoryNote?: string;
  readonly expertNote?: string;
}

/** A composed message with its pieces, for an agent that keeps only the base message in its history. */
export interface EphemeralTurnContext {
  readonly spliced: string;
  /** The message without any block. */
  readonly message: string;
  readonly blocks: readonly TurnContextBlock[];
}

export function spliceTurnMessage(message: string, parts: TurnMessageParts): EphemeralTurnContext {
  const { knowledgeReference = '', memoryReference = '', hookBlock = '', skillHint = '', mcpHint = '' } = parts;
  const memoryNote = parts.memoryNote?.trim() ?? '';
  const expertNote = parts.expertNote?.trim() ?? '';
  const connectorHint = mcpHint.trim();
  const governance = (parts.governanceBlocks ?? [])
    .map(({ id, content }) => ({ id, content: content.trim() }))
    .filter(({ id, content }) => id !== '' && content !== '');

  const above = [
    ...governance.map(({ content }) => content),
    memoryReference,
    knowledgeReference,
    hookBlock,
    expertNote,
    memoryNote,
  ];
  const lines = [...above.filter((content) => content !== ''), message + skillHint];
  const blocks = [
    ...governance,
    { id: 'memory_reference', content: memoryReference },
    { id: 'knowledge_reference', content: knowledgeReference },
    { id: 'prompt_hook_context', content: hookBlock },
    { id: 'skill_hint', content: skillHint.trim() },
    { id: 'mcp_hint', content: connectorHint },
    { id: 'memory_change_note', content: memoryNote },
    { id: 'expert_change_note', content: expertNote },
  ];
  return {
    spliced: [...lines, ...(connectorHint ? [connectorHint] : [])].join('\n\n'),
    message,
    blocks: blocks.filter(({ content }) => content !== ''),
  };
}
