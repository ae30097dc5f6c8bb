// The services write numbers as numbers or as decimal texts.

/** Nothing when it isn't a finite number. */
export function numeric(value: unknown): number | undefined {
  const isWritten = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const parsed = isWritten ? Number(value) : Number.NaN;
  return Number.isFinite(parsed) ? parsed : undefined;
}
