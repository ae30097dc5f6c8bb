// Who does a step, and with what: the employee, its model and its tools.

import type { ConversationMode } from '../../../core/approvals/modes.ts';
import { EXTERNAL_TOOLSETS } from '../../../core/approvals/toolNames.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import { preferredBaseToolsets } from '../../workflow/toolsets.ts';
import type { PickedResources } from '../../workflow/turns/pickedResources.ts';
import { stepToolsets, usablePicked } from '../../workflow/turns/stepTools.ts';
import type { TurnScope } from '../../workflow/turns/turnHooks.ts';
import type { Attempt } from './attempt.ts';

/**
 * What a turn needs to know about who does it. Undefined `toolsets` mean no limit, which is not
 * the same as an empty list.
 */
export interface Employee {
  readonly roleId: string;
  readonly name: string;
  readonly model: string | undefined;
  readonly picked: PickedResources;
  readonly toolsets: readonly string[] | undefined;
  readonly mode: ConversationMode;
}

/**
 * `roleId` must be passed even when it is undefined, so a caller can't forget it unnoticed.
 */
interface Wanted {
  readonly nodeId: string;
  readonly nodeName: string;
  readonly roleId: string | undefined;
  readonly model?: string | undefined;
}

/**
 * Put together anew on each call, so the chosen connectors, the conversation's mode and the usable
 * resources are those of this moment.
 */
export function employeeFor(attempt: Attempt, wanted: Wanted): Employee {
  const { needs, options } = attempt;
  // A step without a role goes to the general assistant.
  const { model, nodeId, nodeName, roleId = GENERAL_ASSISTANT } = wanted;
  // An unknown node counts as one without settings.
  const config = attempt.node(nodeId)?.config ?? {};
  const picked = pickedFor(attempt, nodeId);
  return {
    ...{ roleId, model, picked },
    name: options.resolveRoleName(roleId),
    toolsets: stepToolsets({ name: nodeName, config, picked, chosen: options.chosenConnectors?.() }),
    mode: needs.modeOf(options.conversationId),
  };
}

/** What a person picked for the step and can't be used now is left out. */
export const pickedFor = (attempt: Attempt, nodeId: string): PickedResources =>
  usablePicked(attempt.needs, { runId: attempt.runId, nodeId, config: attempt.node(nodeId)?.config });

/** By which the run watches over the turn. */
export function turnScope(attempt: Attempt, { nodeId, nodeName }: Pick<Wanted, 'nodeId' | 'nodeName'>): TurnScope {
  // Combines the step's config with the folders of the run.
  const { options, runFolder, runId } = attempt;
  const { outputDir, requestedOutputDirs = [], sharedDataDir, triggerMessage } = options;
  // Folders that aren't set drop out here, and the set below removes repeats: if the output folder
  // is also the shared one, it is listed once.
  const folders = [sharedDataDir, outputDir, ...requestedOutputDirs].filter((folder) => folder !== undefined);
  const config = attempt.node(nodeId)?.config ?? {};
  // No preference becomes an empty list, so `intendsExternal` is then false.
  const preferredToolsets = preferredBaseToolsets(config, { name: nodeName }) ?? [];
  return {
    ...{ runId, nodeId, nodeName, triggerMessage, preferredToolsets },
    goal: config.goal,
    prompt: config.prompt,
    deliverable: config.deliverable,
    intendsExternal: preferredToolsets.some((toolset) => EXTERNAL_TOOLSETS.has(toolset)),
    sharedDataDirs: [...new Set(folders)],
    writableRoot: runFolder,
  };
}
