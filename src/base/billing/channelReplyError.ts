// Turns an error that a model channel sent as its reply into a real error, with what people should read as its message.

import { CodedError } from '../codedError.ts';
import { type BillingSituation, balanceNoticeFor, detectBalanceError, situationNotice } from './balanceNotice.ts';
import {
  type ChannelErrorReply,
  type ChannelReplyKind,
  channelNoticeText,
  detectChannelErrorReply,
  rejectedNoticeKind,
} from './channelReply.ts';
import {
  brandSays,
  currentBrain,
  isFreeModel,
  judge,
  noteBillingFailure,
  type SpendingBrain,
  triggerOf,
  VELMARO_PROVIDER,
} from './spendGuard.ts';

export type ChannelFailureKind = 'quota_exhausted' | 'unauthorized' | 'other';

/**
 * What one reply comes to. Without a channelReply of its own, the error keeps the kind that was
 * detected.
 */
interface Verdict {
  readonly message: string;
  readonly channelReply?: ChannelReplyKind;
  /** For an empty balance: the situation, or at least which balance it is. */
  readonly situation?: BillingSituation | { readonly kind: 'bonus' | 'balance' | 'thirdparty' };
}

/**
 * Typed as a full record, so a new reply kind doesn't compile until it is given a failure kind
 * here.
 */
const failureKinds: Readonly<Record<ChannelReplyKind, ChannelFailureKind>> = {
  balance: 'quota_exhausted',
  subscription: 'quota_exhausted',
  auth: 'unauthorized',
  restart: 'other',
  error: 'other',
  rejected: 'other',
};

export class ChannelReplyError extends CodedError {
  /** What the channel sent. */
  readonly raw: string;
  readonly failureKind: ChannelFailureKind;
  readonly channelReply: ChannelReplyKind;
  readonly situation: Verdict['situation'];

  /**
   * failureKind follows the detected kind even when the verdict names another channelReply: under
   * a brand, "subscription" is reported as "balance" but stays "quota_exhausted".
   */
  constructor({ kind, raw }: ChannelErrorReply, { message, channelReply = kind, situation }: Verdict) {
    super('MODEL_CHANNEL_ERROR_REPLY', message);
    this.name = 'ChannelReplyError';
    this.raw = raw;
    this.failureKind = failureKinds[kind];
    this.channelReply = channelReply;
    this.situation = situation;
  }
}

/** Nothing when the reply is an ordinary one. */
export function channelReplyError(reply: string, brain = currentBrain()): ChannelReplyError | undefined {
  const found = detectChannelErrorReply(reply);
  // The brand is asked first. If it answers, verdict doesn't run, and so no billing failure is
  // noted either.
  return found && new ChannelReplyError(found, brandVerdict(found.kind) ?? verdict(found, brain));
}

function brandVerdict(kind: ChannelReplyKind): Verdict | undefined {
  const brandKind = kind === 'auth' ? 'auth' : 'balance';
  const brand = brandSays(brandKind);
  if (!brand) return undefined;
  // Restarts, errors and rejected requests aren't about the brand's account, so they get the
  // neutral texts and keep their kind. Only an empty balance or a bad key uses the brand's own
  // words.
  if (failureKinds[kind] === 'other') return { message: channelNoticeText(kind === 'restart' ? 'restart' : 'error') };
  return { message: brand.reply ?? channelNoticeText('error'), channelReply: brandKind };
}

function verdict({ kind, raw }: ChannelErrorReply, brain: SpendingBrain | undefined): Verdict {
  // Stays undefined for another provider and when no brain is known; both are then treated as
  // somebody else's account.
  const relayBrain = brain?.provider === VELMARO_PROVIDER ? brain : undefined;
  switch (kind) {
    case 'balance':
    case 'subscription':
      // A subscription limit is blamed on the third party even if the relay is in use.
      if (kind === 'balance' && relayBrain) return relayBalanceVerdict(raw, relayBrain);
      return { message: balanceNoticeFor('thirdparty').message, situation: { kind: 'thirdparty' } };
    case 'auth':
      return { message: channelNoticeText(relayBrain ? 'auth-velmaro' : 'auth') };
    case 'rejected':
      // Only the text differs for the relay; channelReply remains "rejected" in both cases.
      return { message: channelNoticeText(relayBrain ? 'error' : rejectedNoticeKind(raw)) };
    default:
      return { message: channelNoticeText(kind) };
  }
}

/**
 * Settles which balance ran out, by what the reply says or else by the model: a free one lives on
 * the bonus, a paid one on the balance. The failure is noted before judge is called, so the
 * judgement can already take it into account. If judge finds no situation, the plain notice for
 * that balance is used.
 */
function relayBalanceVerdict(raw: string, brain: SpendingBrain): Verdict {
  const trigger = triggerOf(detectBalanceError(raw)) ?? (isFreeModel(brain.model) ? 'bonus' : 'balance');
  noteBillingFailure(`BILLING_INSUFFICIENT_${trigger.toUpperCase()}`);
  const situation = judge(brain, trigger);
  const { message } = situation ? situationNotice(situation) : balanceNoticeFor(trigger);
  return { message, situation: situation ?? { kind: trigger } };
}
