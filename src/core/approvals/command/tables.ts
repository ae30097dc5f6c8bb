// The characters and words by which commands are read, and how much of a command is read at all.

export const MAX_SUBJECT_LENGTH = 32_768;
/** Commands within commands. */
export const MAX_DEPTH = 6;
export const MAX_SEGMENTS = 500;
/** Over all readings of one command, so that no command can keep the application busy. */
export const MAX_CHARACTERS_READ = 4 * MAX_SUBJECT_LENGTH;
export const MAX_UNWRAPPING_PASSES = 16;

const words = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));

export const INVISIBLE_RE = /[\0\ufff9-\ufffb]|\p{Default_Ignorable_Code_Point}/gu;
/** Letters and signs that look like those of program names. */
export const CONFUSABLES: Readonly<Record<string, string>> = Object.fromEntries(
  'аa еe оo рp сc хx уy іi јj ѕs һh ԁd ԛq ԝw мm тt кk гr οo αa νv ρp κk ιi υu ∕/ ⁄/ ∖\\'
    .split(' ')
    .map(([looks = '', reads = '']) => [looks, reads]),
);
export const CONFUSABLE_RE = new RegExp(`[${Object.keys(CONFUSABLES).join('')}]`, 'gu');
export const DASH_RE = /[\u2010-\u2015\u2212\ufe58\ufe63\uff0d]/g;
export const EXOTIC_SPACE_RE = /[\t\v\f\u00a0\u1680\u2000-\u200a\u202f\u205f\u3000]/g;

/** What a backslash escapes on Windows; before anything else it belongs to a path. */
export const WIN_ESCAPABLE: ReadonlySet<string> = new Set(['"']);
export const ASSIGNMENT_RE = /^[A-Za-z_]\w*(?:\[[^\]]*\])?\+?=/;

/** Words that stand before a command. */
export const SHELL_KEYWORDS = words('if then elif else while until do ! coproc not try finally return');
export const CMD_IF_UNARY = words('exist defined errorlevel cmdextversion');
export const CMD_IF_OPS = words('== equ neq lss leq gtr geq');

/** Programs that run the rest of their line, with other rights … */
export const PRIVILEGED_WRAPPERS = words('sudo doas pkexec runas gsudo run0 dzdo');
/** … or with the same. */
export const PLAIN_WRAPPERS = words(
  `env start call command builtin exec nohup nice ionice chrt taskset setsid stdbuf time timeout gtimeout unbuffer noglob
  nocorrect caffeinate busybox toybox strace ltrace proxychains proxychains4 torsocks firejail xvfb-run dbus-run-session
  faketime linux32 linux64 winpty unshare chroot systemd-inhibit eatmydata fakeroot catchsegv`,
);
/** How many words of its own stand between a wrapper and the command. */
export const WRAPPER_POSITIONAL_SKIP: Readonly<Record<string, number>> = {
  timeout: 1,
  gtimeout: 1,
  taskset: 1,
  chrt: 1,
  faketime: 1,
  chroot: 1,
};
/** Options that take the next word as their value. */
export const WRAPPER_VALUE_OPTIONS: Readonly<Record<string, ReadonlySet<string>>> = {
  env: words('-u --unset -C --chdir -a --argv0 -P'),
  sudo: words(
    `-u -g -h -p -C -r -t -T -U -D -R --user --group --host --prompt --close-from --role --type --command-timeout
    --other-user --chdir --chroot`,
  ),
  doas: words('-u -C -a'),
  pkexec: words('--user'),
  run0: words('-u -g -D --user --group --chdir --unit --property --slice --nice --setenv --background'),
  gsudo: words('-i --integrity -u --user --loglevel'),
  exec: words('-a'),
  nice: words('-n --adjustment'),
  ionice: words('-c -n -p -P -u --class --classdata'),
  chrt: words('-T -P -D --sched-runtime --sched-period --sched-deadline'),
  stdbuf: words('-i -o -e --input --output --error'),
  time: words('-f -o --format --output'),
  timeout: words('-s -k --signal --kill-after'),
  gtimeout: words('-s -k --signal --kill-after'),
  caffeinate: words('-t -w'),
  strace: words('-a -b -e -I -o -O -p -P -s -S -u -U -X --output --trace --attach --user'),
  ltrace: words('-a -e -l -n -o -p -s -u -x -F'),
  proxychains: words('-f'),
  proxychains4: words('-f'),
  'xvfb-run': words('-e -f -n -p -s -w --error-file --auth-file --server-num --xauth-protocol --server-args --wait'),
  faketime: words('-m -p'),
  unshare: words('-R -w -S -G --root --wd --setuid --setgid --map-user --map-group --propagation --setgroups'),
  'systemd-inhibit': words('--what --who --why --mode'),
  start: words('/d /node /affinity'),
};

/** Only Windows runs commands through cmd, for which a single quote protects nothing. */
export const RUNS_CMD = process.platform === 'win32';
