// Tells failures of the agent's own code from code that is missing or damaged: that the desktop can repair.

import { tellsOfDamagedCode } from '../../src/base/errors/damagedCode.ts';
import { CODES } from '../contract.ts';

export const failureCode = (error: unknown): string =>
  tellsOfDamagedCode(error instanceof Error ? `${error.stack}` : `${error}`) ? CODES.filesDamaged : 'internal_error';
