// Here-documents: lines that a command gets as its input. They begin on the line after their mark.

/** A mark such as <<EOF, and the command that it stands in. */
export interface DocumentMark {
  /** The command as far as it stands before the mark. */
  readonly receiver: string;
  /** What follows the mark on its line. */
  readonly restOfLine: string;
  readonly delimiter: string;
  /** Whether substitutions in the document stay as they are. */
  readonly isLiteral: boolean;
  readonly isIndented: boolean;
}

export interface HereDocument extends DocumentMark {
  readonly body: string;
  readonly isLast: boolean;
}

interface DocumentsRead {
  readonly documents: readonly HereDocument[];
  readonly next: number;
  /** Shells may see an end elsewhere. */
  readonly isUnclear: boolean;
}

const NOT_BLANK = /\S/g;
const MARK = /<<(-?) *((?:'[^'\n]*'|"[^"\\\n]*"|\\.|[^ \t\n;&|<>()'"\\])+)(?=[ \t\n;&|<>()]|$)/y;

export function isEscaped(text: string, at: number): boolean {
  let backslashes = 0;
  while (text[at - 1 - backslashes] === '\\') backslashes++;
  return backslashes % 2 === 1;
}

export const endOfLine = (text: string, at: number): number => {
  const end = text.indexOf('\n', at);
  return end < 0 ? text.length : end;
};

export function readMark(text: string, at: number, receiver: string): { mark: DocumentMark; next: number } | undefined {
  MARK.lastIndex = at;
  const [whole, dash, word] = text.startsWith('<<<', at) ? [] : (MARK.exec(text) ?? []);
  if (whole === undefined || word === undefined) return undefined;
  const next = at + whole.length;
  const mark = {
    receiver,
    restOfLine: text.slice(next, endOfLine(text, next)),
    delimiter: word.replace(/'([^']*)'|"([^"]*)"|\\(.)/g, '$1$2$3'),
    isLiteral: /['"\\]/.test(word),
    isIndented: dash === '-',
  };
  return { mark, next };
}

/** Without the line breaks that a backslash takes back. */
const joinLines = (text: string) => text.replace(/\\[\s\S]/g, (pair) => (pair === '\\\n' ? '' : pair));

function hasTextFrom(text: string, at: number): boolean {
  NOT_BLANK.lastIndex = at;
  return NOT_BLANK.test(text);
}

/** Whether a line from there on holds only the delimiter, however far it is indented. */
function hasDelimiterFrom(text: string, start: number, delimiter: string): boolean {
  if (delimiter === '') return true;
  const [following, end] = [`${text.slice(start)}\n`, `${delimiter}\n`];
  for (let at = following.indexOf(end); at >= 0; at = following.indexOf(end, at + 1)) {
    if (following.slice(following.lastIndexOf('\n', at - 1) + 1, at).trim() === '') return true;
  }
  return false;
}

/** Reads the documents whose marks stand on the line that ends at `newline`. */
export function readDocuments(text: string, newline: number, marks: readonly DocumentMark[]): DocumentsRead {
  const documents: HereDocument[] = [];
  let [next, isUnclear] = [newline + 1, false];
  for (const mark of marks) {
    const isDelimiter = (line: string) => (mark.isIndented ? line.trimStart() : line) === mark.delimiter;
    const end = endOfDocument(text, next, mark, isDelimiter);
    const body = text.slice(next, end);
    next = Math.min(endOfLine(text, end) + 1, text.length);
    documents.push({ ...mark, body, isLast: !hasTextFrom(text, next) });
    const isJoinedEnd = !mark.isLiteral && joinLines(body).split('\n').some(isDelimiter);
    isUnclear ||= isJoinedEnd || (mark.isIndented && hasDelimiterFrom(text, next, mark.delimiter));
  }
  return { documents, next, isUnclear };
}

/** Where the line of the delimiter begins, or the text ends. */
function endOfDocument(text: string, start: number, mark: DocumentMark, isDelimiter: (line: string) => boolean) {
  for (let line = start; line < text.length; line = endOfLine(text, line) + 1) {
    const isContinued = !mark.isLiteral && line > start && isEscaped(text, line - 1);
    if (!isContinued && isDelimiter(text.slice(line, endOfLine(text, line)))) return line;
  }
  return text.length;
}
