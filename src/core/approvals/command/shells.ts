// The commands that shells are told to run: sh -c, cmd /c, PowerShell's many ways.

import { readsStream } from './code.ts';
import type { Payload } from './payloads.ts';
import { DOCUMENT, HERE_STRING, withoutInput } from './tokens.ts';

const POSIX_SHELL = /^(?:r?ba|da|z|k|mk|pdk|a|fi|tc|c|elvi|ya)?sh$|^(?:nu|xonsh|elvish|git-bash)$/;
const POWERSHELL = /^(?:powershell|pwsh)(?:_ise)?$/;
/**
 * Stands for commands that arrive on standard input, so their text is not among the words.
 */
const INPUT: Payload = { opaque: 'shell-input' };

/** What else is given counts as part of the command too, for then nothing depends on how its quotes are read. */
const commandText = (words: readonly string[], isWindows = false): Payload[] =>
  [...new Set([words[0] ?? '', withoutInput(words).join(' ')])].map((text) => ({ text, isWindows }));

export const isPowerShell = (program: string): boolean => POWERSHELL.test(program);
export const isShell = (program: string): boolean =>
  POSIX_SHELL.test(program) || isPowerShell(program) || program === 'cmd';

/**
 * Programs that are no shell yield an empty list. `pwsh` ends in "sh" too, but its prefix is not
 * in POSIX_SHELL, so it gets to the PowerShell branch.
 */
export function shellPayloads(program: string, args: readonly string[]): readonly Payload[] {
  if (POSIX_SHELL.test(program)) return posixPayloads(args);
  if (program === 'cmd') return cmdPayloads(args);
  return POWERSHELL.test(program) ? powerShellPayloads(args) : [];
}

/**
 * Walks the options up to the first operand. `takesCommand` is remembered because more options may
 * stand between `-c` and its text, as in `bash -c -e 'ls'`.
 */
function posixPayloads(args: readonly string[]): readonly Payload[] {
  let takesCommand = false;
  for (let at = 0; at < args.length; at++) {
    const word = args[at] ?? '';
    // The last counts. The lines of a here-document are read with the command that they belong to.
    if (word === HERE_STRING) return [{ text: args.at(-1) ?? '' }];
    if (word === DOCUMENT) return args.includes(HERE_STRING) ? [{ text: args.at(-1) ?? '' }] : [];
    const [, value] = /^--command=(.*)/s.exec(word) ?? [];
    if (value !== undefined) return [{ text: value }];
    if (!takesCommand && /^--(?:version|help)$/.test(word)) return [];
    if (/^--(?:rcfile|init-file)$/.test(word)) at++;
    else if (word === '--command') takesCommand = true;
    else if (/^[-+]\w/.test(word)) {
      takesCommand ||= /^-\w*[cC]/.test(word);
      // The option's value must be skipped: in `bash -eo pipefail -c 'ls'`, `pipefail` would
      // otherwise count as the first operand and end the walk before `-c`.
      if (/^[-+]\w*[oO]/.test(word)) at++;
      if (/^-\w*s/.test(word) && !takesCommand) return args.includes(DOCUMENT) ? [] : [INPUT];
    } else if (!word.startsWith('--')) {
      if (takesCommand) return commandText(args.slice(at));
      // Without `-c` the first operand is a script file, which gives no payload here unless it
      // names a stream.
      return readsStream(word) ? [INPUT] : [];
    }
  }
  return [INPUT];
}

function cmdPayloads(args: readonly string[]): readonly Payload[] {
  const at = args.findIndex((word) => /^(?:\/[a-z](?::\w+)?)*\/[ckr]/i.test(word));
  if (at < 0) return args.includes('/?') ? [] : [INPUT];
  // The command may be glued to its switch: `cmd /s/cdir /b` leaves `dir`, which is joined with
  // the rest to `dir /b`.
  const glued = (args[at] ?? '').replace(/^(?:\/[a-z](?::\w+)?)*\/[ckr]/i, '');
  return [{ text: [glued, ...args.slice(at + 1)].join(' ').trim(), isWindows: true }];
}

function powerShellPayloads(args: readonly string[]): readonly Payload[] {
  for (let at = 0; at < args.length; at++) {
    // Only this copy is lowercased and given a dash; the payloads are taken from `args` and keep
    // their spelling.
    const word = (args[at] ?? '').toLowerCase().replace(/^\//, '-');
    const rest = args.slice(at + 1);
    if (word === '-' || word === HERE_STRING) return [INPUT];
    if (word === DOCUMENT || (rest.length === 0 && /^-(?:\?|h|help|v|version)$/.test(word))) return [];
    if (/^-(?:e|ec|en\w*)$/.test(word)) {
      const text = decodePowerShellEncoded(rest[0] ?? '');
      return text === undefined ? [{ opaque: 'encoded-command' }] : [{ text, isWindows: true }];
    }
    if (/^-f(?:i\w*)?$/.test(word)) return readsStream(rest[0] ?? '-') ? [INPUT] : [];
    if (/^-c(?:o|om\w*|wa)?$/.test(word)) {
      return rest[0] === '-' || rest.length === 0 ? [INPUT] : commandText(rest, true);
    }
    // These options take a value, which is skipped so that `Bypass` in `-ExecutionPolicy Bypass`
    // is not read as the command. `-c` and `-e` have to be tested earlier.
    if (/^-(?:ex|ep|w|o|i[fn]|v|config|ps|cu|se)/.test(word)) at++;
    else if (!word.startsWith('-')) return commandText(args.slice(at), true);
  }
  return [INPUT];
}

/** The text of PowerShell's -EncodedCommand. */
export function decodePowerShellEncoded(text: string): string | undefined {
  const encoded = text.trim();
  // Checked beforehand because `Buffer.from` ignores characters that are not base64 instead of
  // failing.
  if (encoded === '' || encoded.length % 4 !== 0 || !/^[A-Za-z\d+/]+={0,2}$/.test(encoded)) return undefined;
  const bytes = Buffer.from(encoded, 'base64');
  const asWindows = bytes.toString('utf16le').replace(/\0+$/, '');
  // `bABzAA==` holds the bytes 6C 00 73 00 and gives `ls` here. `bHM=` holds 6C 73, which is a
  // single non-ASCII character in UTF-16, so it fails and is read as UTF-8 below.
  if (bytes.length % 2 === 0 && looksPrintable(asWindows)) return asWindows;
  const plain = bytes.toString('utf8');
  return looksPrintable(plain) ? plain : undefined;
}

/** Commands are mostly written in ASCII, and hold no control characters. */
export function looksPrintable(text: string): boolean {
  const plain = text.match(/[\x20-\x7e\s]/g)?.length ?? 0;
  // Tabs and line breaks pass, while U+FFFD, which decoding puts in place of invalid bytes, does
  // not. Exactly half ASCII is enough.
  return text.trim() !== '' && !/[\0-\x08\x0e-\x1f\x7f\ufffd]/.test(text) && plain * 2 >= text.length;
}
