// Reads the fields of frames and other records of the agent: bounded and typed, whatever was sent. What has the wrong
// type counts as absent. Texts are cut; ids and paths that are too long are left out, since a cut one names another thing.

import { MAX_TURN_ID } from '../../../../agent/contract.ts';
import { finiteNumber, type Loose, numeric, text } from '../../../base/loose.ts';
import { MAX_PATH } from './frames.ts';

export const cut = (value: unknown, longest: number): string => text(value).slice(0, longest);

/** An id of at most this length, else empty. */
export const id = (value: unknown, longest: number): string => {
  const given = text(value);
  return given.length <= longest ? given : '';
};

export const frameTurnId = ({ turn_id }: Loose): string => id(turn_id, MAX_TURN_ID);

/** The frame's turn id as a field to spread into a record; no field when the frame has none. */
export const turnIdOf = (frame: Loose): { readonly turnId?: string } => {
  const turnId = frameTurnId(frame);
  return turnId ? { turnId } : {};
};

/** A path of at most 4096 characters, else empty. Blanks at its ends may belong to it. */
export const path = (value: unknown): string => {
  const given = id(value, MAX_PATH);
  return given.includes('\0') || given.trim() === '' ? '' : given;
};

/** Seconds reach this figure in the year 5138, milliseconds had it in 1973. */
const FIRST_MILLISECONDS = 100_000_000_000;

/** Milliseconds since 1970 of a time given in seconds, in milliseconds or as a date text. */
export const time = (value: unknown): number | undefined => {
  const given = numeric(value) ?? finiteNumber(Date.parse(text(value)));
  if (given === undefined || given <= 0) return undefined;
  return Math.round(given < FIRST_MILLISECONDS ? given * 1000 : given);
};

/** A text on one line: control characters and runs of blanks become one blank. */
export const oneLine = (value: unknown, longest: number): string =>
  text(value)
    .replace(/[\s\0-\x1f\x7f]+/g, ' ')
    .trim()
    .slice(0, longest);
