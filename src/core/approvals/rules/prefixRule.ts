// The rule that "allow from now on" writes: it covers every command that begins with the same words, so those must say
// enough. Programs that run other programs never do.

import { readVerbName } from '../../../base/readVerbName.ts';
import { t } from '../../../base/texts/translate.ts';
import { analyzeCommand } from '../command/analyze.ts';
import { codeOption, isInterpreter } from '../command/code.ts';
import { normalizeProgram } from '../command/normalize.ts';
import { PROGRAM_RUNNERS } from '../command/payloads.ts';
import { isShell } from '../command/shells.ts';
import { isWrapperProgram } from '../command/words.ts';
import { ruleMatchesCommand } from './match.ts';
import type { ExecPolicyRule } from './rule.ts';

const MAX_WORDS = 16;
const MAX_WORD = 128;
/** No blanks, quotes, patterns or variables: whatever a shell would change. */
const TOKEN_OK = /^[\p{L}\p{N}_@+=:,./\\-]+$/u;
/** What a person still takes in at a glance. */
const MAX_PROPOSED = 4;

const names = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));
const groups = (text: string): readonly string[] => text.split(/\s*,\s*/);

/** By themselves these say nothing about what is done. */
const BROAD_SINGLE = names(
  `git gh svn hg npm pnpm yarn bun cargo go dotnet make gmake cmake just task gradle gradlew mvn ant rake rails php artisan
  composer flutter swift docker podman nerdctl docker-compose kubectl oc helm terraform pulumi ansible aws aliyun tccli doctl flyctl glab gcloud az oci pip
  pip3 uv poetry pipenv pipx conda mamba gem bundle brew apt apt-get dnf yum pacman choco winget scoop systemctl service
  launchctl sc reg netsh find gfind fd rm rmdir unlink shred del rd erase dd mkfs format chmod chown icacls kill killall
  pkill taskkill curl wget scp sftp rsync nc ncat socat psql mysql mariadb sqlite3 mongosh redis-cli awk gawk sed vi vim
  nvim emacs ex ed gdb lldb crontab at batch schtasks tar zip unzip sort man open xdg-open soffice libreoffice`,
);
/** Nor do these words. */
const BROAD_ALONE = new Set(
  groups(`npm run, pnpm run, yarn run, bun run, docker compose, docker container, docker image, docker volume,
    docker network, docker system, docker buildx, podman container, python -m, python3 -m, py -m, git remote, git stash,
    git worktree, git submodule, git notes, helm repo, terraform state, terraform workspace, dotnet tool, dotnet nuget`),
);
/** Their second word only says what the third does something to. */
const NAMES_THING_FIRST = names('gh glab aws aliyun tccli doctl flyctl');
/** Here it may be any of them; a reading one tells enough. */
const NAMES_THINGS_FIRST = names('az gcloud oci');
/** However they go on, they run whatever they are given, or change much at once. */
const BROAD_PAIRS = groups(
  `docker exec, docker run, docker container exec, docker container run, docker compose exec, docker compose run, docker-compose exec, docker-compose run, podman exec,
  podman run, nerdctl exec, nerdctl run, kubectl exec, kubectl run, kubectl debug, kubectl delete, oc exec, oc rsh, lxc exec,
  npm exec, npm x, npm install, npm i, npm add, npm publish, pnpm exec, pnpm dlx, pnpm add, yarn exec, yarn dlx, yarn add,
  bun x, bun add, deno eval, uv run, uv tool run, uv pip install, uv add, pip install, pip3 install, python -m pip,
  python3 -m pip, pipx run, pipx install, poetry run, pipenv run, conda run, conda install, mamba run, bundle exec,
  gem install, cargo install, go run, go install, go generate, mise exec, mise x, direnv exec, op run, doppler run,
  aws-vault exec, adb shell, ip netns exec, git -c, git config, git submodule foreach, git bisect run, git filter-branch,
  git clean, git reset, git push --force, git push -f, find -exec, systemctl edit, brew install, apt install,
  apt-get install, dnf install, yum install, winget install, choco install, terraform apply, terraform destroy, make -f,
  make --eval, eval, exec, source, ., xargs, gxargs, parallel, ssh, su, sg, newgrp, trap, alias, doskey, pnpx,
  invoke-expression, iex, invoke-command, icm, start-process, saps, forfiles, rundll32, regsvr32, mshta, msbuild, wmic,
  crontab, at, schtasks, gh api, gh alias, gh extension, glab api, glab alias, az rest, cp, mv, ln, install, tee, rsync, scp,
  sed, gsed, awk, gawk, mawk, less, more, vi, vim, nvim, emacs, ex, ed, gdb, lldb, psql, mysql, mariadb, sqlite3, sqlcmd,
  mongosh, redis-cli, duckdb`,
);
const RUNNERS = names(PROGRAM_RUNNERS);

/** The words as they go into a rule; nothing when one of them can't. */
export function normalizePrefix(prefix: unknown): readonly string[] | undefined {
  if (!Array.isArray(prefix) || prefix.length === 0 || prefix.length > MAX_WORDS) return undefined;
  const words = prefix.map((word) => (typeof word === 'string' ? word.trim() : ''));
  return words.every((word) => word.length <= MAX_WORD && TOKEN_OK.test(word)) ? words : undefined;
}

/** Why the words would allow nearly anything: a sentence for people. */
export function broadPrefixReason(prefix: readonly string[]): string | undefined {
  const [first, ...others] = prefix;
  if (first === undefined) return t('前缀不能为空');
  const program = normalizeProgram(first);
  const whole = [program, ...others].join(' ').toLowerCase();
  const runsOthers = RUNNERS.has(program) || isWrapperProgram(program);
  const isBroadSingle = BROAD_SINGLE.has(program) || runsOthers || isShell(program) || isInterpreter(program);
  if ((isBroadSingle && saysTooLittle(program, others)) || BROAD_ALONE.has(whole)) {
    return t('「{p0}」太宽泛，允许它等于允许任意操作，请再具体一些', { p0: prefix.join(' ') });
  }
  const runsAnything =
    BROAD_PAIRS.find((pair) => whole === pair || whole.startsWith(`${pair} `)) ??
    (runsOthers ? program : undefined) ??
    (takesCode(program, others[0] ?? '') ? `${program} ${others[0]}` : undefined);
  return runsAnything === undefined
    ? undefined
    : t('「{p0}」会执行任意代码或改动大范围内容，不能设为以后都允许', { p0: runsAnything });
}

/** Options say how something is done, not what. */
function saysTooLittle(program: string, [first = '', ...others]: readonly string[]): boolean {
  if (isShell(program) || isInterpreter(program)) return first === '';
  if (first === '' || first.startsWith('-')) return true;
  if (NAMES_THING_FIRST.has(program)) return others.length === 0 || others[0]?.startsWith('-') === true;
  return NAMES_THINGS_FIRST.has(program) && !others.some(readVerbName);
}

/** Behind these options stands code, or a script that the rule doesn't name: python -c, bash -x. */
const takesCode = (program: string, option: string): boolean =>
  isShell(program)
    ? /^(?:[-+]|\/[a-z]{1,2}$)/i.test(option)
    : isInterpreter(program) && (codeOption(program)?.test(option) === true || /^-(?!m$|-test$)/.test(option));

export const prefixRule = (pattern: readonly string[], id: string): ExecPolicyRule => ({
  id,
  pattern,
  decision: 'allow',
});

/** The shortest beginning of a command that says enough; nothing when none does. */
export function prefixFor(command: string): readonly string[] | undefined {
  const [segment, ...others] = analyzeCommand(command).segments;
  const words = segment?.tokenVariants[0] ?? [];
  if (others.length > 0) return undefined;
  for (let length = 1; length <= Math.min(words.length, MAX_PROPOSED); length++) {
    const prefix = normalizePrefix(words.slice(0, length));
    if (!prefix) return undefined;
    if (broadPrefixReason(prefix) === undefined) {
      return ruleMatchesCommand(prefixRule(prefix, ''), command) ? prefix : undefined;
    }
  }
  return undefined;
}
