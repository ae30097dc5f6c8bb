// The application log: one JSON object a line in `app.log`, newest entries also in memory. No line holds a secret, and
// logging never fails its caller. Lines of one event-loop turn are written together right after it; `flushSync` writes
// them at once and has to be called before the application exits.

import { appendFileSync, closeSync, existsSync, fstatSync, mkdirSync, openSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { assertMovable } from '../files/lockRetry.ts';
import { type Loose, record, text } from '../loose.ts';
import type { Log, LogContext, LogEntry, LogLevel } from './log.ts';
import { capLogData, MAX_LOG_DATA_BYTES, redactSecrets, redactValue } from './redaction.ts';

const levelOrder: Readonly<Record<LogLevel, number>> = { debug: 0, info: 1, warn: 2, error: 3 };

export interface LoggerOptions {
  /** Created when missing. */
  readonly logDir: string;
  readonly minLevel?: LogLevel;
  readonly maxFileSizeMB?: number;
  /** `app.log` and its rotated copies together. */
  readonly maxFiles?: number;
  /** Hears every entry that is written. */
  readonly onEntry?: (entry: LogEntry) => void;
  /** For development: every entry also on the console. */
  readonly mirrorToConsole?: boolean;
}

export interface RecentLogsRequest {
  readonly limit?: number;
  readonly level?: LogLevel;
  readonly source?: string;
}

const MAX_RECENT = 2000;
const KEPT_RECENT = 1500;
const marks: Readonly<Record<LogLevel, string>> = { error: '✗', warn: '⚠', debug: '·', info: '✓' };

export class Logger implements Log {
  // Fields, so that a component may be handed a single one of them.
  readonly debug: Log['debug'] = (...line) => this.log('debug', ...line);
  readonly info: Log['info'] = (...line) => this.log('info', ...line);
  readonly warn: Log['warn'] = (...line) => this.log('warn', ...line);
  readonly error: Log['error'] = (...line) => this.log('error', ...line);
  readonly audit: Log['audit'] = (source, ...line) => this.#write('info', `audit:${source}`, ...line);

  readonly #folder: string;
  readonly #minLevel: LogLevel;
  readonly #maxBytes: number;
  readonly #maxFiles: number;
  readonly #mirrors: boolean;
  readonly #onEntry: LoggerOptions['onEntry'];
  #file: number | undefined;
  #size = 0;
  #pending = '';
  #flush: NodeJS.Immediate | undefined;
  #recent: LogEntry[] = [];

  constructor(options: LoggerOptions) {
    const { logDir, minLevel = 'info', maxFileSizeMB = 10, maxFiles = 5, mirrorToConsole = false, onEntry } = options;
    this.#folder = logDir;
    this.#minLevel = minLevel;
    this.#maxBytes = maxFileSizeMB * 1_048_576;
    this.#maxFiles = maxFiles;
    this.#mirrors = mirrorToConsole;
    this.#onEntry = onEntry;
    try {
      mkdirSync(logDir, { recursive: true, mode: 0o700 });
    } catch {
      // Each entry that can't be written says so.
    }
  }

  log(level: LogLevel, source: string, message: string, data?: unknown, context?: LogContext): void {
    if (levelOrder[level] >= levelOrder[this.#minLevel]) this.#write(level, source, message, data, context);
  }

  child(bindings: LogContext): ChildLogger {
    return new ChildLogger(this, bindings);
  }

  /** The newest entries that fit, oldest first. */
  getRecentLogs({ limit = 200, level = 'debug', source = '' }: RecentLogsRequest = {}): LogEntry[] {
    const wanted = source.toLowerCase();
    const found = this.#recent.filter(
      (entry) => levelOrder[entry.level] >= levelOrder[level] && entry.source.toLowerCase().includes(wanted),
    );
    return limit > 0 ? found.slice(-limit) : [];
  }

  flushSync(): void {
    clearImmediate(this.#flush);
    this.#flush = undefined;
    if (this.#pending === '' || this.#file === undefined) return;
    const lines = this.#pending;
    this.#pending = '';
    try {
      appendFileSync(this.#file, lines);
    } catch (error) {
      complain('日志写入失败', error);
      this.#close();
    }
  }

  #write(level: LogLevel, source: string, message: string, data?: unknown, context?: LogContext): void {
    const { entry, line } = compose(level, source, message, data, record(context));
    try {
      this.#rotateIfNeeded();
      this.#open();
      this.#pending += line;
      this.#size += Buffer.byteLength(line);
      this.#flush ??= setImmediate(() => this.flushSync()).unref();
    } catch (error) {
      complain('日志写入失败', error);
    }
    this.#recent.push(entry);
    if (this.#recent.length > MAX_RECENT) this.#recent = this.#recent.slice(-KEPT_RECENT);
    if (this.#mirrors) mirror(entry);
    try {
      this.#onEntry?.(entry);
    } catch {
      // The entry is safe in the file; logging the hook's failure would call the hook again.
    }
  }

  #path(copy: number): string {
    return join(this.#folder, copy === 0 ? 'app.log' : `app.${copy}.log`);
  }

  #open(): void {
    if (this.#file !== undefined) return;
    this.#file = openSync(this.#path(0), 'a', 0o600);
    this.#size = fstatSync(this.#file).size;
  }

  #close(): void {
    if (this.#file === undefined) return;
    const file = this.#file;
    this.#file = undefined;
    // All lines have been handed over by now; the next entry opens the file anew.
    try {
      closeSync(file);
    } catch {}
  }

  #rotateIfNeeded(): void {
    if (this.#file === undefined || this.#size < this.#maxBytes) return;
    this.flushSync();
    try {
      this.#close();
      assertMovable(this.#path(0));
      for (let copy = this.#maxFiles - 1; copy > 0; copy--) {
        if (existsSync(this.#path(copy - 1))) renameSync(this.#path(copy - 1), this.#path(copy));
      }
    } catch (error) {
      complain('日志轮转失败', error);
    }
  }
}

/** Writes to its parent, with the trace, session and run that it is bound to. */
export class ChildLogger implements Log {
  readonly debug: Log['debug'] = this.#forward('debug');
  readonly info: Log['info'] = this.#forward('info');
  readonly warn: Log['warn'] = this.#forward('warn');
  readonly error: Log['error'] = this.#forward('error');
  readonly audit: Log['audit'] = this.#forward('audit');
  readonly #parent: Logger;
  readonly #bindings: LogContext;

  constructor(parent: Logger, bindings: LogContext) {
    this.#parent = parent;
    this.#bindings = bindings;
  }

  child(bindings: LogContext): ChildLogger {
    return new ChildLogger(this.#parent, this.merge(bindings));
  }

  merge(context: LogContext = {}): LogContext {
    const { traceId, sessionId, runId } = this.#bindings;
    return {
      traceId: context.traceId ?? traceId,
      sessionId: context.sessionId ?? sessionId,
      runId: context.runId ?? runId,
    };
  }

  #forward(level: keyof Log): Log['info'] {
    return (source, message, data, context) => this.#parent[level](source, message, data, this.merge(context));
  }
}

interface Composed {
  readonly entry: LogEntry;
  readonly line: string;
}

function compose(level: LogLevel, source: string, message: string, data: unknown, context: Loose): Composed {
  const bare: LogEntry = {
    timestamp: new Date().toISOString(),
    level,
    source: redactSecrets(source),
    message: redactSecrets(message),
    traceId: text(context.traceId) || undefined,
    sessionId: text(context.sessionId) || undefined,
    runId: text(context.runId) || undefined,
  };
  try {
    const whole = serialise({ ...bare, data: redactValue(data) });
    if (whole.line.length <= MAX_LOG_DATA_BYTES || data === undefined) return whole;
    return serialise({ ...bare, data: capLogData(whole.entry.data) });
  } catch {
    return serialise({ ...bare, data: { unserializable: true } });
  }
}

const serialise = (entry: LogEntry): Composed => ({ entry, line: `${JSON.stringify(entry)}\n` });

function mirror({ level, source, message, data }: LogEntry): void {
  const stream = level === 'error' || level === 'warn' ? process.stderr : process.stdout;
  stream.write(`${marks[level]} [${source}] ${message}${data === undefined ? '' : ` ${JSON.stringify(data)}`}\n`);
}

function complain(what: string, error: unknown): void {
  process.stderr.write(`[logger] ${what}: ${error instanceof Error ? error.message : error}\n`);
}
