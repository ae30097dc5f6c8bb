// What a turn sends beside the user's message. An agent gets only the fields that it declared to understand; to an older
// one a turn looks as it always did.

import type { ApprovalMode } from '../../../../agent/contract.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { type Loose, present, text } from '../../../base/loose.ts';
import { CONTEXT_SECTION_MAX_CHARS } from './frames.ts';
import { hostToolsToWire } from './hostTools.ts';
import { type ReviewRequest, reviewRequestToWire } from './review.ts';

export const CONTEXT_SECTION_IDS = [
  'environment',
  'permissions',
  'project_instructions',
  'hook_context',
  'enterprise_instructions',
] as const;
export type ContextSectionId = (typeof CONTEXT_SECTION_IDS)[number];

export interface ContextSection {
  readonly id: ContextSectionId;
  /** Empty when there is nothing to say. */
  readonly content: string;
  /** Equal for equal contents. */
  readonly version: string;
}

/** Always all five sections, in one order. */
export const buildContextSections = (
  parts: Readonly<Partial<Record<ContextSectionId, string | undefined>>>,
): ContextSection[] =>
  CONTEXT_SECTION_IDS.map((id) => {
    const content = text(parts[id]).trim().slice(0, CONTEXT_SECTION_MAX_CHARS);
    return { id, content, version: sha256Hex(content).slice(0, 16) };
  });

/** Tools that the agent offers its model in this turn only. */
export interface TurnToolOptions {
  /** Nobody wrote the message; the application did. */
  readonly automatic?: boolean;
  readonly lightTurn?: boolean;
  readonly presentFiles?: boolean;
  /** The folders whose files may be presented. */
  readonly presentRoots?: readonly string[];
  readonly submitResult?: boolean;
  /** The form of the submitted result. */
  readonly outputSchema?: Loose;
  /** Only the runtime service restores a history on request. */
  readonly restoreHistory?: boolean;
}

/** Read anew for every turn. */
export interface TurnOptions extends TurnToolOptions {
  readonly contextSections?: readonly ContextSection[];
  readonly approvalPolicy?: { readonly mode: ApprovalMode };
  readonly blockedCapabilities?: readonly ('write' | 'exec')[];
  readonly sandboxMode?: string;
  readonly writableRoots?: readonly string[];
  readonly turnContext?: Loose;
  readonly promptCacheKey?: string;
  readonly preferredTools?: readonly string[];
  readonly maxToolCalls?: number;
  readonly externalActions?: 'ask';
  /** What the user's window can answer, such as "clarify". */
  readonly clientCapabilities?: readonly string[];
  readonly review?: ReviewRequest;
  readonly reasoningEffort?: string;
  readonly maxIterations?: number;
  readonly maxOutputTokens?: number;
  readonly disabledTools?: readonly string[];
  readonly hostTools?: readonly Loose[];
}

/** Whether the agent has a capability; nothing while that isn't known. */
export type Supports = (capability: string) => boolean | undefined;

/** The turn tools that the agent supports, named as its process ("engine") or the runtime service ("worker") reads them. */
export function turnToolConfig(options: TurnToolOptions, supports: Supports, wire: 'engine' | 'worker'): Loose {
  const presentsFiles = options.presentFiles && supports('present_files');
  const submitsResult = options.submitResult && options.outputSchema && supports('submit_result');
  const restores = wire === 'worker' && options.restoreHistory && supports('mid_turn_persist') !== false;
  const fields = present({
    turnKind: options.automatic ? 'automatic' : undefined,
    lightTurn: (options.lightTurn && supports('light_turn')) || undefined,
    presentFiles: presentsFiles || undefined,
    presentRoots: presentsFiles && supports('present_roots') ? some(options.presentRoots) : undefined,
    submitResult: submitsResult || undefined,
    outputSchema: submitsResult ? options.outputSchema : undefined,
    restoreHistory: restores || undefined,
  });
  if (wire === 'worker') return fields;
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [snakeCase(name), value]));
}

const snakeCase = (name: string): string => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/**
 * The fields of a turn frame beside its message. A review that the agent can't do, or that names nothing to review, has
 * no field `review`: the caller tells the user.
 */
export function turnFrameFields(
  options: TurnOptions,
  capabilities: ReadonlySet<string>,
  sendsSections: boolean,
): Loose {
  const { reasoningEffort, maxIterations, maxOutputTokens, disabledTools, hostTools } = options;
  return present({
    reasoning_effort: reasoningEffort,
    max_iterations: maxIterations,
    max_output_tokens: maxOutputTokens,
    disabled_tools: some(disabledTools),
    host_tools: some(hostToolsToWire(hostTools)),
    ...capabilityGatedTurnConfig(options, capabilities, sendsSections),
  });
}

function capabilityGatedTurnConfig(options: TurnOptions, capabilities: ReadonlySet<string>, sendsSections: boolean) {
  const gated = <Value>(capability: string, value: Value): Value | undefined =>
    capabilities.has(capability) ? value : undefined;
  const { approvalPolicy, maxToolCalls = 0 } = options;
  return {
    context_sections: sendsSections ? gated('context_sections', some(options.contextSections)) : undefined,
    approval_policy: gated('approval_policy', approvalPolicy),
    blocked_capabilities: approvalPolicy && gated('approval_policy', some(options.blockedCapabilities)),
    sandbox_mode: gated('approval_policy', options.sandboxMode),
    writable_roots: gated('approval_policy', some(options.writableRoots)),
    turn_context: gated('turn_context', options.turnContext),
    prompt_cache_key: gated('prompt_cache_key', options.promptCacheKey),
    preferred_tools: gated('preferred_tools', some(options.preferredTools)),
    max_tool_calls:
      Number.isInteger(maxToolCalls) && maxToolCalls > 0 ? gated('max_tool_calls', maxToolCalls) : undefined,
    external_actions: gated('external_actions', options.externalActions),
    ...turnToolConfig(options, (capability) => capabilities.has(capability), 'engine'),
    client_capabilities: some(options.clientCapabilities?.filter((word) => capabilities.has(word))),
    review: gated('structured_review', reviewRequestToWire(options.review)),
  };
}

/** Nothing instead of an empty list. */
const some = <Entry>(entries: readonly Entry[] | undefined): readonly Entry[] | undefined =>
  entries?.length ? entries : undefined;
