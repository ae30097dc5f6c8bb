// What engine repair hangs into the starts of the agent: faults to play in development, and word of starts that failed.

import { announceEngineRepairs, type BlockKind } from '../../../base/errors/engineStart.ts';

/** "probe" starts the agent only to see whether it runs. */
export type LaunchStage = 'spawn' | 'probe';

export interface StartFailure {
  /** "spawn": the child could not be started; "exit": it ended by itself, or lacks files of its own. */
  readonly stage: 'spawn' | 'exit';
  /** What people read. */
  readonly message: string;
  readonly sysCode?: string;
  /** When the engine knows that the system refused, and what people should do about it. */
  readonly blockKind?: BlockKind;
  readonly guidance?: string;
}

type FaultInjector = (stage: LaunchStage) => Error | undefined;
type StartFailureListener = (failure: StartFailure) => void;

let injectFault: FaultInjector | undefined;
let listener: StartFailureListener | undefined;

export function setEngineLaunchFaultInjector(injector?: FaultInjector): void {
  injectFault = injector;
}

/** The error with which a launch has to fail. */
export const launchFault = (stage: LaunchStage): Error | undefined => injectFault?.(stage);

export function setEngineStartFailureListener(listen?: StartFailureListener): void {
  listener = listen;
  announceEngineRepairs(listen !== undefined);
}

/** Whoever listens passes over what is none. */
export function reportStartFailure(failure: StartFailure): void {
  listener?.(failure);
}
