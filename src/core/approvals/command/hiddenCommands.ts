// Commands that stand among the arguments of any program, which may run them: `valgrind rm x`, `nodemon -x 'rm x'`.
// Only commands worth hiding are looked for, since most arguments are plain text.

import { isInterpreter } from './code.ts';
import { normalizeProgram } from './normalize.ts';
import { joinWords } from './tokens.ts';

const SHELL = '(?:ba|z|da|k|fi)?sh';
const PROGRAM = `(?:rm|rmdir|unlink|shred|sudo|doas|find|rsync|git|dd|curl|wget|${SHELL})`;
/** As a word of its own, followed by its arguments. */
const BARE = new RegExp(`^(?:rm|rmdir|unlink|shred|sudo|doas|find|rsync|git|${SHELL})$`);
/** Within one word, behind an option's name or other signs. */
const QUOTED = new RegExp(String.raw`(?:^(?:-[a-zA-Z]{1,2})?\W*|[=!;|&(\x60]\s*)((?:[\w./~-]*\/)?${PROGRAM}\s[\s\S]*)`);

/** They only show, search or keep texts. */
const TAKES_TEXT =
  /^(?:echo|printf|e?grep|fgrep|rg|ag|ack|[gmn]?awk|g?sed|jq|yq|test|\[\[?|which|whereis|type|say|notify-send|logger|for|case|cat|ls|psql|mysql|sqlite3|select-string|findstr|write-\w+)$/;
const TEXT_OPTION =
  /^(?:-[a-z]*m|-[StbGd]|--(?:message|title|body|notes|description|grep|search|subject|comment|exclude|include|data[\w-]*|json))(?:=|$)/;
/** Programs with a command "rm" of their own. */
const HAS_OWN_RM =
  /^(?:docker\S*|podman|nerdctl|kubectl|oc|helm|npm|pnpm|yarn|bun|git|gh|glab|hg|svn|aws|gsutil|s3cmd|mc|rclone|gcloud|az|brew|conda|mamba|poetry|uv|pdm|pip\w*|cargo|heroku|fly|flyctl|vercel|netlify|wrangler|lxc|multipass|limactl|dvc|apt\S*|dnf|yum|apk|pacman|snap|flatpak)$/;

const isRunnable = (args: readonly string[], at: number): boolean => {
  const name = normalizeProgram(args[at] ?? '');
  // A shell alone is often a package or a file's type.
  return BARE.test(name) && (!name.endsWith('sh') || /^-\w*c/.test(args[at + 1] ?? ''));
};

/** The first: what follows is read with it. */
export function hiddenCommands(program: string, args: readonly string[]): readonly string[] {
  if (TAKES_TEXT.test(program) || isInterpreter(program)) return [];
  const ownWords = HAS_OWN_RM.test(program) ? args.findIndex((word) => word.startsWith('-')) : 0;
  const bare = ownWords < 0 ? -1 : args.findIndex((_, at) => at >= ownWords && isRunnable(args, at));
  const quoted = args.flatMap((word, at) => {
    if (!/\s/.test(word) || TEXT_OPTION.test(word) || TEXT_OPTION.test(args[at - 1] ?? '')) return [];
    return QUOTED.exec(word)?.[1] ?? [];
  });
  return bare < 0 ? quoted : [joinWords(args.slice(bare)), ...quoted];
}
