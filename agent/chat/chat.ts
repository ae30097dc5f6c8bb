// A session over standard input and output, one JSON frame a line. It says "ready" before it loads what turns need, and
// ends with its input, so that it never outlives whoever started it.

import { i18nKey } from '../../src/base/texts/translate.ts';
import { untilAborted } from '../../src/base/untilAborted.ts';
import {
  type AgentFrame,
  CAPABILITIES,
  CODES,
  type DesktopFrame,
  ENVIRONMENT,
  MAX_STEER_CHARS,
  PROTOCOL_VERSION,
  type TurnFrame,
} from '../contract.ts';
import { renewKey } from '../model/renewedKeys.ts';
import { commandSandbox } from '../tools/sandbox.ts';
import { failureCode } from '../turn/damage.ts';
import { type Answer, type Desk, PROCESS_ENDS } from '../turn/desk.ts';
import type { Employee } from '../turn/runningTurn.ts';
import { linesOf } from './lines.ts';
import { type ChatOptions, type Notice, readChatOptions } from './options.ts';

const HEARTBEAT_MS = 10_000;
/** By then nobody is there to decide, and the call counts as refused. A worker learns it only when it gets its session. */
const approvalMs = () => (Number(process.env[ENVIRONMENT.approvalTimeout]) || 20 * 60) * 1000;

const NO_SANDBOX: Notice = {
  code: 'sandbox_unavailable',
  message: i18nKey('这台电脑上没有可用的命令沙箱，命令会像平常一样运行'),
};

/**
 * Whoever has already begun to read the input can hand over its `lines`.
 */
export async function chat(
  args: readonly string[],
  home: string,
  version: string,
  lines: AsyncIterable<string> = linesOf(process.stdin),
): Promise<void> {
  const options = readChatOptions(args);
  emit({
    type: 'ready',
    agent_version: version,
    protocol_version: PROTOCOL_VERSION,
    session_id: options.sessionId,
    capabilities: CAPABILITIES,
    caps: { steer: true },
  });
  const session = new ChatSession(options, home);
  // `once` gives a signal back its usual effect after the first time, so a second one ends a
  // process that hangs while it closes.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => session.end());
  // Nobody listens any more.
  process.stdout.on('error', () => session.end());

  // `take` doesn't wait for a turn, so a cancel, an answer or an added text is read while one
  // runs.
  for await (const line of lines) session.take(line);
  await session.end();
}

function emit(frame: AgentFrame): void {
  // `JSON.stringify` escapes line breaks inside strings, so a frame can't spread over two lines.
  process.stdout.write(`${JSON.stringify(frame)}\n`);
}

/**
 * Ties each handler to the frame of its own type. Types may be left out, and their frames are
 * passed over.
 */
type Handlers = { [Type in DesktopFrame['type']]?: (frame: Extract<DesktopFrame, { type: Type }>) => void };

/**
 * Handlers run as soon as a line arrives, while turns queue in `#turns`. The two sides meet in
 * `#stops`, `#questions` and `#steers`.
 */
class ChatSession {
  /** Shown once, with the first turn. */
  readonly #notices: Notice[];
  #toldOfSandbox = false;
  /**
   * Loaded once for the session. If that fails, each turn awaits the same rejected promise and
   * reports the error.
   */
  readonly #equipment: Promise<{
    readonly employee: Employee;
    readonly runWithGoal: typeof import('../turn/pursuit.ts').runWithGoal;
  }>;
  /** One for each turn that runs or waits; they run one after the other. */
  readonly #stops = new Set<AbortController>();
  readonly #questions = new Map<string, (answer: Answer) => void>();
  #steers: string[] = [];
  /**
   * The tail of the queue. `#run` catches its own errors, so a failed turn doesn't keep the next
   * from starting.
   */
  #turns: Promise<void> = Promise.resolve();

  constructor(options: ChatOptions, home: string) {
    this.#notices = [...options.notices];
    this.#equipment = equip(options, home);
    // The first turn tells of its failure.
    this.#equipment.catch(() => {});
  }

  take(line: string): void {
    if (line.trim() === '') return;
    try {
      const frame: DesktopFrame = JSON.parse(line);
      // Handlers run inside the `try` too, so one that throws costs its line and not the session.
      (this.#handlers[frame.type] as ((frame: DesktopFrame) => void) | undefined)?.(frame);
    } catch (error) {
      console.error(`A line of the desktop was passed over: ${error}`);
    }
  }

  /** Stops the turn under way and ends the process once everything is written. */
  async end(): Promise<void> {
    // First the stop, then the wait: the turns still write their last frames, and the connectors
    // stay until no turn uses them.
    this.#cancel(PROCESS_ENDS);
    await this.#turns;
    await this.#equipment.then(({ employee }) => employee.connectors.stop()).catch(() => {});
    // The callback of an empty write comes after all earlier writes, so no frame is cut off by the
    // exit.
    process.stdout.write('', () => process.exit());
  }

  readonly #handlers: Handlers = {
    turn: (frame) => {
      // Made on arrival, not when the turn starts, so that a cancel also reaches turns that still
      // wait.
      const stop = new AbortController();
      this.#stops.add(stop);
      this.#turns = this.#turns.then(() => this.#run(frame, stop.signal)).finally(() => this.#stops.delete(stop));
    },
    cancel: () => {
      if (this.#stops.size > 0) this.#cancel();
      else emit({ type: 'stateChange', state: 'idle' });
    },
    steer: ({ text }) => {
      const steer = text.trim().slice(0, MAX_STEER_CHARS);
      if (this.#stops.size > 0) this.#steers.push(steer);
      else emit({ type: 'warning', code: CODES.steerNoActiveTurn, message: 'No turn is running', text: steer });
    },
    unsteer: ({ text }) => {
      // Trimmed and cut as in `steer`, or a long text wouldn't be found again. Of two equal texts
      // the later one goes.
      const place = this.#steers.lastIndexOf(text.trim().slice(0, MAX_STEER_CHARS));
      // The turn has read it, and says so itself.
      if (place < 0) return;
      this.#steers.splice(place, 1);
      emit({ type: 'warning', code: CODES.steerNotApplied, message: 'The person took it back', text });
    },
    control_response: ({ request_id, behavior, reason, decision }) => {
      const settle = this.#questions.get(request_id);
      // The question is gone once it was answered, timed out or stopped, so a late answer has no
      // effect.
      if (!settle) return;
      settle({ allowed: behavior === 'allow', ...(reason && { reason }) });
      // The refusal counts, and stands in the history: it came first.
      if (decision === 'deny_abort') this.#cancel();
    },
    model_key: ({ api_key, replaces }) => renewKey(replaces, api_key),
    close: () => void this.end(),
  };

  #cancel(reason?: DOMException): void {
    // Without a reason the signal carries the standard `AbortError`, so a turn can tell a cancel
    // from the end of the process.
    for (const stop of this.#stops) stop.abort(reason);
  }

  async #run(frame: TurnFrame, signal: AbortSignal): Promise<void> {
    let phase: 'init' | 'running' = 'init';
    const heartbeat = setInterval(() => emit({ type: 'heartbeat', phase }), HEARTBEAT_MS);
    try {
      const { employee, runWithGoal } = await this.#equipment;
      phase = 'running';
      if (frame.sandbox_mode === 'workspace_write' && !this.#toldOfSandbox) {
        if (!commandSandbox()) this.#notices.push(NO_SANDBOX);
        this.#toldOfSandbox = true;
      }
      // `splice` empties the list, so a later turn doesn't repeat these.
      for (const notice of this.#notices.splice(0)) emit({ type: 'warning', ...notice });
      // This turn is in the set itself, so a size of 1 means that none waits behind it.
      const isFree = () => this.#stops.size === 1;
      await runWithGoal({ employee, desk: this.#desk(signal), isFree }, frame);
    } catch (error) {
      console.error(error);
      emit({ type: 'error', code: failureCode(error), message: String(error), recoverable: true });
    } finally {
      clearInterval(heartbeat);
    }
  }

  #desk(signal: AbortSignal): Desk {
    // Starts at 0 for each turn, as each gets its own desk. Time counts even if the question ends
    // by a stop.
    let askedMs = 0;
    return {
      get askedMs() {
        return askedMs;
      },
      signal,
      emit,
      takeSteers: () => this.#steers.splice(0),
      ask: async (request) => {
        const startedAt = performance.now();
        try {
          return await this.#ask(request.request_id, signal, () => emit(request));
        } finally {
          askedMs += performance.now() - startedAt;
        }
      },
    };
  }

  async #ask(requestId: string, signal: AbortSignal, announce: () => void): Promise<Answer> {
    // A turn that was stopped already asks nobody.
    signal.throwIfAborted();
    const { promise, resolve } = Promise.withResolvers<Answer>();
    // With no usable number in the variable this is 20 * 60 * 1000, so 1,200,000 ms or 20 minutes.
    const timer = setTimeout(() => {
      const message = 'Nobody answered the permission request';
      emit({ type: 'warning', code: CODES.approvalTimeout, message, request_id: requestId });
      resolve({ allowed: false, reason: 'Nobody answered in time.' });
    }, approvalMs());
    // Entered before it is announced, so that an answer always finds its question.
    this.#questions.set(requestId, resolve);
    announce();
    try {
      return await untilAborted(promise, signal);
    } finally {
      clearTimeout(timer);
      this.#questions.delete(requestId);
    }
  }
}

/** Everything that a turn needs, loaded while the desktop still reads "ready". */
async function equip({ sessionId, model, role, combination, toolsets }: ChatOptions, home: string) {
  // Imported here and not at the top of the file, where it would delay "ready".
  const [{ runWithGoal }, { Session }, { Connectors }] = await Promise.all([
    import('../turn/pursuit.ts'),
    import('../memory/session.ts'),
    import('../connectors/connectors.ts'),
  ]);
  const session = new Session(home, sessionId);
  const employee: Employee = {
    sessionId,
    session,
    knownFiles: new Map(),
    connectors: new Connectors(),
    home,
    folder: process.cwd(),
    model,
    role,
    combination,
    toolsets,
  };
  return { employee, runWithGoal };
}
