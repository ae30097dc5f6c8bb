// Parts a request into its steps. "And" may also stand between two words of a text that somebody wants written down: a
// new step begins only where a new wish begins.

const SEPARATOR = new RegExp(
  String.raw`([,;!?،؛؟，；。！？\n]+|\.(?=\s|$)|然后|接着|之后|最后|并且|并|再|\s(?=و\p{L})|` +
    String.raw`(?<!\p{L})(?:and|then|after that|afterwards|finally|ثم|وبعد ذلك|بعد ذلك|` +
    String.raw`rồi|sau đó|và|kemudian|lepas itu|selepas itu|dan)(?!\p{L}))`,
  'iu',
);
/** May stand before the verb: numbers of a list, polite words, and in Chinese what the verb is about. */
const BEFORE_VERB = new RegExp(
  String.raw`^[\s\d.)、*•-]*(?:(?:please|now|also|just|can you|could you|` +
    String.raw`من فضلك|رجاءً|hãy|giúp tôi|vui lòng|tolong|sila|请|帮我|帮忙|麻烦你?)\s*)*(?:[在把将].*)?$`,
  'isu',
);

/** So near to a separator stands the verb of a new step. */
const LONGEST_WISH = 300;

/** `bare`: the words without what stands in quotes, at the same places. `verbOf`: where the verb of the first wish stands. */
export function stepsOf(words: string, bare: string, verbOf: (words: string) => number | undefined): string[] {
  const steps: string[] = [];
  let start = 0;
  let end = 0;
  let at = 0;
  for (const [position, part] of bare.split(SEPARATOR).entries()) {
    const isSeparator = position % 2 === 1;
    if (!isSeparator && part.trim() !== '') {
      const rest = words.slice(at, at + LONGEST_WISH);
      const verb = at > 0 ? verbOf(rest) : undefined;
      if (verb !== undefined && BEFORE_VERB.test(rest.slice(0, verb))) {
        steps.push(words.slice(start, end));
        start = at;
      }
      end = at + part.length;
    }
    at += part.length;
  }
  return [...steps, words.slice(start)];
}
