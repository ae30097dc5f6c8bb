// How far a tool call reaches: it only reads, writes on this machine, acts on the outside world, or destroys.

import { readVerbName } from '../../../base/readVerbName.ts';
import { CONSEQUENCE_CLASSES, type ConsequenceClass } from '../../../bridge/vocabulary/approvals.ts';
import {
  BROWSER_ACT_TOOLS,
  connectorToolParts,
  connectorToolSuffix,
  EXTERNAL_TOOLSETS,
  externalToolsetOf,
  isReadOnlyConnectorToolName,
  isReadOnlyToolName,
  mustConfirmReason,
} from '../toolNames.ts';
import { changesDatabase } from './subjects.ts';
import { browserSubmitTarget, connectorSubmitTarget } from './submitTarget.ts';
import { pathOutsideRoot, writePaths } from './writtenPaths.ts';

/**
 * Passed on so that users of the assessment can take the type from here as well.
 */
export type { ConsequenceClass };

/**
 * Takes any value, since the agent's statement arrives untyped; a missing or unknown one simply
 * fails.
 */
export const isConsequenceClass = (value: unknown): value is ConsequenceClass =>
  CONSEQUENCE_CLASSES.some((name) => name === value);

/** What the agent says about a call that waits for permission. */
export interface PermissionMarking {
  /**
   * Only "extreme" has an effect here, and only "catastrophic" for the kind of request; either one
   * alone makes the call destructive.
   */
  readonly severity?: string;
  readonly requestKind?: string;
  readonly description?: string;
  /**
   * Joined with the paths in the tool's input when looking for a write outside the folder.
   */
  readonly fileChanges?: readonly { readonly path: string }[];
}

export interface ConsequenceInput {
  readonly toolName?: string;
  readonly toolInput?: unknown;
  /** A class that the agent stated itself. */
  readonly consequence?: unknown;
  readonly permission?: PermissionMarking;
  /**
   * Where given, it takes the place of the toolset that the name would tell.
   */
  readonly toolset?: string;
  readonly dataAccess?: { readonly access?: 'read' | 'write' };
  /** The folder that the agent may write to. */
  readonly writableRoot?: string;
}

export interface ConsequenceAssessment {
  readonly cls: ConsequenceClass;
  readonly reason: string;
  readonly source:
    | 'runtime-frame'
    | 'runtime-catastrophic'
    | 'must-confirm'
    | 'toolset'
    | 'browser-intent'
    | 'data-access'
    | 'read-only-table'
    | 'default';
  /** With "local_write": the first written path outside the writable folder. */
  readonly outsideRoot?: true;
  /**
   * As written in the call, such as "../b.txt"; present exactly when "outsideRoot" is.
   */
  readonly outsidePath?: string;
}

export const isRuntimeCatastrophic = (permission: PermissionMarking | undefined): boolean =>
  permission?.severity === 'extreme' || permission?.requestKind === 'catastrophic';

const MAX_REASON_CHARACTERS = 300;
const MAX_SHOWN_TARGET = 80;

/** What the agent itself states comes first, then what the tool's name and input tell. */
export function classifyConsequence(input: ConsequenceInput): ConsequenceAssessment {
  const { toolInput, consequence, permission, dataAccess } = input;
  // "READ_FILE " is thus judged like "read_file", and a missing name falls through to the default.
  const name = (input.toolName ?? '').trim().toLowerCase();
  // A valid statement settles the class, even against a severity of "extreme". An unknown value is
  // ignored, and the checks below decide.
  if (isConsequenceClass(consequence)) {
    const stated = { cls: consequence, reason: 'runtime frame', source: 'runtime-frame' } as const;
    return consequence === 'local_write' ? { ...stated, ...outside(input) } : stated;
  }
  if (isRuntimeCatastrophic(permission)) {
    // Without a description the reason stays empty, but the class is destructive all the same.
    const reason = (permission?.description ?? '').slice(0, MAX_REASON_CHARACTERS);
    return { cls: 'destructive', reason, source: 'runtime-catastrophic' };
  }
  // Stands before every check that could answer "read", so no data access or read-only marking can
  // soften a payment.
  const mustConfirm = mustConfirmReason(name);
  if (mustConfirm) return { cls: 'external', reason: mustConfirm, source: 'must-confirm' };
  const toolset = input.toolset ?? externalToolsetOf(name);
  if (toolset && EXTERNAL_TOOLSETS.has(toolset)) {
    return { cls: 'external', reason: `toolset ${toolset}`, source: 'toolset' };
  }
  const isConnectorTool = connectorToolParts(name) !== undefined;
  // A name that reads isn't enough when the statement changes data: "query" with "DELETE FROM
  // users" loses its marking here.
  const isMarkedRead = isReadOnlyConnectorToolName(name) && !changesDatabase(name, toolInput);
  // Connector tools are external unless the name or the data access says that they read. Those
  // that pass still go through the checks below.
  if (isConnectorTool && !isMarkedRead && dataAccess?.access !== 'read') {
    return { cls: 'external', reason: 'connector tool without read-only marking', source: 'toolset' };
  }
  // Comes before the data access, so a click that submits something is external even if the data
  // was only to be read.
  const target = browserSubmitTarget(name, toolInput);
  if (target) {
    return {
      cls: 'external',
      reason: `browser action on "${target.slice(0, MAX_SHOWN_TARGET)}"`,
      source: 'browser-intent',
    };
  }
  if (dataAccess?.access === 'write') return { cls: 'local_write', reason: 'data write', source: 'data-access' };
  if (dataAccess?.access === 'read') return { cls: 'read', reason: 'data read', source: 'data-access' };
  // The verb is trusted only outside connectors, whose tools need the marking above. Browser tools
  // that act are excluded, whatever their name sounds like.
  const soundsReadOnly = !isConnectorTool && readVerbName(name) && !BROWSER_ACT_TOOLS.has(name);
  if (isReadOnlyToolName(name) || isMarkedRead || soundsReadOnly) {
    return { cls: 'read', reason: 'read-only tool', source: 'read-only-table' };
  }
  // What nothing above recognizes counts as a write, not as a read.
  return { cls: 'local_write', reason: 'write or execute', source: 'default', ...outside(input) };
}

function outside({ toolName, toolInput, permission, writableRoot }: ConsequenceInput) {
  const outsidePath = pathOutsideRoot(writePaths(toolInput, permission, toolName), writableRoot);
  // An empty object adds no keys when spread, so an assessment without such a path lacks both
  // fields.
  return outsidePath === undefined ? {} : ({ outsideRoot: true, outsidePath } as const);
}

export interface ConnectorToolPolicy {
  readonly connectorId: string;
  readonly tool: string;
  readonly access?: 'read' | 'write';
  /** The connector's approval setting for the tool, such as "auto". */
  readonly decision?: string;
}

/** Whether a connector's own settings spare a tool the treatment as an outward action. */
export function connectorToolRelief(
  toolName: string,
  toolInput: unknown,
  policy: ConnectorToolPolicy | undefined,
): 'read' | 'auto' | undefined {
  const name = toolName.trim().toLowerCase();
  const tool = connectorToolSuffix(name);
  // Each of these rules out relief before the policy is looked at, so no setting can spare a
  // payment or a submitted form.
  if (!tool || !policy || mustConfirmReason(name) || connectorSubmitTarget(tool, toolInput)) return undefined;
  // Access comes first: a tool that reads and is set to "auto" gives "read".
  if (policy.access === 'read') return 'read';
  return policy.decision === 'auto' ? 'auto' : undefined;
}
