// What the agent wants to do and waits to be allowed: everything that a person needs to see, bounded. The command, the
// input and the file changes are the real ones, never a summary.

import { MAX_FILE_CHANGE_DIFF } from '../../../../agent/contract.ts';
import { type Loose, list, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { FileChange, PermissionRequestPayload } from '../../../bridge/requests/approvals.ts';
import { isConsequenceClass } from '../../approvals/call/consequence.ts';
import { cut, path, turnIdOf } from './fields.ts';

export type { FileChange, PermissionRequestPayload };

/**
 * Leaves out the five fields that `mapPermissionRequestPayload` sets itself. It spreads the extras
 * last, so a field of the same name would overwrite its own.
 */
type PermissionRequestExtras = Omit<
  PermissionRequestPayload,
  'requestId' | 'toolName' | 'description' | 'riskLevel' | 'toolInput'
>;

export function mapPermissionRequestPayload(frame: Loose): PermissionRequestPayload {
  const riskLevel = text(frame.risk_level) || 'medium';
  return {
    requestId: text(frame.request_id) || `pr_${Date.now()}`,
    toolName: text(frame.tool_name) || 'unknown',
    description: t(text(frame.reason)),
    riskLevel: riskLevel === 'extreme' ? 'high' : riskLevel,
    toolInput: frame.tool_input ?? {},
    ...mapPermissionRequestExtras(frame),
  };
}

export function mapPermissionRequestExtras(frame: Loose): PermissionRequestExtras {
  // Either field is enough. Here the case of `risk_level` doesn't matter, unlike in the mapping of
  // `riskLevel`; `severity` has to match exactly.
  const isExtreme = frame.severity === 'extreme' || text(frame.risk_level).toLowerCase() === 'extreme';
  const changes = list(frame.file_changes).map(record);
  // Built before the filter below, so that the limit of 50 counts changes with a usable path, not
  // raw entries.
  const fileChanges = changes.map((change) => ({
    path: path(change.path),
    diff: cut(change.diff, MAX_FILE_CHANGE_DIFF),
  }));
  // Fields that come out undefined are left out altogether. Texts for reading are cut to their
  // limit, but an id or host that doesn't fit its pattern is dropped whole, since a shortened one
  // would name something else.
  return present({
    severity: isExtreme ? 'extreme' : frame.severity === 'high' ? 'high' : undefined,
    requestKind: matching(/^[\w.-]{1,48}$/, frame.kind),
    cwd: path(frame.cwd) || undefined,
    justification: text(frame.justification).trim() ? cut(frame.justification, 2000) : undefined,
    suggestedPrefix: some(texts(frame.suggested_prefix, /^[\s\S]{1,256}$/), 32),
    networkHost: matching(/^[\w.:[\]-]{1,255}$/, frame.network_host),
    availableDecisions: some(texts(frame.available_decisions, /^[a-z_]{1,32}$/), 16),
    fileChanges: some(
      fileChanges.filter((change) => change.path !== ''),
      50,
    ),
    ...turnIdOf(frame),
    subagentId: matching(/^[\w.:-]{1,128}$/, frame.subagent_id),
    consequence: isConsequenceClass(frame.consequence) ? frame.consequence : undefined,
  });
}

const matching = (form: RegExp, value: unknown): string | undefined =>
  form.test(text(value)) ? text(value) : undefined;

/**
 * Tests each entry by itself, so a bad one disappears and the others keep their order. The
 * patterns passed in have no `g` flag; with it, `test` would remember its position from one entry
 * to the next.
 */
const texts = (value: unknown, form: RegExp): string[] =>
  list(value).filter((entry): entry is string => typeof entry === 'string' && form.test(entry));

/** The first of them; nothing instead of an empty list. */
const some = <Entry>(entries: readonly Entry[], most: number): readonly Entry[] | undefined =>
  entries.length > 0 ? entries.slice(0, most) : undefined;
