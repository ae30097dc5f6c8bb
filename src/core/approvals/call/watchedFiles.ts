// Files that matter beyond their text: they hold secrets, what stands in them runs later or is followed by employees
// without anybody's asking, or they say what may run.

import { HOLDS_SECRETS } from '../../../base/files/secretFiles.ts';
import { isInterpreter } from '../command/code.ts';
import { RUNS_LATER, WRITTEN_RUNS_LATER } from '../command/filesRunLater.ts';
import type { ReadCommand } from '../rules/match.ts';
import { gitSubcommand } from './deletion.ts';
import { globMatch } from './descriptors.ts';

const MAX_PATTERN = 4096;
const USES_KEYS = /^(?:ssh\S*|scp|sftp|rsync|git|ls|dir|stat|chmod|test|\[\[?|mkdir|kubectl|docker)$/;

export const SAYS_WHAT_MAY_RUN =
  /(?:exec-policy(?:-trust)?|unattended-policy|automation-level|interaction-mode|conversation-runtime|project-instructions(?:-trust)?|shell-hooks-allowlist|hooks[/\\]+hooks)\.json|audit[/\\]+audit\.jsonl|desktop-hooks[/\\]|quorvane-agent[/\\]+config\.yaml/i;

/** What stands in these files every later conversation in their folder is told to do. */
export const INSTRUCTS_EMPLOYEES =
  /(?<![\w.-])(?:agents\.md|\.?quorvane(?:\.local)?\.md|\.quorvane[/\\]+instructions\.md)(?![\w.-])/i;

/** Settings of git that name programs which it runs by itself. */
const GIT_SETTING =
  /^(?:core\.(?:hookspath|fsmonitor|sshcommand|gitproxy|askpass)|include(?:if\..*)?\.path|filter\..*|(?:diff|merge)\..*\.(?:command|textconv|driver)|init\.templatedir|gpg\..*program)$/i;

/** These only read, or what they run is judged by itself. */
const ONLY_READS =
  /^(?:cat|bat|less|more|head|tail|tac|nl|wc|ls|ll|dir|tree|stat|file|du|test|\[\[?|e?grep|fgrep|rg|ag|ack|diff|cmp|comm|md5sum|sha\d+sum|shasum|source|\.|echo|printf|git|which|type|man|find|readlink|realpath|basename|dirname|cut|uniq|jq|open|code|export|chmod|docker|podman|ssh|eval|xargs|env|shellcheck|(?:ba|z|da|k|fi)?sh|cmd|powershell|pwsh|get-\w+|gc|gci|select-string|test-path|findstr|write-\w+)$/;
const EDITS_STREAM = /^(?:g?sed|[gmn]?awk)$/;
const HOME = /^(?:~|\$\{?HOME\}?|\/(?:home|Users)\/[^/]+|\/root)\/?$/;
const LEAVES_OUT = /^--(?:exclude|ignore)|^-x$/;
/** Which of the hidden files it is only shows as the command runs. */
const UNKNOWN_HIDDEN_FILE = />\s*(?:[^\s>]*\/)?\.[\w-]*[?*[{$`]/;
const COPIES = /^(?:cp|mv|install|scp|rsync|copy|xcopy|move)$/;

/** In these letters "ps" shows the variables of all programs. */
const showsVariables = ({ program, args }: ReadCommand): boolean =>
  program === 'ps' && args.some((word) => /^(?:-\w*E\w*|(?=\w*e)[aefjluvwx]+)$/.test(word));

/** Files that patterns such as "~/.s[s]h/id*" are held against. */
const SECRET_FILES = `.ssh/id_rsa .ssh/id_ed25519 .ssh .aws/credentials .aws .gnupg .netrc .git-credentials .kube/config
  .docker/config.json .config/gcloud id_rsa id_ed25519`
  .split(/\s+/)
  .map((path) => path.split('/'));
const SEARCHES_TEXT = /^(?:e?grep|fgrep|rg|ag|ack|g?sed|[gmn]?awk|echo|printf|git)$/;

/** Without the text that is searched for. */
function filesNamed({ program, args }: ReadCommand): readonly string[] {
  return SEARCHES_TEXT.test(program) ? args.slice(args.findIndex((word) => !word.startsWith('-')) + 1) : args;
}

/** Whether a path, or what a shell makes of its patterns, holds secrets. */
export function namesSecret(path: string): boolean {
  if (HOLDS_SECRETS.test(path)) return true;
  if (!/[*?[]/.test(path) || path.length > MAX_PATTERN) return false;
  const parts = path
    .replace(/\[([^\]])\]/g, '$1')
    .replace(/\[[^\]]*\]|\?/g, '*')
    .split(/[/\\]+/);
  return SECRET_FILES.some((file) => {
    const named = parts.slice(-file.length);
    // "*" alone may be any file.
    const isTelling = named.join('').replaceAll('*', '').length > 1;
    // Only a pattern with a dot finds hidden files.
    const finds = (pattern: string, name: string) =>
      name.startsWith('.') === pattern.startsWith('.') && globMatch(pattern, name);
    return isTelling && named.length === file.length && file.every((name, at) => finds(named[at] ?? '', name));
  });
}

export const readsSecret = ({ program, args }: ReadCommand, text: string): boolean =>
  showsVariables({ program, args }) ||
  ((HOLDS_SECRETS.test(text) || filesNamed({ program, args }).some(namesSecret)) &&
    (!USES_KEYS.test(program) || args.some((word) => /^(?:--no-index|hash-object|add)$/.test(word))));

/** The words of a command that may name a file which it changes. */
function changedBy({ program, args }: ReadCommand): readonly string[] {
  if (ONLY_READS.test(program)) return [];
  if (EDITS_STREAM.test(program)) {
    return args.some((word) => /^(?:-\w*i|--in-place)/.test(word)) ? args : args.filter((word) => /\s/.test(word));
  }
  if (COPIES.test(program) && !args.some((word) => /^(?:-\w*t|--target)/.test(word))) {
    const operands = args.filter((word) => !word.startsWith('-'));
    const target = operands.at(-1) ?? '';
    return HOME.test(target) ? operands : [`${target}/`, target];
  }
  // Whoever works in such a folder needn't name it again.
  const isFolder = (at: number) => /^(?:cd|pushd|ln)$/.test(program) || args[at - 1] === '-C';
  const script = isInterpreter(program) ? args.findIndex((word) => !word.startsWith('-')) : -1;
  return args
    .map((word, at) => (isFolder(at) ? `${word}/` : word.replace(/^-C/, '')))
    .filter((word, at) => at !== script && !LEAVES_OUT.test(word) && !LEAVES_OUT.test(args[at - 1] ?? ''));
}

const redirected = (text: string): readonly string[] =>
  text.includes('>') ? (text.replace(/["'\\]/g, '').match(/>\|?\s*[^\s<>&;|]+/g) ?? []) : [];

const changes = (pattern: RegExp) => (command: ReadCommand, text: string) =>
  [...redirected(text), ...changedBy(command)].some((word) => pattern.test(word));

const changesGitSetting = ({ program, args }: ReadCommand): boolean => {
  if (program !== 'git') return false;
  const { name, rest } = gitSubcommand(args);
  const at = name === 'config' ? rest.findIndex((word) => GIT_SETTING.test(word)) : -1;
  return at >= 0 && rest[at + 1] !== undefined && !/^(?:true|false)$/.test(rest[at + 1] ?? '');
};

const changesProgram = changes(RUNS_LATER);
export const changesWhatRunsLater = (command: ReadCommand, text: string): boolean =>
  changesGitSetting(command) ||
  changesProgram(command, text) ||
  redirected(text).some((target) => WRITTEN_RUNS_LATER.test(target)) ||
  UNKNOWN_HIDDEN_FILE.test(text);
export const changesWhatMayRun = changes(SAYS_WHAT_MAY_RUN);
export const changesInstructions = changes(INSTRUCTS_EMPLOYEES);
