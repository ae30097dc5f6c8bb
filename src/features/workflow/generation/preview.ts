// What can be seen of a workflow while the model still writes it: its name and the steps that are finished.

import { isRecord, jsonIn, type Loose, list, present, text } from '../../../base/loose.ts';
import type { PreviewNode, WorkflowPreview } from '../../../bridge/requests/workflows.ts';
import { repairAlmostJson } from '../../../core/models/replyJson/repair.ts';
import { withoutThoughts } from '../../../core/models/replyJson/thoughts.ts';

const DELIVERABLE_CHARS = 80;

export function extractStreamingWorkflowPreview(reply: string): WorkflowPreview {
  // Thoughts go first, since a "nodes" list in them would otherwise be found before the real one.
  const written = withoutThoughts(reply);
  const steps = new Map<string, PreviewNode>();
  for (const found of finishedSteps(written)) {
    // Repair is only tried on what doesn't parse as it stands, for example because of a comma
    // before the closing brace.
    const step = jsonIn(found) ?? jsonIn(repairAlmostJson(found));
    // The first step with an id wins, so what is already shown isn't replaced by a later repeat.
    if (isRecord(step) && text(step.id) !== '' && !steps.has(text(step.id))) steps.set(text(step.id), shown(step));
  }
  const [name, description] = [firstValueOf(written, 'name'), firstValueOf(written, 'description')];
  return {
    ...(name !== undefined && { name }),
    ...(description !== undefined && { description }),
    nodes: [...steps.values()],
  };
}

/** The first complete value of the field, wherever it stands. */
function firstValueOf(written: string, field: 'name' | 'description'): string | undefined {
  // The closing quote is required, so a half-written value gives nothing. An escaped character is
  // taken as a pair, which keeps `\"` from ending the value early.
  const value = new RegExp(`"${field}"\\s*:\\s*"((?:[^"\\\\]|\\\\.)*)"`, 's').exec(written)?.[1];
  // Parsing it as a JSON string resolves the escapes; if that fails, the raw text is used.
  return value === undefined ? undefined : text(jsonIn(`"${value}"`), value);
}

/** The texts of the objects in the list of steps that are closed already. */
function finishedSteps(written: string): string[] {
  const list = /"nodes"\s*:\s*\[/.exec(written);
  const found: string[] = [];
  let [depth, start, isInString] = [0, 0, false];
  // Without a list the scan starts at the end and finds nothing. Depth counts braces only: for
  // `{"a": {"b": 1}}` it goes 1, 2, 1, 0, and the text is taken once, at 0.
  for (let at = list ? list.index + list[0].length : written.length; at < written.length; at++) {
    const character = written[at];
    // Skips the escaped character too, so an escaped quote doesn't end the string.
    if (isInString && character === '\\') at++;
    else if (character === '"') isInString = !isInString;
    else if (isInString) continue;
    else if (character === ']' && depth === 0) break;
    else if (character === '{' && depth++ === 0) start = at;
    else if (character === '}' && depth > 0 && --depth === 0) found.push(written.slice(start, at + 1));
  }
  return found;
}

function shown(step: Loose): PreviewNode {
  const { type, name, candidateRoleIds, roleId, deliverable, autoScaleOut, modelTier } = step;
  const id = text(step.id);
  const [candidate] = list(candidateRoleIds);
  // The first candidate goes before roleId, which only counts when that candidate isn't a text.
  const role = typeof candidate === 'string' ? candidate : roleId;
  const next = list(step.next).filter((one) => typeof one === 'string');
  // Fields without a value are undefined here and are then absent from the preview.
  return present({
    id,
    type: text(type, 'llm_call'),
    name: text(name).trim() || id,
    roleId: typeof role === 'string' ? role : undefined,
    deliverable: text(deliverable).trim().slice(0, DELIVERABLE_CHARS) || undefined,
    autoScaleOut: isScaledOut(autoScaleOut) ? true : undefined,
    modelTier: typeof modelTier === 'string' ? modelTier : undefined,
    next: next.length > 0 ? next : undefined,
  }) as PreviewNode;
}

/** Models write `true` or `{"enabled": true}`. */
export const isScaledOut = (value: unknown): boolean => value === true || (isRecord(value) && value.enabled === true);
