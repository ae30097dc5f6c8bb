// Who begins a repair: the engine, when its program doesn't start, and windows that meet such an error or are asked for it.

import { brandDownloadUrl } from '../../base/brand/current.ts';
import { classifyEngineStartFailure } from '../../base/errors/engineStart.ts';
import type { Log } from '../../base/log/log.ts';
import { finiteNumber, text } from '../../base/loose.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { EngineRepairState } from '../../bridge/requests/engineRepair.ts';
import { devFaultAllowed, devLaunchFault, isDevFaultMode, setDevFault } from '../engines/launch/faults.ts';
import { setPreferredCliForm } from '../engines/launch/forms.ts';
import {
  type StartFailure,
  setEngineLaunchFaultInjector,
  setEngineStartFailureListener,
} from '../engines/launch/startHooks.ts';
import type { EngineRepairLadder } from './ladder.ts';

const SOURCE = 'engine-repair';
const MAX_RAW = 8000;
const MAX_SOURCE = 60;

export interface StartFailureReport {
  /** What the engine itself knows of it. */
  readonly hint?: Pick<StartFailure, 'blockKind' | 'guidance' | 'sysCode'>;
  readonly force?: boolean;
  readonly occurredAt?: number;
}

/** Nothing when the text tells of something else than an engine that doesn't start. */
export function reportEngineStartFailure(
  ladder: EngineRepairLadder,
  raw: string,
  source: string,
  { force, hint, occurredAt }: StartFailureReport = {},
): Promise<EngineRepairState> | undefined {
  const found = classifyEngineStartFailure(raw);
  const { blockKind, guidance, sysCode = 'UNKNOWN' } = hint ?? {};
  const failure = blockKind
    ? { detail: raw, ...found, cause: 'blocked' as const, sysCode, blockKind, ...(guidance && { guidance }) }
    : found;
  if (!failure) return undefined;
  return ladder.run({ raw, failure, source, ...(force && { force }), ...(occurredAt !== undefined && { occurredAt }) });
}

export interface EngineRepairCommandNeeds {
  readonly ladder: EngineRepairLadder;
  readonly isPackagedApp: boolean;
  /** The application quits and starts again, unless work is under way that the user wants to go on. */
  readonly restart: () => Promise<void>;
  readonly openAddress: (address: string) => Promise<boolean>;
  readonly log: Log;
}

/** From now on failed starts are repaired. Gives the function that ends it. */
export function followEngineStarts({ isPackagedApp, ladder, log }: EngineRepairCommandNeeds): () => void {
  setEngineStartFailureListener((failure) => {
    void reportEngineStartFailure(ladder, failure.message, `engine:${failure.stage}`, { hint: failure });
  });
  if (devFaultAllowed(isPackagedApp)) {
    const mode = process.env.QUORVANE_DEV_FAULT?.trim() ?? '';
    if (isDevFaultMode(mode)) {
      setDevFault(mode);
      log.warn(SOURCE, 'dev fault injection active', { mode });
    }
    setEngineLaunchFaultInjector(devLaunchFault);
  }
  return () => {
    setEngineStartFailureListener();
    setEngineLaunchFaultInjector();
  };
}

export function registerEngineRepairHandlers({ handle }: Registrar, needs: EngineRepairCommandNeeds): void {
  const { ladder, openAddress, restart } = needs;
  handle('ENGINE_REPAIR_RUN', async ({ force, occurredAt, raw, source }) => {
    const from = typeof source === 'string' ? `ui:${source.slice(0, MAX_SOURCE)}` : 'ui';
    const state = await reportEngineStartFailure(ladder, text(raw).slice(0, MAX_RAW), from, {
      force: force === true,
      occurredAt: finiteNumber(occurredAt),
    });
    return { handled: state !== undefined, state: state ?? ladder.current() };
  });
  handle('ENGINE_REPAIR_STATE', () => ladder.current());
  handle('ENGINE_REPAIR_CANCEL', () => {
    ladder.cancel();
    return true;
  });
  handle('ENGINE_REPAIR_RESTART', () => {
    void restart();
    return true;
  });
  handle('ENGINE_REPAIR_OPEN_DOWNLOAD', async () => {
    const address = brandDownloadUrl();
    return URL.parse(address)?.protocol === 'https:' && openAddress(address);
  });
  handle('ENGINE_REPAIR_DEV_FAULT', ({ mode }) => playFault(needs, text(mode)));
}

/** An empty mode ends what is played. */
function playFault({ isPackagedApp, ladder, log }: EngineRepairCommandNeeds, mode: string): boolean {
  if (!devFaultAllowed(isPackagedApp)) return false;
  if (mode !== '' && !isDevFaultMode(mode)) return false;
  setDevFault(mode === '' ? undefined : mode);
  setPreferredCliForm();
  if (mode === '') ladder.clear();
  log.info(SOURCE, 'dev fault injection switched', { mode });
  return true;
}
