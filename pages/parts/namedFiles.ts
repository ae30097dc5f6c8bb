// Names of files in a text, so that they can be opened from there. The page around decides what opening is: it hears clicks
// on whatever carries `FILE_MARK`.

export const FILE_MARK = 'data-file';

const DOCUMENT =
  /^[^\s\\/:*?"<>|]+\.(?:md|txt|csv|tsv|json|xml|html?|pdf|docx?|xlsx?|pptx?|png|jpe?g|gif|webp|svg|zip)$/i;
const PATH_WITH_ENDING = /^(?:[a-z]:)?[\\/]?(?:[^\s\\/:*?"<>|]+[\\/])+[^\s\\/:*?"<>|]+\.\p{L}[\p{L}\p{N}]{0,7}$/iu;
/** Blanks are safe to allow only where a path has a clear beginning. */
const WHOLE_PATH = /^(?:[a-z]:[\\/]|~[\\/]|[\\/](?=[^\\/\n]+[\\/]))[^:*?"<>|\n]*[^\s:*?"<>|]$/i;

const LONGEST = 500;

export const isFileName = (text: string): boolean =>
  text.length <= LONGEST && [DOCUMENT, PATH_WITH_ENDING, WHOLE_PATH].some((pattern) => pattern.test(text));

/** The name that was clicked, or opened with Enter. */
export function fileNamedAt({ target }: Event): string | undefined {
  return target instanceof Element ? target.closest(`[${FILE_MARK}]`)?.textContent?.trim() : undefined;
}
