// Files whose content runs later without anybody's asking: start-up files of shells and of the computer, hooks of git.

/** A text that any of the patterns meets; letter case doesn't count. */
export const either = (...patterns: readonly RegExp[]) =>
  new RegExp(patterns.map(({ source }) => source).join('|'), 'i');

/** Windows knows the folder ".git" by other names too. */
export const RUNS_LATER = either(
  /(?<![\w-])\.(?:bash(?:rc|_\w+)|profile|z(?:shrc|shenv|profile|login|logout)|[ckt]?c?shrc|login|x(?:initrc|session|profile))(?![\w.-])/,
  /(?<![\w-])\.(?:vimrc|exrc|gitconfig|envrc)(?![\w.-])|_profile\.ps1|\$profile\b/,
  /(?:(?<![\w-])\.git[. ]*(?:::\$\w+)?|git~\d|\.git[/\\]+hooks)[/\\]|(?<![\w-])\.husky[/\\]|\.vscode[/\\]+(?:\.[/\\]+)*tasks\.json/,
  /\.ssh[/\\]+(?:authorized_keys|config|rc)\b|\.config[/\\]+(?:fish|autostart|systemd|git|nvim|environment\.d)[/\\]/,
  /(?<![\w.-])\/etc\/(?:profile|cron|rc|init|systemd|ld\.so|environment|pam|sudoers|bash|zsh|xdg)|\/var\/spool\/cron/,
  /\/launch(?:agents|daemons)\/|start menu[/\\]+programs[/\\]+startup|currentversion[/\\]+run/,
);
