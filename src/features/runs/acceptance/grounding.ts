// Findings of the judge that the evidence doesn't bear out become notes: nobody redoes a step because of them.

import { type I18nMsg, i18nMsg } from '../../../base/texts/messages.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { criterionText, isUnmet, type ParsedAcceptance } from './acceptance.ts';
import { baseNameOf, isScript } from './fileNames.ts';

/** Shorter names stand in too many sentences. */
const SHORTEST_NAME = 3;

/** An input counts as unused only when it names a file that was there. */
export function groundUnusedInputs(
  parsed: ParsedAcceptance,
  upstreamFiles: readonly string[],
  label: I18nMsg = i18nMsg('可能没用上的输入，仅供参考'),
): ParsedAcceptance {
  const names = upstreamFiles
    .filter((path) => !isScript(path))
    .flatMap((path) => [path, baseNameOf(path)])
    .filter(({ length }) => length >= SHORTEST_NAME)
    .map((name) => name.toLowerCase());
  const isGrounded = (finding: string) => names.some((name) => finding.toLowerCase().includes(name));
  const { unusedInputs, notes } = parsed;
  const moved = unusedInputs.filter((finding) => !isGrounded(finding));
  if (moved.length === 0) return parsed;
  return { ...parsed, unusedInputs: unusedInputs.filter(isGrounded), notes: [...notes, ...labelled(moved, label)] };
}

/** Nobody said these demands: a result that lacks nothing else passes. */
export function presumedOnlyAsNotes(
  parsed: ParsedAcceptance,
  items: readonly RequirementItem[],
  label: I18nMsg = i18nMsg('没有明说的要求，仅供参考'),
): ParsedAcceptance {
  const presumed = new Set(items.filter((item) => item.presumed).map(({ id }) => id));
  const isPresumed = (finding: string) => {
    const ids = finding.match(/\bR\d{3,}\b/g) ?? [];
    return ids.length > 0 && ids.every((id) => presumed.has(id));
  };
  const isMoved = (criterion: ParsedAcceptance['criteria'][number]) =>
    isUnmet(criterion) && isPresumed(criterionText(criterion));
  const moved = [...parsed.missing.filter(isPresumed), ...parsed.criteria.filter(isMoved).map(criterionText)];
  if (moved.length === 0) return parsed;
  const missing = parsed.missing.filter((finding) => !isPresumed(finding));
  const criteria = parsed.criteria.filter((criterion) => !isMoved(criterion));
  const isFine = !parsed.drift && missing.length === 0 && !criteria.some(isUnmet);
  const notes = [...parsed.notes, ...labelled(moved, label)];
  return { ...parsed, missing, criteria, notes, verdict: isFine ? 'pass' : parsed.verdict };
}

const labelled = (findings: readonly string[], label: I18nMsg) =>
  findings.map((p1) => i18nMsg('{p0}：{p1}', { p0: label, p1 }));
