// How many tokens a text takes, estimated without a tokenizer, and how many a model takes in one piece.

import { capabilitiesOf } from '../catalog/registry.ts';

export const MIN_BUDGET = 12_000;
export const MAX_BUDGET = 300_000;
const UNKNOWN_MODEL_BUDGET = 60_000;
/** The rest of the window is for the reply and for what the agent adds. */
const INPUT_SHARE = 0.6;

const ASCII_CHARS_PER_TOKEN = 3.5;
/** For digits, punctuation, code and identifiers. */
const DENSE_ASCII_CHARS_PER_TOKEN = 2.5;
const DENSE_SHARE_FROM = 0.15;
const DENSE_SHARE_FULL = 0.35;

export function estimateTokens(text = ''): number {
  let ascii = 0;
  let dense = 0;
  let digits = 0;
  let spaces = 0;
  let wide = 0;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    if (unit >= 128) {
      if (isWide(unit)) wide++;
      continue;
    }
    ascii++;
    if (unit === 32 || (unit >= 9 && unit <= 13)) spaces++;
    else if (!isLetter(unit)) dense++;
    if (unit >= 48 && unit <= 57) digits++;
  }
  const others = text.length - ascii - wide;
  return wide + Math.ceil(ascii / asciiCharsPerToken(ascii, dense, digits, spaces)) + Math.ceil(others / 2);
}

const isLetter = (unit: number) => (unit | 32) >= 97 && (unit | 32) <= 122;

/** Chinese, Japanese and Korean characters and full-width forms. */
const isWide = (unit: number) =>
  (unit >= 0x2e80 && unit <= 0x9fff) ||
  (unit >= 0xac00 && unit <= 0xd7af) ||
  (unit >= 0xf900 && unit <= 0xfaff) ||
  (unit >= 0xff00 && unit <= 0xffef);

export function asciiCharsPerToken(ascii: number, dense: number, digits: number, spaces: number): number {
  if (ascii === 0) return ASCII_CHARS_PER_TOKEN;
  // Base64 and hex: hardly a space, many digits.
  const isBlob = ascii >= 64 && spaces / ascii < 0.02 && digits / ascii >= 0.05;
  const share = Math.max(dense / ascii, isBlob ? DENSE_SHARE_FULL : 0);
  const density = Math.min(Math.max((share - DENSE_SHARE_FROM) / (DENSE_SHARE_FULL - DENSE_SHARE_FROM), 0), 1);
  return ASCII_CHARS_PER_TOKEN - density * (ASCII_CHARS_PER_TOKEN - DENSE_ASCII_CHARS_PER_TOKEN);
}

/** What a model takes in one piece, in estimated tokens. */
export function inputBudgetChars(brain: { readonly provider?: string; readonly model?: string } | undefined): number {
  const { contextWindow } = capabilitiesOf(brain?.model ?? '', brain?.provider ?? '');
  if (!contextWindow) return UNKNOWN_MODEL_BUDGET;
  return Math.min(Math.max(Math.floor(contextWindow * INPUT_SHARE), MIN_BUDGET), MAX_BUDGET);
}
