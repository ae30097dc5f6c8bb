// Reads a shell command in full: every simple command that could run, at any depth, whichever shell it is written for.
// What can't be read is named in `opaque`, and then a person decides.

import { codeReachesFurther, readsCode, readsSql } from './code.ts';
import type { HereDocument } from './documents.ts';
import { roughFragments } from './fragments.ts';
import { hiddenCommands } from './hiddenCommands.ts';
import { normalizeForMatch } from './normalize.ts';
import { UNKNOWN } from './outputs.ts';
import { extractPayloads, type Payload } from './payloads.ts';
import { type Scan, scan, scanSubstitutions } from './scan.ts';
import { ASSIGNMENT_RE, MAX_CHARACTERS_READ, MAX_DEPTH, MAX_SEGMENTS, MAX_SUBJECT_LENGTH, RUNS_CMD } from './tables.ts';
import { tokenize } from './tokens.ts';
import { commandsWithValues } from './values.ts';
import { evaluatedLater, isComputed, POWERSHELL_ASSIGNMENT, variablesHoldSyntax } from './variables.ts';
import { buildSegment, type CommandSegment, type SegmentSource, stripWrappers } from './words.ts';
import { writtenPrograms } from './writtenPrograms.ts';

export type { CommandSegment } from './words.ts';

export interface CommandAnalysis {
  /** The segments of each pipeline, joined by " | ". */
  readonly pipelines: readonly string[];
  readonly segments: readonly CommandSegment[];
  /** Why a part could not be read. */
  readonly opaque: readonly string[];
}

/** How a text is read. */
interface Manner {
  readonly depth: number;
  readonly source: SegmentSource;
  /** For cmd or PowerShell, where quotes protect other texts than in a POSIX shell. */
  readonly isWindows: boolean;
  /** Texts that are only written somewhere hold much that looks like a command but can't be read as one. */
  readonly isData?: boolean;
}

interface Reading {
  readonly command: string;
  readonly pipelines: string[];
  readonly segments: Map<string, CommandSegment>;
  readonly opaque: Set<string>;
  readonly seen: Set<string>;
  charactersRead: number;
  maxSegments: number;
  /** Whether a shell is told to run a text that variables are part of. */
  takesVariables: boolean;
}

const WINDOWS_QUOTES_DIFFER = /[\\^`]["']|[“”„‘’]|<#|@["']\n/;
/** To cmd these are letters: no comment begins, and nothing is protected. */
const NO_SIGNS_TO_CMD = /['#]/g;
const NO_SYNTAX = /[^\s;&|<>(){}$`"'\\#]+/g;
/** Variables whose value programs run. */
const COMMAND_VARIABLE =
  /^(?:(?:\w+_)?(?:COMMAND|PAGER|EDITOR|VISUAL|BROWSER|ASKPASS)|GIT_(?:EXTERNAL_DIFF|SSH|PROXY_COMMAND)|(?:RSYNC|CVS)_RSH|LESS(?:OPEN|CLOSE))=/;
/** Variables that make a program run further files or code, or rename another. */
const CHANGES_PROGRAMS =
  /^(?:BASH_(?:ENV|ALIASES|FUNC\w*)|LD_(?:PRELOAD|AUDIT)|DYLD_INSERT_LIBRARIES|PERL5(?:OPT|DB)|PYTHON(?:STARTUP|INSPECT)|RUBYOPT|GIT_CONFIG_(?:COUNT|PARAMETERS|GLOBAL|SYSTEM)|GIT_TEMPLATE_DIR|GIT_EXEC_PATH)(?:\[.*\])?\+?=./s;
/** Programs that carry out what they are sent, as far as it leaves their own language. */
const TAKES_ORDERS = /^(?:ed|ex|vim?|nvim|gdb|lldb|sqlite3|psql|mysql|mariadb)$/;
/** Programs that only pass on or keep the lines that they get. */
const KEEPS_TEXT = /^(?:cat|tee|git|gh|glab|curl|jq|grep|sort|wc|patch)$/;
/** Other files than scripts for a shell. */
const OTHER_FILE = /\.(?!(?:sh|bash|zsh|fish|command|bat|cmd|ps1)\b)[a-z]\w*["']?$/i;
/** PowerShell's way to run what an expression gives. */
const CALLS_EXPRESSION = /(?:^|[\s;{|])&\s*\(/;
/** Bash's way to carry out the substitutions in a variable's value. */
const EXPANDS_VALUE = /@P\}/;

/** With every other run of signs made the same. */
const syntaxOf = (text: string) => text.replace(NO_SYNTAX, 'x');

/** Whether quotes may end elsewhere than they seem to, because Windows reads the command. */
export const hasDoubtfulQuotes = (command: string): boolean =>
  RUNS_CMD && (WINDOWS_QUOTES_DIFFER.test(command) || command.includes('#'));

export function analyzeCommand(command: unknown, depth = 0): CommandAnalysis {
  const text = command === undefined || command === null ? '' : String(command);
  const reading: Reading = {
    command: text,
    pipelines: [],
    segments: new Map(),
    opaque: new Set(),
    seen: new Set(),
    charactersRead: 0,
    maxSegments: MAX_SEGMENTS,
    takesVariables: false,
  };
  readCommand(reading, text, { depth, source: 'top', isWindows: RUNS_CMD });
  if (!isFull(reading)) readWithValues(reading);
  if (isFull(reading)) reading.opaque.add('too-complex');
  if (reading.takesVariables && variablesHoldSyntax(text, reading.segments.values())) {
    reading.opaque.add('computed-program');
  }
  return { pipelines: reading.pipelines, segments: [...reading.segments.values()], opaque: [...reading.opaque] };
}

/** Once more with the values that the command gives its variables. */
function readWithValues(reading: Reading): void {
  if (!reading.command.includes('$')) return;
  reading.maxSegments *= 2;
  const segments = [...reading.segments.values()].filter(({ source }) => source !== 'fragment');
  for (const text of commandsWithValues(reading.command, segments)) {
    if (isFull(reading)) return;
    if (text.includes(UNKNOWN)) add(reading, buildSegment(text, 'fragment'));
    else readSegment(reading, text, { depth: 1, source: 'fragment', isWindows: false });
  }
}

const isFull = (reading: Reading) => reading.segments.size > reading.maxSegments || reading.opaque.has('too-complex');

function readCommand(reading: Reading, given: string, manner: Manner): void {
  if (isFull(reading)) return;
  if (given.length > MAX_SUBJECT_LENGTH) {
    reading.opaque.add('too-long');
    return;
  }
  const text = normalizeForMatch(given);
  if (text.trim() === '') return;
  if (!isWithinDepth(reading, manner)) return;
  const key = `${manner.source === 'fragment'} ${manner.isWindows} ${manner.isData} ${given}`;
  if (reading.seen.has(key)) return;
  reading.seen.add(key);
  reading.charactersRead += given.length;
  if (reading.charactersRead > MAX_CHARACTERS_READ) {
    reading.opaque.add('too-complex');
    return;
  }
  const rest = readText(reading, text, manner);
  const asPiece: Manner = { ...manner, source: 'fragment' };
  // What only looks like a blank, a quote or a line's end means nothing to a shell, which then sees other commands.
  const asWritten = text === given ? text : given.replaceAll('\t', ' ').replaceAll('\0', '');
  if (asWritten !== text && syntaxOf(asWritten) !== syntaxOf(text)) readText(reading, asWritten, manner);
  for (const fragment of roughFragments(rest)) {
    if (isFull(reading)) return;
    if (reading.segments.has(`s:${fragment}`)) continue;
    if (manner.isWindows) readSegment(reading, fragment, asPiece);
    else add(reading, buildSegment(fragment, 'fragment'));
  }
  const asCmd = manner.isWindows ? text.replace(NO_SIGNS_TO_CMD, '') : text;
  if (asCmd !== text) readText(reading, asCmd, asPiece);
  if (manner.isWindows && WINDOWS_QUOTES_DIFFER.test(given)) readText(reading, withoutQuotes(asCmd), asPiece);
}

function isWithinDepth(reading: Reading, { depth }: Manner): boolean {
  if (depth > MAX_DEPTH) reading.opaque.add('too-deep');
  return depth <= MAX_DEPTH;
}

/** Lines that a backslash joins are given both joined and apart. */
function withoutQuotes(text: string): string {
  const isJoined = text.includes('\\\n');
  return (isJoined ? `${text.replaceAll('\\\n', '')}\n${text}` : text).replace(/["'\\^“”„‘’]/g, '');
}

/** Gives the text without its here-documents. */
function readText(reading: Reading, text: string, manner: Manner): string {
  const found = scan(text);
  const isUnclear = found.isUnclear || EXPANDS_VALUE.test(text) || (manner.isWindows && CALLS_EXPRESSION.test(text));
  if (isUnclear && !manner.isData) reading.opaque.add('unclear-syntax');
  for (const pipeline of found.pipelines) {
    reading.pipelines.push(pipeline.join(' | '));
    for (const segment of pipeline) {
      if (isFull(reading)) return '';
      readSegment(reading, segment, manner);
    }
    if (pipeline.length > 1 && !manner.isData) readOrders(reading, pipeline);
  }
  if (!manner.isData) readWrittenPrograms(reading, found, manner);
  readNested(reading, found, manner);
  return found.rest;
}

function readNested(reading: Reading, { inners, documents }: Scan, manner: Manner): void {
  for (const inner of inners) readCommand(reading, inner, nested(manner, 'inner'));
  for (const document of documents) readDocument(reading, document, manner);
}

function readOrders(reading: Reading, pipeline: readonly string[]): void {
  const program = stripWrappers(tokenize(pipeline.at(-1) ?? '')).program;
  const isObeyed =
    TAKES_ORDERS.test(program) && pipeline.slice(0, -1).some((text) => codeReachesFurther(program, text));
  if (isObeyed) reading.opaque.add('program-code');
}

function readWrittenPrograms(reading: Reading, found: Scan, manner: Manner): void {
  for (const { interpreter, content } of writtenPrograms(found)) {
    if (content === undefined) reading.opaque.add('written-program');
    else if (!readsCode(interpreter)) readCommand(reading, content, nested(manner, 'inner'));
    else if (codeReachesFurther(interpreter, content)) reading.opaque.add('program-code');
  }
}

const nested = (manner: Manner, source: SegmentSource): Manner => ({
  ...manner,
  depth: manner.depth + 1,
  source: manner.source === 'top' ? source : manner.source,
});

/** Lines for a shell are commands; lines for an interpreter are code; lines for a file matter if it may be run. */
function readDocument(reading: Reading, document: HereDocument, manner: Manner): void {
  const { receiver, restOfLine, body, isLiteral, isLast } = document;
  const { program } = stripWrappers(tokenize(`${receiver} ${restOfLine.replace(/[;&|][\s\S]*/, '')}`));
  const inner = nested(manner, 'inner');
  if (!isLiteral) readExpansions(reading, body, manner);
  if (/[|(`]/.test(restOfLine) || !(KEEPS_TEXT.test(program) || readsCode(program))) {
    readCommand(reading, isLiteral ? body : body.replace(/\\([\\$`])|\\\n/g, '$1'), inner);
    reading.takesVariables ||= !isLiteral && body.includes('$');
    return;
  }
  if (codeReachesFurther(program, body)) reading.opaque.add('program-code');
  const isWritten = program === 'tee' || /[>]/.test(receiver + restOfLine);
  const isScript = isWritten && !OTHER_FILE.test(restOfLine.trim() || receiver.trim());
  const mayRun = readsSql(program) || (isScript && !(isLast && manner.depth === 0));
  if (mayRun && isWithinDepth(reading, inner)) {
    readText(reading, body, { ...inner, source: 'fragment', isData: true });
  }
}

/** The shell carries out substitutions in a document before anything else reads it, even within quotes. */
function readExpansions(reading: Reading, body: string, manner: Manner): void {
  const found = scanSubstitutions(body);
  if (found.isUnclear) reading.opaque.add('unclear-syntax');
  readNested(reading, found, manner);
}

function readSegment(reading: Reading, text: string, manner: Manner): void {
  const segment = buildSegment(text, manner.source);
  add(reading, segment);
  const key = `segment ${manner.isWindows} ${text}`;
  if (manner.isData || reading.seen.has(key)) return;
  reading.seen.add(key);
  for (const words of segment.tokenVariants) {
    const unwrapped = stripWrappers(words);
    if (isComputed(unwrapped, text, reading.command)) reading.opaque.add('computed-program');
    for (const word of evaluatedLater(unwrapped.program, words, text)) readExpansions(reading, word, manner);
    const payloads = extractPayloads(unwrapped.program, unwrapped.args);
    for (const payload of [...commandsInWords(text, words, unwrapped.word), ...payloads]) {
      readPayload(reading, payload, manner);
    }
  }
}

function readPayload(reading: Reading, { text, opaque, isGuess, isWindows }: Payload, manner: Manner): void {
  if (opaque) reading.opaque.add(opaque);
  if (text === undefined) return;
  reading.takesVariables ||= !isGuess && /[$`]/.test(text);
  const inner = nested(manner, isGuess ? 'fragment' : 'unwrapped');
  readCommand(reading, text, isWindows ? { ...inner, isWindows } : inner);
}

/** Commands that stand where a program's name is expected. */
function commandsInWords(text: string, words: readonly string[], word: string): readonly Payload[] {
  const assigned = POWERSHELL_ASSIGNMENT.test(text) ? text.replace(POWERSHELL_ASSIGNMENT, '').trimStart() : '';
  const values = words.filter((value) => ASSIGNMENT_RE.test(value));
  return [
    ...hiddenCommands('', values).map((command) => ({ text: command, isGuess: true })),
    ...words.flatMap((value) => (COMMAND_VARIABLE.test(value) ? [{ text: value.replace(COMMAND_VARIABLE, '') }] : [])),
    ...(words.some((value) => CHANGES_PROGRAMS.test(value)) ? [{ opaque: 'computed-program' }] : []),
    ...(/\s/.test(word) ? [{ text: word }] : []),
    ...(/^[A-Za-z.]/.test(assigned) ? [{ text: assigned }] : []),
    // Its window's title can look like a program.
    ...(/^start\s/i.test(text) ? extractPayloads('start', words.slice(1)) : []),
  ];
}

function add({ segments }: Reading, segment: CommandSegment): void {
  const key = `${segment.source === 'fragment' ? 'f' : 's'}:${segment.text}`;
  if (!segments.has(key)) segments.set(key, segment);
}
