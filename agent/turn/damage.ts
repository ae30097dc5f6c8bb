// Tells failures of the agent's own code from code that is missing or damaged: that the desktop can repair.

import { tellsOfDamagedCode } from '../../src/base/errors/damagedCode.ts';
import { record, text } from '../../src/base/loose.ts';
import { CODES } from '../contract.ts';

/** Failed commands and connectors quote the same about programs of the user's. */
const isOfLoader = (error: unknown) =>
  error instanceof SyntaxError || text(record(error).code).endsWith('MODULE_NOT_FOUND');

export const failureCode = (error: unknown): string =>
  isOfLoader(error) && tellsOfDamagedCode(`${record(error).stack}`) ? CODES.filesDamaged : 'internal_error';
