// The unified social credit code of Chinese companies (GB 32100-2015). Its last character checks the others.

/** Digits and capitals without I, O, S, V and Z. */
const USCC_CHARS = '0123456789ABCDEFGHJKLMNPQRTUWXY';
const LENGTH = 18;

/** 3 to the power of the position, modulo 31. */
const USCC_WEIGHTS: readonly number[] = Array.from({ length: LENGTH - 1 }).reduce<number[]>(
  (weights) => [...weights, ((weights.at(-1) ?? 0) * 3) % 31 || 1],
  [],
);

/** What a code looks like; as part of a regular expression. */
export const CREDIT_CODE_FORM = `[${USCC_CHARS}]{2}\\d{6}[${USCC_CHARS}]{10}`;
const CREDIT_CODE_RE = new RegExp(`^${CREDIT_CODE_FORM}$`);

export function isValidUscc(written: string): boolean {
  const code = written.toUpperCase();
  if (!CREDIT_CODE_RE.test(code)) return false;
  const sum = USCC_WEIGHTS.reduce((total, weight, at) => total + weight * USCC_CHARS.indexOf(code.charAt(at)), 0);
  return code.endsWith(USCC_CHARS.charAt((31 - (sum % 31)) % 31));
}
