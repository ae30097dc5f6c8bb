// The agent of one session, as a worker of the runtime service. It has the same program, variables and folder as a process of
// the session's own would have, and lives as long as the service does or until the session is closed.

import { setTimeout as wait } from 'node:timers/promises';
import { SERVICE_PATHS, type WorkerStart } from '../../../../agent/contract.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record } from '../../../base/loose.ts';
import { withRetry } from '../../../base/retry.ts';
import { YelvoApiClient } from '../../runtime/client.ts';
import { YelvoApiError } from '../../runtime/serviceError.ts';
import {
  type AgentLink,
  type AgentListener,
  type EndLimits,
  predecessorGone,
  type ReleasedAgent,
  rememberAgent,
} from '../agentLink.ts';
import { type AgentProgram, readyReport } from '../child/sessionAgent.ts';
import { prepareStart } from '../child/start.ts';
import { steerSupportFromReady } from '../child/steering.ts';
import { humanizeExit } from '../errorTexts.ts';
import { requireFolder } from '../launch/agentProcess.ts';
import { reportStartFailure } from '../launch/startHooks.ts';
import { declaredCapabilities, type Frame } from '../protocol/frames.ts';
import type { EngineProcessOptions } from '../session.ts';
import { CarriedTurn } from './carriedTurn.ts';
import { unavailable } from './controlFailure.ts';
import { knownAgentFeatures } from './features.ts';
import type { ServiceAccess } from './remoteTurn.ts';

/**
 * Limits one request for a worker, and also the time within which a failed one may be repeated.
 */
const START_MS = 60_000;
const START_AGAIN_MS = [0, 200, 500];
const TELL_MS = 15_000;
const TELL_AGAIN_MS = [0, 200, 1000, 3000];
const LOOK_EVERY_MS = 50;
/** A service that has crashed comes back within seconds. */
const MAX_SERVICE_WAIT_MS = 60_000;
const SOURCE = 'worker-session';

export interface WorkerService extends ServiceAccess {
  /**
   * 'ready' lets requests go ahead and 'unavailable' ends the waiting for it; with other values
   * the wait goes on.
   */
  readonly getStatus: () => string;
  /** Whether it has workers to give away. */
  readonly isPoolWarm: () => boolean;
  /** Resolves when no restart is under way. */
  readonly waitForAdmission: () => Promise<void>;
}

/**
 * No HTTP answer has the status 0: here it stands for a request that got none. Such errors are
 * worth another try, while an answer that refuses is final.
 */
const isUnreachable = (error: unknown) => error instanceof YelvoApiError && error.status === 0;

/**
 * `start` asks the service for a worker and keeps the service's token as proof of where it runs.
 * After that `write` hands turns and cancels to a `CarriedTurn` and posts other frames by
 * themselves. `release` and `close` give up the turn and end the worker. The token decides whether
 * the agent counts as alive, so forgetting it is enough to make the next `start` fetch a new one.
 */
export class ServiceAgent implements AgentLink {
  readonly #sessionId: string;
  readonly #options: EngineProcessOptions;
  readonly #program: AgentProgram;
  readonly #listener: AgentListener;
  readonly #service: WorkerService;
  /** The token of the service that runs the agent: each start of the service has its own. */
  #home = '';
  /**
   * Set for as long as a start runs, so that callers who come meanwhile share it.
   */
  #starting: Promise<void> | undefined;
  /**
   * Never goes back to false. A start that is still under way looks at it to learn that its worker
   * is no longer wanted.
   */
  #isClosed = false;
  #capabilities: ReadonlySet<string> = new Set();
  #takesSteers: boolean | undefined;
  #turn: CarriedTurn | undefined;
  /**
   * The latest request to end the worker, until it is settled. A successor in the same session
   * waits for it.
   */
  #ending: Promise<unknown> | undefined;

  constructor(
    sessionId: string,
    options: EngineProcessOptions,
    program: AgentProgram,
    listener: AgentListener,
    service: WorkerService,
  ) {
    this.#sessionId = sessionId;
    this.#options = options;
    this.#program = program;
    this.#listener = listener;
    this.#service = service;
  }

  get isAlive(): boolean {
    // If the service restarts, its status may be 'ready' again while its token is a new one: the
    // worker went with the old service, and the comparison shows it. An empty `#home` means that
    // no worker was had yet, or that it was let go.
    return this.#home !== '' && this.#home === this.#service.getBearerToken() && this.#service.getStatus() === 'ready';
  }

  get isStarting(): boolean {
    return this.#starting !== undefined;
  }

  get capabilities(): ReadonlySet<string> {
    return this.#capabilities;
  }

  /**
   * Comes from what is known of agents in general and not from this worker, so it has an answer
   * before the first start.
   */
  get rememberedCapabilities(): readonly string[] {
    return knownAgentFeatures();
  }

  get takesSections(): boolean {
    return knownAgentFeatures().includes('context_sections');
  }

  get takesSteers(): boolean | undefined {
    return this.#takesSteers;
  }

  async start(): Promise<void> {
    // `#home` is set before the capabilities are read, so the agent can look alive in the middle
    // of a start. Whoever calls then must still wait for the end of it.
    if (!this.#starting && this.isAlive) return;
    // Cleared after a failure as well, so that the next call tries again and doesn't get the old
    // error.
    this.#starting ??= this.#start().finally(() => {
      this.#starting = undefined;
    });
    await this.#starting;
  }

  write(frame: Frame): boolean {
    if (frame.type === 'turn') this.#carry(frame);
    else if (frame.type === 'cancel') this.#turn?.cancel();
    else void this.#tell(frame);
    // Says that the frame was taken, not that it arrived: the sending goes on afterwards, and a
    // frame that can't be delivered ends as a warning in the log.
    return true;
  }

  /**
   * Lets go of the worker at once and leaves its end to the caller. With `#home` emptied,
   * `isAlive` is false before any request goes out, and a new start needn't wait for this object
   * to change. Gives undefined when there is no living worker to end.
   */
  release(): ReleasedAgent | undefined {
    this.#turn?.giveUp();
    this.#turn = undefined;
    if (!this.isAlive) return undefined;
    this.#home = '';
    const end = (now: boolean) => this.#end({ now });
    return { errorOutput: '', kill: () => void end(true), terminate: () => end(true) };
  }

  async close({ killMs }: EndLimits): Promise<void> {
    this.#isClosed = true;
    // Read before `release`, which empties `#home` and would make the answer false each time.
    const isThere = this.isAlive;
    this.release();
    if (isThere) await this.#end({}, killMs);
  }

  /**
   * Makes the given frame the session's current turn in place of the one before.
   */
  #carry(frame: Frame): void {
    const { log } = this.#program;
    const turn = new CarriedTurn(
      {
        ...this.#listener,
        sessionId: this.#sessionId,
        service: this.#service,
        // The turn gets functions and not values, because the agent can change while it runs.
        // After `noteGone` the agent no longer counts as alive, so `renewAgent` really fetches a
        // worker where `start` would otherwise return at once.
        isThere: () => this.isAlive,
        noteGone: () => {
          this.#home = '';
        },
        renewAgent: () => this.start(),
        log,
      },
      frame,
    );
    // Whatever the agent does by itself makes way.
    this.#turn?.giveUp();
    // The old turn is given up and its stream declared lost before the new one runs. `#turn` is
    // set before `run`, so a cancel that follows directly finds the new turn.
    this.#listener.onStreamLost('superseded');
    this.#turn = turn;
    void turn.run();
  }

  /**
   * Waits for the predecessor and the service, prepares the start, gets the worker and then reads
   * what it declares. Errors of the service leave as `AGENT_START_FAILED`; others pass unchanged.
   */
  async #start(): Promise<void> {
    const sessionId = this.#sessionId;
    const options = this.#options;
    const { environment, home: agentHome, log, onReady } = this.#program;
    await predecessorGone(sessionId);
    // A restart goes with changed settings: what the agent gets is read after it.
    await this.#untilServiceIsReady();
    const folder = options.workingDirectory?.trim() ? options.workingDirectory : undefined;
    requireFolder(folder);
    const takesSections = this.takesSections;
    const start = prepareStart({ sessionId, options, environment: environment(), agentHome, takesSections, log });
    try {
      const ready = await this.#getWorker({ args: start.args, env: start.env, folder } as WorkerStart);
      rememberAgent(sessionId, this.#remembered());
      // A `close` during the start found no worker to end, since `#home` was still empty. The
      // worker that came after it is ended here, or it would stay without a session.
      if (this.#isClosed) {
        await this.close({ termMs: 0, killMs: TELL_MS });
        throw new Error('The session was closed');
      }
      this.#capabilities = declaredCapabilities(ready);
      this.#takesSteers = steerSupportFromReady(ready);
      onReady?.(readyReport('worker', ready));
    } catch (error) {
      if (!(error instanceof YelvoApiError)) throw error;
      const message = isUnreachable(error) ? unavailable().message : humanizeExit(error.detail);
      // A status of 503 is reported as a failed start. Status 0 and 4xx are not, and neither is a
      // failure after the session was closed.
      const hasFailed = error.status >= 500 && !this.#isClosed;
      if (hasFailed) reportStartFailure({ stage: 'exit', message });
      throw new CodedError('AGENT_START_FAILED', message, { cause: error });
    } finally {
      // Comes after the last try, because each repeated request uses the same prepared start.
      start.cleanUp();
    }
  }

  /** Gives what the worker declares. A service that dies meanwhile is asked again once it is back. */
  #getWorker(start: WorkerStart): Promise<Frame> {
    // The deadline decides whether another try may begin and doesn't cut one short: a request that
    // begins after 59 s still has its own 60 s.
    const deadline = performance.now() + START_MS;
    const shouldRetry = (error: unknown) => isUnreachable(error) && performance.now() < deadline;
    const get = async () => {
      await this.#untilServiceIsReady();
      // Read before the request. If the service restarts meanwhile, the agent is filed under the
      // old token and counts as gone, not as one that lives in the new service.
      const home = this.#service.getBearerToken();
      const ready = record(await this.#post('/agent', start, START_MS)) as Frame;
      this.#home = home;
      return ready;
    };
    return withRetry(get, { delaysMs: START_AGAIN_MS, shouldRetry });
  }

  /** For whoever works for this session next. */
  #remembered() {
    // Inside the getter `this` would be the returned object.
    const agent = this;
    return {
      get isAlive() {
        // An agent that is being ended still counts, although `#home` is already empty by then.
        return agent.isAlive || agent.#ending !== undefined;
      },
      async outlast() {
        // Waits for an end that is under way, or else ends a living agent now. With neither there
        // is nothing to wait for.
        await (agent.#ending ?? (agent.isAlive && agent.#end({ now: true })));
      },
    };
  }

  async #untilServiceIsReady(): Promise<void> {
    await this.#service.waitForAdmission();
    // Counted from the end of the admission wait, so a long restart doesn't use up the 60 s.
    const deadline = performance.now() + MAX_SERVICE_WAIT_MS;
    while (this.#service.getStatus() !== 'ready') {
      if (this.#isClosed || this.#service.getStatus() === 'unavailable' || performance.now() > deadline) {
        throw new CodedError('SERVICE_UNAVAILABLE', unavailable().message);
      }
      await wait(LOOK_EVERY_MS);
    }
  }

  /** Somebody may wait for it: a connection that breaks is no reason to lose it. */
  async #tell(frame: Frame): Promise<void> {
    // The turn learns of the answer before it is sent, and once, however often the sending is
    // repeated.
    const isApproval = frame.type === 'control_response';
    if (isApproval) this.#turn?.answered(String(frame.request_id));
    const tell = () => (isApproval ? this.#resolveApproval(frame) : this.#post('/tell', frame, TELL_MS));
    try {
      // Only a request without an answer is repeated. A refusal goes straight to the log, and
      // nothing is thrown, since `write` doesn't wait for this.
      await withRetry(tell, { delaysMs: TELL_AGAIN_MS, shouldRetry: isUnreachable });
    } catch (error) {
      const { log } = this.#program;
      log.warn(SOURCE, '[worker-session] 帧未送达', { type: frame.type, message: messageOf(error) });
    }
  }

  /**
   * Turns the frame into the form the service takes: `type` is dropped and `behavior` is renamed,
   * so `{ request_id: 'q1', behavior: 'allow' }` goes out with `choice: 'allow'` and the session's
   * id under two names.
   */
  async #resolveApproval({ type: _, behavior, ...answer }: Frame): Promise<void> {
    const session = { session_key: this.#sessionId, session_id: this.#sessionId };
    await this.#client().postRaw(SERVICE_PATHS.approval, { ...session, ...answer, choice: behavior }, TELL_MS);
  }

  async #end(body: { readonly now?: boolean }, timeoutMs = TELL_MS): Promise<void> {
    const ending = this.#post('/reload-agent', body, timeoutMs).catch((error) => {
      // Without the service the agent is gone as well.
      this.#program.log.info(SOURCE, '[worker-session] 关闭 worker 未确认', { message: messageOf(error) });
    });
    // Set before the first wait, so whoever asks right after the call already sees that the agent
    // is ending.
    this.#ending = ending;
    await ending;
    // A later call may have put its own request here, which must stay until it is settled itself.
    if (this.#ending === ending) this.#ending = undefined;
  }

  #post(path: string, body: object, timeoutMs: number): Promise<unknown> {
    const address = `${SERVICE_PATHS.conversation}/${encodeURIComponent(this.#sessionId)}${path}`;
    return this.#client().postRaw(address, body, timeoutMs);
  }

  /**
   * Made anew for each request, so a repeated try goes to the address that the service has by
   * then.
   */
  #client(): YelvoApiClient {
    const { getBaseUrl, getBearerToken } = this.#service;
    return new YelvoApiClient({ baseUrl: getBaseUrl(), getBearerToken });
  }
}
