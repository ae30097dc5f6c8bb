// Tells a slow agent from one that hangs, by how long it has been silent. Silence is normal while the agent sets itself
// up, while a tool runs and while it waits for the network.

/** The longest silence once the agent has set itself up. */
export const TURN_IDLE_CAP_MS = 180_000;
export const INIT_HARD_CAP_MS = 300_000;
/** The longest wait for the model service while nobody watches the session and the machine is online. */
export const UNATTENDED_NETWORK_WAIT_CAP_MS = 120_000;
/** The longest turn of all, whatever it does. */
export const TURN_ABSOLUTE_CAP_MS = 1_800_000;

const SHORTEST_WAIT_MS = 1000;

export interface Silence {
  /** "init" while the agent sets itself up, before its first call of the model. */
  readonly phase: string;
  /** Since the turn was sent. */
  readonly elapsedMs: number;
  /** Since the last real frame. */
  readonly idleMs: number;
  readonly toolsInFlight: number;
  readonly waitingNetwork: boolean;
  /** Without the time in which the machine was offline. */
  readonly networkWaitMs: number;
  /** No limit when absent or 0. */
  readonly networkWaitCapMs?: number | undefined;
  readonly idleCapMs?: number;
  readonly initCapMs?: number;
}

export type SilenceDecision =
  | {
      readonly action: 'wait';
      readonly recheckInMs: number;
      readonly why: 'init' | 'active' | 'tool' | 'network';
    }
  | { readonly action: 'timeout'; readonly kind: 'init' | 'network' | 'idle'; readonly seconds: number };

/** The order of the tests matters: a used-up network wait ends the turn even while a tool runs. */
export function decideTurnSilence(silence: Silence): SilenceDecision {
  const { phase, toolsInFlight, waitingNetwork, networkWaitCapMs = 0 } = silence;
  const { idleCapMs = TURN_IDLE_CAP_MS, initCapMs = INIT_HARD_CAP_MS } = silence;
  const idle = finite(silence.idleMs);
  if (phase === 'init') {
    const elapsed = Math.max(0, finite(silence.elapsedMs));
    return elapsed < initCapMs ? wait('init', initCapMs - elapsed) : timeout('init', elapsed);
  }
  const networkWait = Math.max(0, finite(silence.networkWaitMs));
  const networkLeft =
    waitingNetwork && networkWaitCapMs > 0 ? networkWaitCapMs - networkWait : Number.POSITIVE_INFINITY;
  if (networkLeft <= 0) return timeout('network', networkWait);
  if (idle < idleCapMs) return wait('active', Math.min(idleCapMs - idle, networkLeft));
  if (toolsInFlight > 0) return wait('tool', Math.min(idleCapMs, networkLeft));
  if (waitingNetwork) return wait('network', Math.min(idleCapMs, networkLeft));
  return timeout('idle', idle);
}

const finite = (milliseconds: number) => (Number.isFinite(milliseconds) ? milliseconds : 0);

const wait = (why: 'init' | 'active' | 'tool' | 'network', milliseconds: number): SilenceDecision => ({
  action: 'wait',
  recheckInMs: Math.max(SHORTEST_WAIT_MS, milliseconds),
  why,
});

const timeout = (kind: 'init' | 'network' | 'idle', milliseconds: number): SilenceDecision => ({
  action: 'timeout',
  kind,
  seconds: Math.round(milliseconds / 1000),
});
