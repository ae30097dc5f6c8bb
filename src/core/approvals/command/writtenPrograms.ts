// Programs that a command line writes itself and then runs: what stands in them is part of what it does.

import { normalizeProgram } from './normalize.ts';
import type { Scan } from './scan.ts';
import { filesRun, readScript } from './scripts.ts';
import { tokenize } from './tokens.ts';
import { stripWrappers, type Unwrapped } from './words.ts';

export interface WrittenProgram {
  /** What runs it; for a shell script nothing or a shell. */
  readonly interpreter: string;
  /** Nothing when it comes from elsewhere, such as a download. */
  readonly content?: string;
}

const MAY_WRITE =
  />|\b(?:tee|of=)|(?:^|[\s/])(?:curl|wget|aria2c|iwr|irm|invoke-\w+|cp|mv|ln|install|rsync|copy|move|g?sed|perl)(?:\.exe)?\s/i;
const DOWNLOADS = /^(?:curl|wget|aria2c|iwr|irm|invoke-webrequest|invoke-restmethod)$/;
const COPIES = /^(?:cp|mv|ln|install|rsync|copy|move)$/;
const EDITS = /^(?:g?sed|perl)$/;
const KEEPS_REMOTE_NAME = /^(?:-\w*O\w*|--remote-name\S*)$/;
const REDIRECTED_TO = />\|?\s*("[^"]*"|'[^']*'|[^\s;&|<>()"']+)/g;
/** Texts that printf or echo turn into others. */
const CODED_TEXT = /\\(?:x|u|0|[1-7])/i;

const nameOf = (path: string) => normalizeProgram(path.replace(/["']/g, ''));

function filesWritten(text: string, { program, args }: Unwrapped): readonly string[] {
  const redirected = [...text.matchAll(REDIRECTED_TO)].map(([, target = '']) => target);
  if (program === 'tee') return [...redirected, ...args];
  if (program === 'dd') return args.map((word) => word.replace(/^of=/, ''));
  if (COPIES.test(program)) return [...redirected, ...copiesMade(args)];
  if (EDITS.test(program) && args.some((word) => /^(?:-\w*i|--in-place)/.test(word))) return [...redirected, ...args];
  if (!DOWNLOADS.test(program)) return redirected;
  const keepsName = program !== 'curl' || args.some((word) => KEEPS_REMOTE_NAME.test(word));
  return [...redirected, ...args.filter((word) => keepsName || !word.includes('://'))];
}

/** In a folder they keep their names: what comes from elsewhere may take the place of a program. */
function copiesMade(args: readonly string[]): readonly string[] {
  const target = args.at(-1) ?? '';
  const isFolder = /(?:^|[/\\])\.{0,2}$/.test(target) || args.some((word) => /^(?:-\w*t|--target)/.test(word));
  return isFolder ? args.filter((word) => /[/\\]/.test(word)) : [target];
}

export function writtenPrograms({ pipelines, documents }: Scan): readonly WrittenProgram[] {
  if (pipelines.length < 2 || !pipelines.some((segments) => segments.some((text) => MAY_WRITE.test(text)))) return [];
  const written = new Map<string, string | undefined>();
  return pipelines.flatMap((segments) => {
    const commands = segments.map((text) => ({ text, read: stripWrappers(tokenize(text)) }));
    const printed = printedBy(commands.map(({ read }) => read));
    const run = commands.flatMap(({ read }) =>
      filesRun(read)
        .map(({ path }) => nameOf(path))
        .filter((name) => written.has(name))
        .map((name) => readWritten(written.get(name), read.program)),
    );
    for (const { text, read } of commands) {
      for (const name of filesWritten(text, read).map(nameOf).filter(Boolean)) {
        const document = documents.find(({ receiver, restOfLine }) => {
          return text.startsWith(receiver.trim()) && `${receiver}${restOfLine}`.toLowerCase().includes(name);
        });
        const content = document?.body ?? printed;
        const before = text.includes('>>') && written.has(name) ? written.get(name) : '';
        written.set(name, before === undefined || content === undefined ? undefined : before + content);
      }
    }
    return run;
  });
}

const readWritten = (content: string | undefined, runner: string): WrittenProgram =>
  content === undefined ? { interpreter: runner } : readScript(content, runner);

/** The text of an echo that at most goes through `tee`. */
function printedBy([first, ...others]: readonly Unwrapped[]): string | undefined {
  if (!first || !/^(?:echo|printf)$/.test(first.program)) return undefined;
  const text = first.args.join(' ');
  if (CODED_TEXT.test(text) || !others.every(({ program }) => /^(?:tee|dd)$/.test(program))) return undefined;
  const isLine = first.program === 'echo' && first.args[0] !== '-n';
  return text.replaceAll('\\n', '\n') + (isLine ? '\n' : '');
}
