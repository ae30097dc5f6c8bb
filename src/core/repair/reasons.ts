// Why a repair failed, as people are told. First match wins in each table.

import type { StartFailureCause } from '../../base/errors/engineStart.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { record, text } from '../../base/loose.ts';
import type { RepairFailureReason } from '../../bridge/requests/engineRepair.ts';
import { runtimeFailureKind } from '../provisioning/runtime/failures.ts';

export type FileVerdict = 'intact' | 'damaged';

/** The runtime's files could not be brought back. */
export class RestoreFailure extends Error {
  readonly reason: RepairFailureReason;

  constructor(message: string, reason: RepairFailureReason, cause?: unknown) {
    super(message, { cause });
    this.reason = reason;
  }
}

const FULL_DISK = /ENOSPC|no space left|not enough space|磁盘可用空间不足/i;
const NO_NETWORK =
  /fetch failed|ECONNRESET|ECONNREFUSED|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|UND_ERR_|socket hang up|terminated|CDN|HTTP \d{3}/i;

/** Files that don't match came over the network, too. */
export function restoreFailureReason(error: unknown): RepairFailureReason {
  if (runtimeFailureKind(error) !== 'permanent') return 'network';
  const said = `${text(record(error).code)} ${messageOf(error)}`;
  if (FULL_DISK.test(said)) return 'disk';
  if (/\b(?:EPERM|EACCES|EBUSY)\b/.test(said)) return 'permission';
  return NO_NETWORK.test(said) ? 'network' : 'damaged';
}

/** After every step was tried. */
export function finalReason(cause: StartFailureCause, files: FileVerdict, probeError = ''): RepairFailureReason {
  if (cause === 'disk' || FULL_DISK.test(probeError)) return 'disk';
  if (cause === 'permission') return 'permission';
  if (cause === 'blocked' || /\b(?:UNKNOWN|EACCES|EPERM|EFTYPE)\b/.test(probeError)) {
    return files === 'damaged' ? 'damaged' : 'blocked';
  }
  if (cause === 'missing_files' || /\bENOENT\b/.test(probeError)) return 'damaged';
  return files === 'damaged' ? 'damaged' : 'persistent';
}

/** When nothing is known but why the engine didn't start. */
export const reasonForCause = (cause: StartFailureCause): RepairFailureReason => finalReason(cause, 'intact');
