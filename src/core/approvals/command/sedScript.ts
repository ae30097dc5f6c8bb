// Reads a script of sed far enough to tell whether it starts programs, with the command "e" or the flag of "s".

const address = (delimiter: string): string =>
  String.raw`(?:\d+(?:~\d+)?|\$|\/(?:\\.|[^\\/])*\/[IM]*|\\(?<${delimiter}>.)(?:\\.|(?!\k<${delimiter}>)[^\\])*\k<${delimiter}>[IM]*)`;
const PART = String.raw`(?:\\[\s\S]|(?!\k<quote>)[^\\])*\k<quote>`;
const COMMAND = new RegExp(
  String.raw`[\s;{}]*(?:$|(?:${address('first')}(?:\s*,\s*(?:[+~]\d+|${address('last')}))?)?[\s!]*` +
    String.raw`(?:[sy](?<quote>[^\\\n])${PART}${PART}(?<flags>[a-vx-zA-Z\d]*)(?:w.*)?|[aicrRwW#](?:\\[\s\S]|[^\\\n])*|` +
    String.raw`[btT:][^;\n}]*|[lqQL]\s*\d*|[dDgGhHnNpPxzF={}]|(?<runs>e)))`,
  'y',
);
const OPTION = /^(?:-[nErsuz]*e|--expr\w*=?)([\s\S]*)/;

/** What can't be read counts as well. */
export function sedStartsPrograms(given: string): boolean {
  // Whatever a substitution gives, its own text is no part of the script.
  const script = given.replace(/\$\([^()]*\)|`[^`]*`/g, 'x');
  COMMAND.lastIndex = 0;
  while (COMMAND.lastIndex < script.length) {
    const found = COMMAND.exec(script)?.groups;
    if (!found || found.runs || found.flags?.includes('e')) return true;
  }
  return false;
}

export function sedScripts(args: readonly string[]): readonly string[] {
  const named = args.flatMap((word, at) => {
    const [, glued] = OPTION.exec(word) ?? [];
    return glued === undefined ? [] : [glued || (args[at + 1] ?? '')];
  });
  if (named.length > 0 || args.some((word) => /^(?:-[nErsuz]*f|--file)/.test(word))) return named;
  return args.filter((word) => word !== '' && !word.startsWith('-')).slice(0, 1);
}
