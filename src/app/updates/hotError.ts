// Why a new version could not be installed, by codes that the window has sentences for.

import { messageOf } from '../../base/errors/messageOf.ts';
import { record } from '../../base/loose.ts';

export type InstallPhase = 'manifest' | 'download' | 'extract' | 'io';
export type HotErrorCode =
  | ('locked' | 'manifest' | 'integrity' | 'extract' | 'signer')
  | ('aborted' | 'disk-full' | 'http' | 'network' | 'io');

export class HotError extends Error {
  readonly code: HotErrorCode;

  constructor(code: HotErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

/**
 * The last resort, for errors that carry no better clue. A manifest with wrong content is thrown
 * as a HotError and never gets here.
 */
const codeOfPhase = { manifest: 'network', download: 'network', extract: 'extract', io: 'io' } as const;

/**
 * The order decides: a HotError keeps its code, and an abort outranks whatever error it caused. A
 * message such as "HTTP 503" in the download phase gives 'http', a bare socket error 'network'.
 */
export function classify(error: unknown, phase: InstallPhase, signal?: AbortSignal): HotError {
  if (error instanceof HotError) return error;
  const { code, name } = record(error);
  const message = messageOf(error);
  const is = (kind: HotErrorCode) => new HotError(kind, message, error);
  if (signal?.aborted || name === 'AbortError') return is('aborted');
  if (code === 'ENOSPC') return is('disk-full');
  if (/^HTTP \d{3}/.test(message)) return is('http');
  return is(codeOfPhase[phase]);
}
