// Programs of a project's own that its tasks run, such as a build script: they start others and tidy their folder as a
// matter of course. What counts is what they do elsewhere, as far as their text tells.

import { codeReachesFurther, sendsOrPlants } from './code.ts';
import { hiddenCommands } from './hiddenCommands.ts';

const DELETES =
  /\b(?:rm(?:Sync|tree|dir\w*)?|unlink\w*|rimraf|removedirs|remove(?:Sync|All|_tree|_entry\w*)?|emptyDir\w*|truncate\w*|FileUtils)\b/;
const NAMES_HOME =
  /\b(?:homedir|HOME(?:PATH|DRIVE)?|USERPROFILE|expanduser|Path\.home|Dir\.home)\b|["'`](?:~[/\\"'`]|\/(?:home|users|root)\b|[a-z]:[\\/]+users\b)/i;
const DELETES_ELSEWHERE = /\b(?:rm|unlink|rimraf|remove|emptyDir|truncate)\w*\s*\(\s*["'`](?:[/~]|\.\.|[a-z]:)/i;
const TEXTS = /"((?:[^"\\\n]|\\.)*)"|'((?:[^'\\\n]|\\.)*)'|`((?:[^`\\]|\\[\s\S])*)`/g;

/** The commands among the texts of a program; nothing when a person must look at all of it. */
export function commandsInCode(interpreter: string, code: string): readonly string[] | undefined {
  if (!codeReachesFurther(interpreter, code)) return [];
  const deletesElsewhere = DELETES_ELSEWHERE.test(code) || (DELETES.test(code) && NAMES_HOME.test(code));
  if (deletesElsewhere || sendsOrPlants(code)) return undefined;
  const texts = [...code.matchAll(TEXTS)].map(([, double, single, template]) => double ?? single ?? template ?? '');
  return hiddenCommands('', texts);
}
