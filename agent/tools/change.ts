// The difference of two texts as one block of a unified diff, with a few lines around it.

const CONTEXT_LINES = 3;

export function diffOf(before: string, after: string): string {
  // The end of the last line begins no further one, unless only one of the texts has it.
  const endAlike = [before, after].every((text) => text === '' || text.endsWith('\n'));
  const linesOf = (text: string) => (text ? text.slice(0, endAlike ? -1 : undefined).split('\n') : []);
  const [old, young] = [linesOf(before), linesOf(after)];
  let start = 0;
  while (start < old.length && old[start] === young[start]) start++;
  let tail = 0;
  while (tail < Math.min(old.length, young.length) - start && old.at(-1 - tail) === young.at(-1 - tail)) tail++;

  const from = Math.max(0, start - CONTEXT_LINES);
  const end = old.length - tail;
  return [
    `@@ -${from + 1} +${from + 1} @@`,
    ...old.slice(from, start).map((line) => ` ${line}`),
    ...old.slice(start, end).map((line) => `-${line}`),
    ...young.slice(start, young.length - tail).map((line) => `+${line}`),
    ...old.slice(end, end + CONTEXT_LINES).map((line) => ` ${line}`),
  ].join('\n');
}
