// The data files that a text names by their paths. A file that a result is to be written to is none of them.

const DATA_EXT = 'xlsx|xlsm|xls|csv|tsv|ods|numbers|json|xml|txt|pdf|docx|doc|ofd|zip|parquet';
/**
 * The ending mustn't run on into a letter or digit: ".csvx" doesn't count, while ".csv和" does.
 */
const DATA_ENDING = `\\.(?:${DATA_EXT})(?![A-Za-z0-9])`;

/**
 * Has no `g` flag, so repeated `test` calls don't depend on each other. The one below has it
 * because `matchAll` demands it.
 */
export const DATA_FILE_RE = new RegExp(`\\.(?:${DATA_EXT})$`, 'i');
export const DATA_ENDINGS = new RegExp(DATA_ENDING, 'gi');

const PATH_STOP = '\\s"\'“”‘’<>|?*，,；;。、！!（）()「」『』【】《》';

/** In quotes a path may hold blanks. */
const QUOTED_FILE = new RegExp(
  `(?<=["'“「『])(?:[A-Za-z]:[\\\\/]|\\\\\\\\|~?/)[^"'”」』\\r\\n]*\\.(?:${DATA_EXT})(?=["'”」』])`,
  'gi',
);
const WIN_FILE = new RegExp(
  `(?<![\\w/\\\\])(?:[A-Za-z]:[\\\\/]|\\\\\\\\[^${PATH_STOP}\\\\]+\\\\)[^${PATH_STOP}]*?${DATA_ENDING}`,
  'gi',
);
/**
 * The bounds on the length and number of folders limit the backtracking in long texts full of
 * slashes. The lookbehind keeps out "x/y.csv" and the slashes of a web address.
 */
const POSIX_FILE = new RegExp(
  `(?<![\\w:/.\\\\~])~?/(?:[^${PATH_STOP}/]{1,255}/){0,64}?[^${PATH_STOP}/]{1,255}?${DATA_ENDING}`,
  'gi',
);

const OUTPUT_CUE =
  /(?:输出|保存|导出|写入|写到|存到|存入|另存|生成到|放到|save (?:it )?(?:to|as)|(?:export|output|write) to)[到至为成在]?\s*[:：]?\s*["'“「『]?$/i;
const CUE_LENGTH = 16;

export function mentionedDataFiles(text: string): readonly string[] {
  const found: { readonly path: string; readonly start: number; readonly end: number }[] = [];
  for (const pattern of [QUOTED_FILE, WIN_FILE, POSIX_FILE]) {
    for (const { 0: path, index: start } of text.matchAll(pattern)) {
      const end = start + path.length;
      // The first pattern to claim a place keeps it, so a quoted "/data/a.csv" isn't found again
      // as a plain path.
      if (!found.some((other) => start < other.end && end > other.start)) found.push({ path, start, end });
    }
  }
  // Hits come grouped by pattern, so they are put back into the order of the text before repeats
  // are dropped.
  const inputs = found
    .toSorted((one, other) => one.start - other.start)
    .filter(({ start }) => !OUTPUT_CUE.test(text.slice(Math.max(0, start - CUE_LENGTH), start)));
  return [...new Set(inputs.map(({ path }) => path))];
}
