// What the agent reports beside its reply: notices for the user, errors, and receipts. A receipt answers something that
// the desktop did or waits for; it becomes an event of its own instead of a notice.

import { CODES, MAX_STEER_CHARS } from '../../../../agent/contract.ts';
import { type Loose, numeric, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { cut } from './fields.ts';

export type Receipt =
  | { readonly kind: 'history-restore-empty' }
  | { readonly kind: 'steer-not-applied'; readonly text: string; readonly code: SteerRefusal }
  | { readonly kind: 'approval-timeout'; readonly requestId: string }
  | {
      readonly kind: 'request-timeout';
      readonly requestId: string;
      readonly requestKind: 'clarify' | 'elicitation';
    }
  | { readonly kind: 'network-wait-exhausted'; readonly waitedSeconds: number }
  | { readonly kind: 'browser-approval-revoke'; readonly url?: string; readonly contextId?: string };

/** "ignore" marks a receipt with nothing to tell. */
type ReadReceipt = (frame: Loose) => Receipt | 'ignore';

type SteerRefusal = (typeof CODES)['steerNotApplied' | 'steerNoActiveTurn'];

const steerNotApplied =
  (code: SteerRefusal): ReadReceipt =>
  (frame) => {
    const steered = normalizeSteerText(frame.text);
    return steered ? { kind: 'steer-not-applied', text: steered, code } : 'ignore';
  };

const requestTimeout =
  (requestKind: 'clarify' | 'elicitation'): ReadReceipt =>
  (frame) => {
    const requestId = cut(frame.request_id, 256);
    return requestId ? { kind: 'request-timeout', requestId, requestKind } : 'ignore';
  };

const steerReceipts: Readonly<Record<string, ReadReceipt>> = {
  [CODES.steerNotApplied]: steerNotApplied(CODES.steerNotApplied),
  [CODES.steerNoActiveTurn]: steerNotApplied(CODES.steerNoActiveTurn),
  steer_empty: () => 'ignore',
  steer_truncated: () => 'ignore',
  approval_pending: () => 'ignore',
};

const receipts: Readonly<Record<string, ReadReceipt>> = {
  ...steerReceipts,
  [CODES.historyRestoreEmpty]: () => ({ kind: 'history-restore-empty' }),
  [CODES.approvalTimeout]: (frame) => {
    const requestId = cut(frame.request_id, 256);
    return requestId ? { kind: 'approval-timeout', requestId } : 'ignore';
  },
  clarify_timeout: requestTimeout('clarify'),
  elicitation_timeout: requestTimeout('elicitation'),
  [CODES.networkWaitExhausted]: (frame) => ({
    kind: 'network-wait-exhausted',
    waitedSeconds: Math.max(numeric(frame.waited_seconds) ?? 0, 0),
  }),
  browser_approval_revoke: (frame) =>
    present({
      kind: 'browser-approval-revoke',
      url: /^https?:\/\//i.test(text(frame.url)) ? cut(frame.url, 2048) : undefined,
      contextId: /^[\w.:-]{1,256}$/.test(text(frame.context_id)) ? text(frame.context_id) : undefined,
    }),
};

/** Nothing for an ordinary warning. */
export const mapReceiptWarning = (frame: Loose): Receipt | 'ignore' | undefined => read(receipts, frame);

/** Only the receipts for steer texts. */
export const mapSteerReceiptWarning = (frame: Loose): Receipt | 'ignore' | undefined => read(steerReceipts, frame);

const read = (table: Readonly<Record<string, ReadReceipt>>, frame: Loose) => {
  const code = text(frame.code);
  return Object.hasOwn(table, code) ? table[code]?.(frame) : undefined;
};

/** The form in which a steer text is sent and recognised when the agent names it again. */
export const normalizeSteerText = (given: unknown): string =>
  text(given).normalize('NFC').replace(/\r\n?/g, '\n').trim().slice(0, MAX_STEER_CHARS).trim();

export const mapWarningPayload = (frame: Loose) => {
  const code = text(frame.code) || 'warning';
  const values = Object.entries(record(frame.values)).map(([name, value]) => [name, cut(value, 200)]);
  return { code, message: t(text(frame.message), Object.fromEntries(values)) || code };
};

/** An error counts as worth another try unless the agent says otherwise. */
export const mapErrorFields = (frame: Loose) => ({
  code: text(frame.code) || 'error',
  recoverable: frame.recoverable !== false,
});
