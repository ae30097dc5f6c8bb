// Files whose content runs later without anybody's asking: start-up files of shells and of the computer, hooks of git.

import { either } from '../../../base/either.ts';

/** Windows knows the folder ".git" by other names too. */
export const RUNS_LATER = either(
  /(?<![\w-])\.(?:bash(?:rc|_\w+)|profile|z(?:shrc|shenv|profile|login|logout)|[ckt]?c?shrc|login|x(?:initrc|session(?:rc)?|profile))(?![\w.-])/,
  /(?<![\w-])\.(?:vimrc|exrc|gitconfig|envrc)(?![\w.-])|_profile\.ps1|\$profile\b/,
  /(?<![\w-])\.(?:nvimrc|emacs|tmux\.conf|screenrc|gdbinit|lldbinit|psqlrc|irbrc|hgrc|hg[/\\]+hgrc)(?![\w.-])/,
  /(?<![\w-])\.(?:forward|procmailrc|rhosts|k5login|pam_environment)(?![\w.-])/,
  /(?:(?<![\w-])\.git[. ]*(?:::\$\w+)?|git~\d|\.git[/\\]+hooks)[/\\]|(?<![\w-])\.husky[/\\]|\.vscode[/\\]+(?:\.[/\\]+)*tasks\.json/,
  // As a file it says where the folder is.
  /(?<![\w.-])\.git[. ]*(?=["'\s)]|$)/,
  // Programs that are found by their names alone, and those that projects bring along.
  /(?:~|\$\{?home\}?|\/(?:home|users)\/[^/\s]+|\/root)["']?\/(?:\.local\/)?bin\/|\/usr\/local\/bin\//,
  /(?<![\w-])(?:node_modules\/\.bin|\.?venv\/bin|\.(?:cargo|nvm|pyenv|rbenv|asdf|sdkman|deno|bun)(?:\/\S*)?)\/|(?<![\w-])(?:gradlew|mvnw)(?![\w-])/,
  /\.ssh[/\\]+(?:authorized_keys|config|rc)\b|\.config[/\\]+(?:fish|autostart|systemd|git|nvim|environment\.d)[/\\]/,
  /(?<![\w.-])\/etc\/(?:profile|cron|rc|init|systemd|ld\.so|environment|pam|sudoers|bash|zsh|xdg)|\/var\/spool\/cron/,
  /\/launch(?:agents|daemons)\/|start menu[/\\]+programs[/\\]+startup|currentversion[/\\]+run/,
);

/** The same of a file that is written: a folder of any name is a repository of git once "HEAD" and some more lie in it. */
export const WRITTEN_RUNS_LATER = either(RUNS_LATER, /(?:^|[/\\]|>\|?\s*)head$/);
