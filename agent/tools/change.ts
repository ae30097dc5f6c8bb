// The difference of two texts as the blocks of a unified diff, which `patch` takes for the file beside it.

import { formatPatch, OMIT_HEADERS, type StructuredPatch, structuredPatch } from 'diff';

const CONTEXT_LINES = 3;
/** Whatever has little in common is shown one text after the other. */
const LONGEST_SEARCH_MS = 300;

export function diffOf(before: string, after: string): string {
  const options = { context: CONTEXT_LINES, timeout: LONGEST_SEARCH_MS };
  const patch = structuredPatch('', '', before, after, undefined, undefined, options) ?? replaced(before, after);
  return formatPatch(patch, OMIT_HEADERS).replace(/\n$/, '');
}

function replaced(before: string, after: string): StructuredPatch {
  const removal = structuredPatch('', '', before, '');
  const hunks = removal.hunks.flatMap((old) =>
    structuredPatch('', '', '', after).hunks.map((young) => ({
      ...{ oldStart: 1, oldLines: old.oldLines, newStart: 1, newLines: young.newLines },
      lines: [...old.lines, ...young.lines],
    })),
  );
  return { ...removal, hunks };
}
