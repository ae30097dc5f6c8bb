// What a command takes from another's output, and words that are only known as it runs.

/** Stands for such a word. */
export const UNKNOWN = '$any_word';

/** Commands whose output is no option, and nothing to keep to oneself. */
const TELLS_LITTLE =
  /^\s*(?:date|pwd|uname|arch|nproc|whoami|hostname|mktemp|uuidgen|seq|basename|dirname|git\s+(?:rev-parse|describe|merge-base|symbolic-ref|branch\s+--show-current|rev-list\s+--count))(?![\w.-])[^;&|<>()`]*$/;
const SUBSTITUTION = /\$\((?!\()((?:[^()]|\([^()]*\))*)\)?|`([^`]*)`?/g;
const VARIABLE = /\$(?!any_word)(?:\{\w+\}|\w+)/g;

/** Whether a text takes in what another command puts out, beyond the date, a version and the like. */
export const takesOutput = (text: string): boolean =>
  /\$\(|`/.test(text) &&
  [...text.matchAll(SUBSTITUTION)].some(([, group, quoted]) => !TELLS_LITTLE.test(group ?? quoted ?? ''));

/** With a plain text in place of output that tells little. */
export function withoutOutput(word: string, plain = 'value'): string {
  if (!/\$\(|`/.test(word)) return word;
  return takesOutput(word) ? UNKNOWN : word.replace(SUBSTITUTION, plain);
}

/** As an option reads when the variables in it are empty: --for${x}ce. Other words stay. */
export function withoutVariables(word: string): string {
  const bare = word.includes('$') ? word.replace(VARIABLE, '') : word;
  return /^-|^\$any_word/.test(bare) ? bare : word;
}

/** Whether a word may turn out to be any option. */
export const isUnknownWord = (word: string): boolean =>
  /^-*\$any_word(?:\$any_word|[\w=-])*$/.test(withoutVariables(word)) ||
  (/^(?:\$\(|`)/.test(word) && takesOutput(word));
