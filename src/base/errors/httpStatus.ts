// Tells whether a number in a text is an HTTP status: "HTTP 500" is one, "at most 500 files" is not.

/** What the statuses are called. */
export const reasonPhrase =
  'bad request|unauthori[sz]ed|payment required|forbidden|not found|method not allowed|request time-?out|conflict|' +
  'payload too large|request entity too large|unprocessable|too many requests|internal server error|not implemented|' +
  'bad gateway|service unavailable|gateway time-?out|(?:client|server) error|status code';

/** The text as a whole speaks of an HTTP error. */
const httpContext = new RegExp(
  [
    String.raw`\bhttp\s*(?:status|error|response|request\s+failed)`,
    String.raw`\bstatus[\s_-]*code`,
    '状态码',
    // "402 {…}" and "Error: 401 Incorrect key": libraries begin their messages with the status.
    String.raw`^[^\p{L}\p{N}]*(?:\w*error\W+)?[45]\d\d(?:\s*$|\s*[:：\{<(]|\s+[\{<("'])`,
    String.raw`(?<!\d)[45]\d\d\W{1,3}(?:${reasonPhrase})`,
  ].join('|'),
  'iu',
);

const statusLead = String.raw`(?:\bhttps?(?:\/\d(?:\.\d)?)?|\bstatus|\berror[\s_-]*code)["']?\s*[:=：(]?\s*["']?`;

export function hasHttpStatus(text: string, codes: number | readonly number[]): boolean {
  const wanted = [codes].flat().filter((code) => new RegExp(`(?<!\\d)${code}(?!\\d)`).test(text));
  if (wanted.length === 0) return false;
  return httpContext.test(text) || wanted.some((code) => new RegExp(`${statusLead}${code}(?!\\d)`, 'i').test(text));
}

/** The first error status that the text names. */
export function httpStatusIn(text: string): number | undefined {
  const codes = new Set(text.match(/(?<!\d)[45]\d\d(?!\d)/g));
  return [...codes].map(Number).find((code) => hasHttpStatus(text, code));
}
