// The commands that programs are told to run: as an option, as the rest of their line, or for each line of their input.

import { codePayloads, readsStream } from './code.ts';
import { hiddenCommands } from './hiddenCommands.ts';
import { UNKNOWN } from './outputs.ts';
import { shellPayloads } from './shells.ts';
import { DOCUMENT, joinWords, withoutInput } from './tokens.ts';

/**
 * The readers here set either `text` or `opaque`, not both. A text may be empty, as when an option
 * ends the line without its value. What bears `isGuess` is passed over by carriesPayload.
 */
export interface Payload {
  /** A command line. */
  readonly text?: string;
  /** Why what runs can't be read. */
  readonly opaque?: string;
  /** Read by cmd or PowerShell, whose quotes differ. */
  readonly isWindows?: boolean;
  /** May also be no command at all. */
  readonly isGuess?: boolean;
}

/**
 * Gets the words behind the program's name, without the name itself.
 */
type Reader = (args: readonly string[]) => readonly Payload[];

/** What a program adds to a command that it was given. */
const ITEM = ' item';
/**
 * Each position gives a copy of the rest of the line, so the text grows with the square of the
 * words: 40 positions in 40 words already make 820 words. Longer lines count as unreadable.
 */
const MAX_POSITIONS = 40;
const INPUT: Payload = { opaque: 'shell-input' };
/**
 * Bears no `isGuess`, even where it takes the place of guesses, so carriesPayload counts it.
 */
const TOO_COMPLEX: readonly Payload[] = [{ opaque: 'too-complex' }];

/** The index of the first word after the options; the named ones take the next word as their value. */
function firstOperand(args: readonly string[], valueOptions: RegExp): number {
  let at = 0;
  // With the pattern of xargs, `-n 1 -I {} rm` moves the index from 0 to 2 to 4, where `rm`
  // stands. If the last option lacks its value, the result lies beyond the last word, so callers
  // slice or compare with the length.
  while (args[at]?.startsWith('-')) {
    const option = args[at] ?? '';
    at += valueOptions.test(option) ? 2 : 1;
    // Checked after the index has moved, so the result points behind `--`, even at a word that
    // begins with "-".
    if (option === '--') break;
  }
  return at;
}

/** Options that need knowing stand before the command, so each word may be its program. */
const anywhere =
  (after?: RegExp, ownWords = 0): Reader =>
  (args) => {
    // Adding 1 skips the found word and turns "not found" into 0, which no found word can give.
    const start = after ? args.findIndex((word) => after.test(word)) + 1 : 0;
    if (after && start === 0) return [];
    // A word with "$" right behind an option without "=" is taken for that option's value. It
    // begins no guess, but still counts towards the limit.
    const isValue = (at: number) => /^--?\w[^=]*$/.test(args[at - 1] ?? '') && args[at]?.includes('$');
    // Patterns such as "src/**/*.{ts,vue}" name files.
    const isOperand = (at: number) => at >= start && !/^-|^\.$|\*\.[\w{},]+$/.test(args[at] ?? '');
    // For `docker exec box rm x` the start is 1. Leaving out one operand, `box`, gives the guesses
    // `rm x` and `x`.
    const positions = [...args.keys()].filter(isOperand).slice(ownWords);
    if (positions.length > MAX_POSITIONS) return TOO_COMPLEX;
    return positions.filter((at) => !isValue(at)).map((at) => ({ text: joinWords(args.slice(at)), isGuess: true }));
  };

/** The value of an option: what the pattern captures, or else the next word. */
const option =
  (pattern: RegExp): Reader =>
  (args) =>
    args.flatMap((word, at) => {
      // Only a missing capture falls back to the next word: `--exec rm` gives `rm`, while
      // `--exec=` gives an empty text.
      const found = pattern.exec(word);
      return found ? [{ text: found[1] ?? args[at + 1] ?? '' }] : [];
    });

/**
 * The item is only known as the program runs, so UNKNOWN stands for it. With the mark `{}`, `rm
 * {}` reads as `rm $any_word`; without a mark in it, `rm -r` gets the unknown word at its end.
 */
const perItem = (words: readonly string[], mark: string): Payload => {
  const isMarked = words.some((word) => word.includes(mark));
  return { text: joinWords(isMarked ? words.map((word) => word.replaceAll(mark, UNKNOWN)) : [...words, UNKNOWN]) };
};

const xargs: Reader = (args) => {
  const start = firstOperand(args, /^-\w*[adEILnPsRS]$|^--(?:arg-file|delimiter|max-(?:args|procs|lines|chars))$/);
  const options = args.slice(0, start).join(' ');
  // Joining the options lets one pattern read both `-I %` and `-I%`. For `-I % rm %` the mark is
  // `%`.
  const mark = /(?:^| )(?:-\w*I ?|--replace=)(\S+)/.exec(options)?.[1] ?? '{}';
  // Without a command xargs only echoes its items, so there is nothing to give.
  return start < args.length ? [perItem(args.slice(start), mark)] : [];
};

const parallel: Reader = (args) => {
  const words = args.slice(firstOperand(args, /^-(?:[jnNISPa]|-(?:jobs|delay|timeout|results|joblog|colsep))$/));
  const items = words.findIndex((word) => word.startsWith(':::'));
  const command = items < 0 ? words : words.slice(0, items);
  // With these options the items go to the command's input, not into its line.
  const item = args.some((word) => /^--(?:pipe|spread)/.test(word)) ? '' : ` '${UNKNOWN}'`;
  // Joined without quotes, because parallel hands the line to a shell, which splits it again.
  // `parallel rm {} ::: a` gives `rm $any_word '$any_word'`.
  if (command.length > 0) return [{ text: command.join(' ').replace(/\{[^}]*\}/g, UNKNOWN) + item }];
  // Without a command the items are commands themselves: `parallel ::: 'rm a' ls` gives two texts.
  // Without ":::" they come from the input.
  return items < 0 ? [INPUT] : words.slice(1).map((text) => ({ text }));
};

const find: Reader = (args) => {
  const starts = [...args.keys()].filter((at) =>
    /^-(?:exec|execdir|ok|okdir|x|X|-exec|-exec-batch)$/.test(args[at] ?? ''),
  );
  if (starts.length > MAX_POSITIONS) return TOO_COMPLEX;
  return starts.map((start) => {
    // Each start ends at the first mark behind it, so `-exec rm {} ; -exec ls {} +` gives two
    // commands. Where no mark follows, as with `fd -x`, the command takes all that is left; -1 as
    // the end of the slice would lose its last word.
    const end = args.findIndex((word, at) => at > start && (word === ';' || word === '+'));
    return perItem(args.slice(start + 1, end < 0 ? undefined : end), '{}');
  });
};

const ssh: Reader = (args) => {
  const settings = args.flatMap((word, at) =>
    word === '-o' ? (args[at + 1] ?? '') : (/^-o(.+)/.exec(word)?.[1] ?? []),
  );
  const local = settings.flatMap((setting) => {
    // `ProxyCommand=nc x` gives `nc x`. Other settings read as `none`, the same word that turns
    // such a command off, and are dropped together with it.
    const text = /^\w*command[= ]+(.*)$/is.exec(setting)?.[1] ?? 'none';
    return text === 'none' ? [] : [{ text }];
  });
  const host = firstOperand(args, /^-\w*[bcDEeFIiJLlmOopQRSWwB]$/);
  const remote = withoutInput(args.slice(host + 1)).filter((word) => word !== '--');
  // ssh sends the words joined by blanks and the far shell splits them anew, so quotes added here
  // would change what is read.
  if (remote.length > 0) return [...local, { text: remote.join(' ') }];
  // A login without a command takes its commands from the input, unless an option such as `-N`
  // keeps it from running any.
  const runsNothing = args.includes(DOCUMENT) || args.some((word) => /^-\w*[NVGQ]|^git@/.test(word));
  return runsNothing ? local : [...local, INPUT];
};

/** Settings of git whose value is a command. */
const GIT_COMMANDS =
  /^alias\.|(?:command|pager|editor|fsmonitor|hookspath|textconv|helper|askpass|\.cmd|process|clean|smudge|driver|program|external|proxy)$/i;
const gitOptions = option(/^(?:-x|--(?:exec|extcmd|up\w*-?\w*|rec\w*-p\w*|open-f[\w-]*|[a-z]+-filter)(?:=(.*))?)$/s);
/** An address that names a program in place of a server. */
const GIT_TRANSPORT = /^ext::(.*)/s;

const git: Reader = (args) => {
  const isConfig = args.includes('config');
  const settings = args.flatMap((word, at) => {
    const transport = GIT_TRANSPORT.exec(word)?.[1];
    // Such an address writes a blank within a word as "%" and a blank: `ext::sh -c rm% x` gives
    // `sh -c rm x`.
    if (transport !== undefined) return [{ text: transport.replace(/%(.)/g, (_, sign) => (sign === 's' ? '' : ' ')) }];
    if (!/^(?:-c|--config)$/.test(args[at - 1] ?? '') && !isConfig) return [];
    // The value stands behind "=" in `-c core.pager=less` and in the next word in `config
    // core.pager less`. Both give `less item`.
    const [, key = '', value = args[at + 1] ?? ''] = /^([\w.-]+)(?:=(.*))?$/s.exec(word) ?? [];
    if (!GIT_COMMANDS.test(key)) return [];
    const isAlias = /^alias\./i.test(key);
    // An alias without "!" names a subcommand: `alias.co=checkout` gives `git checkout`. With "!"
    // the rest is a shell command and gets no item added.
    if (isAlias && !value.startsWith('!')) return [{ text: `git ${value}` }];
    return [{ text: `${value.replace(/^!/, '')}${isAlias ? '' : ITEM}` }];
  });
  const runsRest = args.includes('bisect') || args.includes('submodule');
  const pager = args.includes('grep') ? option(/^-O(.+)$/s)(args) : [];
  const started = [...gitOptions(args), ...pager].map(({ text }) => ({ text: text + ITEM }));
  return [...settings, ...started, ...(runsRest ? anywhere(/^(?:run|foreach)$/)(args) : [])];
};

/** From then on names mean something else. */
const renames: Reader = (args) => (args.length > 0 ? [{ opaque: 'computed-program' }] : []);
/**
 * A file that is named gives no payload; only a missing name or a stream does.
 */
const source: Reader = ([file]) => (file === undefined || readsStream(file) ? [INPUT] : []);
const windowsCommand: Reader = (args) => {
  const words = withoutInput(args).filter((word) => !/^-\w+$/.test(word));
  // PowerShell's lists: '/c','del','x'
  const text = words.map((word) => (/\s/.test(word) ? word : word.replaceAll(',', ' '))).join(' ');
  return [text === '' ? INPUT : { text, isWindows: true }];
};
const envSplit: Reader = (args) => {
  const at = args.findIndex((word) => /^(?:-[A-Za-z]*S|--split-string)/.test(word));
  // Empty if the text is the next word, which then follows from the slice; `-S'rm x'` holds it in
  // the same word.
  const own = args[at]?.replace(/^(?:-[A-Za-z]*?S|--split-string=?)/, '');
  return at < 0 ? [] : [{ text: [own, ...withoutInput(args.slice(at + 1))].join(' ') }];
};

const packages = anywhere(/^(?:exec|run|x|dlx|shell)$/);
/**
 * "run" isn't among these words, since `npm run` is followed by the name of a script, not of a
 * program.
 */
const scripts: Reader = (args) => [
  ...anywhere(/^(?:exec|x|dlx)$/)(args),
  ...option(/^--script-shell(?:=(.*))?$/s)(args),
];
const inContainer = anywhere(/^(?:exec|run|create|debug|rsh)$/, 1);
const containers: Reader = (args) => [
  ...inContainer(args),
  ...args.flatMap((word, at) => {
    const program = /^--entrypoint=(.+)/s.exec(word)?.[1];
    return program === undefined ? [] : [{ text: joinWords([program, ...args.slice(at + 1)]), isGuess: true }];
  }),
];
/** Whose words are a command, behind options of their own. */
export const PROGRAM_RUNNERS = `start runuser watch hyperfine concurrently entr tmux screen script flock nsenter wsl npx
  bunx uvx systemd-run cross-env dotenv vagrant setarch prlimit choom setpriv uclampset coresched numactl cpulimit nocache
  runcon capsh softlimit chpst setuidgid envuidgid envdir rlwrap logsave ssh-agent dbus-launch daemonize daemon
  start-stop-daemon dtach abduco cgexec perf bwrap pipexec retry watchexec setlock`;
const readers = (names: string, reader: Reader) => names.split(/\s+/).map((name) => [name, reader] as const);

/**
 * If a name stood in two entries, the later reader would replace the earlier one.
 */
const READERS: ReadonlyMap<string, Reader> = new Map([
  ...readers('eval', (args) => [{ text: withoutInput(args).join(' ').replace(/^-- /, '') }]),
  ...readers('env', envSplit),
  ...readers('trap', (args) => {
    // `trap 'rm x' EXIT` gives `rm x`. `trap - EXIT`, `trap -p` and a bare `trap` set no command;
    // the default "-" covers the last.
    const [command = '-'] = args[0] === '--' ? args.slice(1) : args;
    return command.startsWith('-') ? [] : [{ text: command }];
  }),
  ...readers('alias set-alias new-alias sal nal doskey', renames),
  ...readers('hash', (args) => (args.includes('-p') ? renames(args) : [])),
  ...readers('mapfile readarray compgen complete', option(/^-\w*C$/)),
  ...readers('source .', source),
  ...readers('xargs gxargs', xargs),
  ...readers('parallel', parallel),
  ...readers('find gfind fd fdfind', find),
  ...readers('ssh', ssh),
  ...readers('git', git),
  ...readers('su sg newgrp', (args) => [
    ...option(/^(?:-\w*c|--(?:session-)?command(?:=(.*))?)$/s)(args),
    ...anywhere(undefined, 1)(args),
  ]),
  // They send what they read, write or build through another program.
  ...readers('split', option(/^--filter(?:=(.*))?$/s)),
  ...readers('sort', option(/^--compress-program(?:=(.*))?$/s)),
  ...readers('man', option(/^(?:-P|--pager)(?:=(.*))?$/s)),
  ...readers('zip', option(/^(?:-TT|--unzip-command)(?:=(.*))?$/s)),
  ...readers('tcpdump', option(/^-\w*z$/)),
  ...readers('go', option(/^--?(?:(?:tool)?exec|vettool)(?:=(.*))?$/s)),
  ...readers('rg', option(/^--(?:pre|hostname-bin)(?:=(.*))?$/s)),
  ...readers('pandoc', option(/^(?:-[FL]|--(?:lua-)?filter|--pdf-engine)(?:=(.*))?$/s)),
  ...readers('make gmake', (args) => [...codePayloads('make', args), ...option(/^SHELL=(.*)$/s)(args)]),
  ...readers('ip', anywhere(/^exec$/, 1)),
  ...readers('invoke-expression iex invoke-command icm start-process saps', windowsCommand),
  ...readers('forfiles', (args) => args.filter((word) => /\s/.test(word)).map((text) => ({ text, isWindows: true }))),
  ...readers(
    'tar gtar bsdtar',
    option(/^(?:-[IF]|--(?:to-command|checkpoint-action=exec|use-compress-program|info-script)(?:=(.*))?)$/s),
  ),
  ...readers('rsync', option(/^(?:-\w*e|--(?:rsh|rsync-path)(?:=(.*))?)$/s)),
  ...readers('npm pnpm yarn', scripts),
  ...readers('uv poetry pipenv pipx conda mamba bundle mise direnv op doppler aws-vault adb', packages),
  ...readers('docker podman nerdctl docker-compose kubectl oc lxc', containers),
  ...readers(PROGRAM_RUNNERS, anywhere()),
]);

/** Options of any program that are named after a command. */
const commandOptions = option(/^--(?:[a-z]+-)*(?:command|cmd|exec|run)(?:=(.*))?$/s);

export function extractPayloads(program: string, args: readonly string[]): readonly Payload[] {
  // An empty list from a reader stands: `??` turns to the shell and code readers only for programs
  // without an entry.
  const known = READERS.get(program)?.(args) ?? [...shellPayloads(program, args), ...codePayloads(program, args)];
  const guesses: Payload[] = hiddenCommands(program, args).map((text) => ({ text }));
  // Tried only when nothing else was found, so `x --post-cmd 'rm y'` gives the guess `rm y`.
  if (known.length === 0 && args.some((word) => word.startsWith('--'))) guesses.push(...commandOptions(args));
  return guesses.length === 0 ? known : [...known, ...guesses.map((payload) => ({ ...payload, isGuess: true }))];
}

/** Whether a program is told to run a command beyond the words that a rule can name. */
export const carriesPayload = (program: string, args: readonly string[]): boolean =>
  extractPayloads(program, args).some((payload) => !payload.isGuess);
