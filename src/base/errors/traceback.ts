// Python tracebacks shrink to what went wrong: the text before them and the message of the last exception.

const header = /Traceback \(most recent call last\)/i;
const exceptionLine = /^[ \t]*(?:[A-Za-z_]\w*\.)*[A-Za-z_]\w*(?:Error|Exception|Exit|Interrupt|Warning):[ \t]*(.+)$/gm;

export function collapsePythonTraceback(text: string): string {
  const start = text.search(header);
  if (start < 0) return text;
  const before = text.slice(0, start).trim();
  const traceback = text.slice(start);
  const last = [...traceback.matchAll(exceptionLine)].at(-1);
  if (!last) return before || text;
  const after = traceback.slice(last.index + last[0].length).split(/\r?\n/);
  const lines = [before, last[1] ?? '', ...after].filter((line) => line.trim() !== '');
  return lines.join('\n').trim() || text;
}
