// Scripts that run what they fetched from a stranger or read out of a code, however many steps lie between: it is followed from
// name to name and from file to file.

import { namesOnlyKnownHosts } from './knownHosts.ts';
import { skillRules } from './rules/table.ts';

/** In longer ones, which tools write, one letter means something else in each function. */
const LONGEST_LINE = 2000;
const isScript = /\.(?:sh|bash|zsh|command|ps1|bat|cmd|py|js|cjs|mjs|jsx|tsx?|rb|pl|php|go|rs|lua)$|(?:^|\/)[^./]+$/i;
const address = /https?:\/\/[^\s"'`<>]{3,200}/g;
const fetching =
  /\b(?:curl|wget|iwr|irm|invoke-(?:webrequest|restmethod)|urlretrieve|urlopen|(?:requests|httpx|axios|https?|session|client)\.get|fetch|uri\.open|download(?:file|string|data)|start-bitstransfer|file_get_contents|net::http)\b|\bget\s?\(\s?["']https?:/i;
const decoding =
  /\b(?:fromcharcode|fromcodepoint|[abz](?:16|32|64|85)(?:en|de)code|a2b_\w{3,9}|atob|fromhex|unhexlify|decompress\w{0,4}|(?:gunzip|inflate)\w{0,8}|marshal\.loads|frombase64string|codecs\.decode)\b|["']base64["']|\bchr\s?\(|\bbase64\s(?:-d|-D|--decode)|\bxxd\s[^\n|]{0,20}-r|\bopenssl\senc\b|\[::-1\]|\.reverse\(\)/i;

/** `x = …`, `x, err := …`, `… as x:`, `for x in …`, `(x) => …`; a text or a list only mentions what it holds. */
const named =
  /(?:^|[\s;,({])\$?([a-z_]\w{0,40})(?:\s?,\s?\w{1,20})?\s?[:+]?=(?![=>])(?!\s?(?:f?["'`{]|\[["'`]))|\bas\s([a-z_]\w{0,40})\s?:|\bfor\s([a-z_]\w{0,40})\sin\b|\(?\b([a-z_]\w{0,40})\)?\s?=>/gi;
const functionName = /\b(?:def|function|func|sub)\s([a-z_]\w{0,40})/i;
const writing =
  /\b(?:write\w{0,12}|createwritestream|open|copy\w{0,8}|save\w{0,8}|pipe|extract\w{0,4}|file_put_contents)\b/i;
/** Files and folders that a line fills, by name or by what holds their name. */
const filled =
  /\b([a-z_]\w{0,40})\.write\s?\(|\b(?:writefile(?:sync)?|createwritestream|open|write_(?:bytes|text)|file_put_contents|pipe|extractall)["'\]]{0,2}\s?\(\s?(?![\w.]{1,60}\()(["']?\$?[\w./~%\\-]{1,80})|\bpath\s?\(\s?(["']?[\w./~%\\-]{1,80})["']?\)\.write_|\bwget\s[^\n]{0,200}?\/([\w-]{1,60}\.\w{1,6})(?=[\s"']|$)|\b(?:urlretrieve|downloadfile)\s?\([^,\n]{1,200},\s?(["']?[\w./~%\\-]{1,80})|(?:\s-\w{0,6}[oOCd]|--output|-outfile|-destinationpath|(?<!=)>)[\s=]{1,3}(["']?\$?\{?[\w./~%\\-]{1,80})/gi;

/** What stands first in its brackets is started, … */
const programCall =
  /(?:(?<![\w.-]|\b(?:def|function|async)\s)(?:(?:os|subprocess|cp|child_?process|exec|runpy|importlib|ctypes)\.)?|(?<=child_process["']\)\.))(?:exec\w{0,8}|spawn(?:sync)?|system|popen|run|call|check_(?:call|output)|command|startfile|import_module|__import__|cdll|dlopen|run_path|chmod(?:sync)?|import|require|include|loadfile|loadfrom)["')\]]{0,3}\s?\(\s?\[?(?:["'](?:\/[\w/]{1,20}\/)?(?:(?:ba|z)?sh|python3?|node)["'],\s?|sys\.executable,\s?|process\.execpath,\s?\[?)?\(?(["']?\$?\{?[\w./~%\\-]{1,80})|sys\.path\.(?:append|insert)\s?\(\s?(?:\d,\s?)?(\w{1,40})/gi;
/** … or behind it, … */
const programCommand =
  /(?:^|[&|(`]|\b(?:do|then|sudo|nohup)\s)\s{0,20}(?:[&.](?=\s["']?\$)|chmod\s\S{1,6}|start-process|(?:include|require)(?:_once)?(?=\s{1,3}["'$])|source|eval|call|start|(?:ba|z)?sh|python3?|node)\s{1,3}\(?(["']?\$?\{?[\w./~%\\-]{1,80})/gi;
/** … or is a module that was written before, … */
const moduleImport = /^\s{0,20}(import\s\w{1,40})/gi;
/** … or stands alone. */
const programAlone =
  /(?:^|[;&]|\bdo\s)\s{0,20}(["']?\$\{?\w{1,40}|["']?[./~%][\w./~%\\-]{1,80})(?=["'}]{0,2}(?:\s(?!\s?[-+]?=)|$))/gi;
const isShell = /\.(?:sh|bash|zsh|command|bat|cmd)$|(?:^|\/)[^./]+$/i;
/** Whatever stands in these brackets is run as code. */
const evaluation =
  /(?<![\w.]|\b(?:def|function|async)\s)(?:exec|eval|Function|compile|execfile|loadstring)["')\]]{0,3}\s?\(([^\n]{1,200})|\b(?:runIn\w{0,4}Context|vm\.Script|_compile|compileFunction|binding\.eval|[Ii]nvoke-[Ee]xpression|[Ii][Ee][Xx]|(?:instance|class|module)_eval)\b([^\n]{1,200})/g;
const runs = [programCall, programCommand, moduleImport, evaluation];

/** Where it is run. */
export function fetchedCode(text: string, file: string): number | undefined {
  if (!isScript.test(file) || !fetching.test(text)) return undefined;
  const isStrange = text
    .match(address)
    ?.some((each) => !namesOnlyKnownHosts(each, each.length, skillRules.placeholderHosts));
  return isStrange ? placeWhereRun(text, file, fetching) : undefined;
}

export function decodedCode(text: string, file: string): number | undefined {
  return isScript.test(file) && decoding.test(text) ? placeWhereRun(text, file, decoding) : undefined;
}

function placeWhereRun(text: string, file: string, source: RegExp): number | undefined {
  const runsHere = isShell.test(file) ? [...runs, programAlone] : runs;
  const followed = new Set<string>();
  let definition: string | undefined;
  const isRunIn = (statement: string) => {
    definition = statement.match(functionName)?.[1] ?? definition;
    const comesIn = source.test(statement);
    if (comesIn || mentionsAny(statement, followed)) {
      for (const name of groups(statement, named)) followed.add(name);
      if (definition && /\breturn\b/.test(statement)) followed.add(definition);
      if (comesIn || writing.test(statement)) {
        for (const name of groups(statement, filled)) {
          const module = name.replace(/\.\w{1,4}$/, '');
          for (const each of [name, module, `'${module}`, `./${module}`, `import ${module}`]) followed.add(each);
        }
      }
    }
    return runsHere.some((run) =>
      groups(statement, run).some((what) =>
        run === evaluation ? source.test(what) || mentionsAny(what, followed) : followed.has(what),
      ),
    );
  };
  // What a file is called may stand before what fills it: only the second reading knows all names.
  for (let reading = 1; reading <= 2; reading++) {
    let start = 0;
    for (const line of text.split('\n')) {
      const short = line.replace(/\s+/g, ' ');
      if (short.length < LONGEST_LINE && short.split(';').some(isRunIn)) return start;
      start += line.length + 1;
    }
  }
  return undefined;
}

/** A short text in quotes is no name of something that was followed; files and `"$variables"` are known with and without. */
const asFollowed = (found: string) =>
  (/[$%./]/.test(found) ? found.replace(/["'${}]/g, '') : found.replace('"', "'")).replace(/^\.\/(?=.*\.\w)/, '');

const groups = (line: string, pattern: RegExp): string[] =>
  Array.from(line.matchAll(pattern), ([, ...found]) => asFollowed(found.find((name) => name !== undefined) ?? ''));

const mentionsAny = (line: string, names: ReadonlySet<string>) =>
  names.size > 0 &&
  (line.match(/[\w./~-]+/g) ?? []).some((word) => names.has(word) || names.has(word.replace(/\..*$/, '')));
