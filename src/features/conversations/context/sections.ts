// What an agent is told about its surroundings: as sections that come with each turn, or as one text at the end of its
// system prompt, for an agent that takes no sections.

import { arch, platform } from 'node:process';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import { buildContextSections, type ContextSection } from '../../../core/engines/protocol/turnFields.ts';
import {
  buildEnterpriseInstructionsBlock,
  buildEnvironmentContext,
  buildProjectInstructionsBlock,
  buildSessionStartBlock,
  type EnvironmentInput,
} from './environment.ts';
import type { ProjectInstructions } from './instructions.ts';

const WORKING_DIRECTORY_PRECEDENCE =
  'If a different working directory appears elsewhere in these instructions, the working_directory above is the one to use.';

export interface Surroundings {
  readonly now: Date;
  readonly mode?: ConversationMode | undefined;
  /** Tells the agent what its mode means. */
  readonly modeDirective: string;
  readonly workingDirectory?: string | undefined;
  /** Of the interface. */
  readonly locale: string;
  /** In which replies are to be written. */
  readonly responseLocale?: string | undefined;
  readonly projectInstructions?: ProjectInstructions | undefined;
  /** What the user's organisation tells all its AI employees. */
  readonly enterpriseInstructions: string;
  /** What the user's hooks said at the start of the conversation. */
  readonly sessionStartContext: string;
}

export function buildTurnContextSections(surroundings: Surroundings): ContextSection[] {
  const { now, mode, workingDirectory, locale, projectInstructions } = surroundings;
  return buildContextSections({
    environment: environment({ now, mode, workingDirectory, locale, timeGranularity: 'day' }),
    permissions: surroundings.modeDirective,
    project_instructions: projectInstructions && buildProjectInstructionsBlock(projectInstructions),
    hook_context: buildSessionStartBlock(surroundings.sessionStartContext),
    enterprise_instructions: buildEnterpriseInstructionsBlock(surroundings.enterpriseInstructions),
  });
}

/** By the day it stays the same until midnight, unless something else changes. */
export function buildLayer2Tail(surroundings: Surroundings, timeGranularity: 'minute' | 'day'): string {
  const { modeDirective, sessionStartContext } = surroundings;
  return [modeDirective, environment({ ...surroundings, timeGranularity }), buildSessionStartBlock(sessionStartContext)]
    .filter(Boolean)
    .join('\n\n');
}

function environment(input: Omit<EnvironmentInput, 'platform' | 'arch'>): string {
  const text = buildEnvironmentContext({ ...input, platform, arch });
  return input.workingDirectory ? `${text}\n${WORKING_DIRECTORY_PRECEDENCE}` : text;
}
