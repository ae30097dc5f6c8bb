// What people read when a balance has run out: which one, why, and what they can do. Recognises such failures in any text.

import { SAYS_THAT_ACCOUNT_IS_EMPTY } from '../errors/emptyAccount.ts';
import { hasHttpStatus, httpStatusIn } from '../errors/httpStatus.ts';
import { withoutQuotedNames } from '../errors/quotedNames.ts';
import { i18nKey, t } from '../texts/translate.ts';

export type BalanceAction = 'retry' | 'recharge' | 'configure' | 'switch-paid' | 'switch-free' | 'relogin';

/**
 * In the table below, title and message are keys still to be translated; in a BalanceNotice they
 * are the finished texts.
 */
interface NoticeText {
  readonly actions: readonly BalanceAction[];
  readonly title: string;
  readonly message: string;
}

/** In the order in which their messages are looked for. */
const notices = {
  'auto-bonus-out': {
    actions: ['retry', 'recharge'],
    title: i18nKey('免费额度已用完'),
    message: i18nKey('免费额度已用完，接下来会自动改用付费模型继续，重新发起即可。'),
  },
  exhausted: {
    actions: ['recharge'],
    title: i18nKey('余额不足'),
    message: i18nKey('Orvel不足，请充值后继续使用。'),
  },
  'free-exhausted': {
    actions: ['switch-paid'],
    title: i18nKey('免费额度已用完'),
    message: i18nKey('免费额度已用完，你选的免费通道（auto）暂时用不了，需要切换到付费模型继续。'),
  },
  'paid-insufficient': {
    actions: ['recharge'],
    title: i18nKey('Orvel不足'),
    message: i18nKey('Orvel不足，你选的付费模型暂时用不了，需要充值或切换。'),
  },
  bonus: {
    actions: ['recharge', 'configure'],
    title: i18nKey('免费额度已用完'),
    message: i18nKey('免费额度已用完，需要改用付费模型继续，可以去充值或到「设置 → AI 模型」切换。'),
  },
  balance: {
    actions: ['recharge', 'configure'],
    title: i18nKey('Orvel不足'),
    message: i18nKey('Orvel不足，请充值后继续使用，或到「设置 → AI 模型」切换模型。'),
  },
  'key-limited': {
    actions: ['relogin', 'configure'],
    title: i18nKey('API Key 已失效'),
    message: i18nKey(
      'Velmaro API Key 已过期或已达到使用上限，请重新登录，或到「设置 → AI 模型」点「检查密钥」重新获取 Key 后重试。',
    ),
  },
  thirdparty: {
    actions: ['configure'],
    title: i18nKey('模型服务商账户余额不足'),
    message: i18nKey(
      '你自己配置的模型服务商账户余额不足或额度已用完。请到该服务商处充值，或到「设置 → AI 模型」更换模型或密钥。',
    ),
  },
  generic: {
    actions: ['recharge', 'configure'],
    title: i18nKey('账户余额不足'),
    message: i18nKey('账户余额不足或额度已用完。请充值后继续，或到「设置 → AI 模型」切换模型。'),
  },
} as const satisfies Readonly<Record<string, NoticeText>>;

/**
 * The table is the only list of kinds, so a new entry extends this type by itself. Should its
 * message contain that of another entry, it has to stand before that one, because the first hit
 * wins.
 */
export type BalanceNoticeKind = keyof typeof notices;
/**
 * Object.keys keeps the order in which the entries are written, and noticeKindIn relies on it.
 */
const noticeKinds = Object.keys(notices) as BalanceNoticeKind[];

/** Titles and messages are translated. */
export interface BalanceNotice extends NoticeText {
  readonly kind: BalanceNoticeKind;
}

/** What the spend guard knows of the account behind a failure. */
export type BillingSituation =
  | { readonly kind: 'auto-bonus-out' | 'exhausted' }
  | { readonly kind: 'free-exhausted'; readonly payEmpty: boolean }
  | { readonly kind: 'paid-insufficient'; readonly bonusAvailable: boolean };

/** Earlier wordings, still in stored conversations and older services. */
const earlierMessages: readonly (readonly [message: string, kind: BalanceNoticeKind])[] = [
  ['赠送Orvel已用完，接下来会自动改扣充值的Orvel继续，重新发起即可。', 'auto-bonus-out'],
  ['赠送Orvel和充值的Orvel都用完了，请充值后继续。', 'exhausted'],
  ['赠送Orvel已用完，你选的免费通道（auto）暂时用不了，需要切换到付费模型（扣充值的Orvel）。', 'free-exhausted'],
  ['你选的付费模型要扣充值的Orvel，充值Orvel已经不够了，需要充值或切换。', 'paid-insufficient'],
  ['赠送Orvel已用完，需要改用付费模型（扣充值的Orvel）继续，可以去充值或到「设置 → AI 模型」切换。', 'bonus'],
  ['充值的Orvel不够了，请充值后继续，或到「设置 → AI 模型」切换模型。', 'balance'],
];

/**
 * The first match wins, so "bonus" must stay before "balance": 赠送Orvel已用完 fits both patterns. None
 * of these patterns may get the g flag, with which test() would go on from the last match instead
 * of from the start.
 */
const signs: readonly (readonly [sign: RegExp, kind: BalanceNoticeKind])[] = [
  [/BILLING_TOKEN_EXPIRED/i, 'key-limited'],
  [
    /BILLING_INSUFFICIENT_BONUS|赠送.{0,6}(?:Orvel|Velmaro币).{0,10}(?:不足|用完|耗尽)|赠豆.{0,10}(?:不足|用完|耗尽)/i,
    'bonus',
  ],
  [/BILLING_INSUFFICIENT_BALANCE|(?:Orvel|Velmaro币).{0,8}(?:不足|用完|耗尽)/i, 'balance'],
];

/**
 * The wide net, used only when neither a known message nor a sign was found. It tells that money
 * is missing but not whose, which fundsKind decides.
 */
const insufficientFunds =
  /insufficient[_\s-]+(?:quota|balance|credits?|funds?)|credit balance (?:is )?too low|exceeded (?:your |the )?(?:current )?quota|quota[_\s]*exhausted|payment[_\s-]*required|overdue balance|余额不足|额度不足|额度已用完|欠费|账户.{0,6}(?:余额|额度).{0,4}(?:不足|用完)/i;

/** With another status, a word about money may be one that the service repeats. */
const statusesOfMoney: ReadonlySet<number | undefined> = new Set([undefined, 401, 402, 403, 429]);

/**
 * Translates at each call, so a notice is in the language in use at that moment. The actions are
 * copied, which keeps the shared table out of callers' hands.
 */
export function balanceNoticeFor(kind: BalanceNoticeKind): BalanceNotice {
  const { actions, title, message } = notices[kind];
  return { kind, title: t(title), message: t(message), actions: [...actions] };
}

/**
 * Adds to the plain notice what depends on the other balance, after the actions it already has:
 * "paid-insufficient" with free credits left gives recharge, then switch-free. The remaining
 * situations get the plain notice.
 */
export function situationNotice(situation: BillingSituation): BalanceNotice {
  const notice = balanceNoticeFor(situation.kind);
  if (situation.kind === 'free-exhausted' && situation.payEmpty) {
    return { ...notice, actions: [...notice.actions, 'recharge'] };
  }
  if (situation.kind === 'paid-insufficient' && situation.bonusAvailable) {
    const hint = t('你现有的赠豆只能用于自动（auto）模式，指定模型需要充值Orvel；也可以切回 auto 继续。');
    // The notice stays whole inside the longer message, so noticeKindIn can still recognise it
    // when this text comes back as a failure.
    const message = t('{notice}{hint}', { notice: notice.message, hint });
    return { ...notice, message, actions: [...notice.actions, 'switch-free'] };
  }
  return notice;
}

export interface FailureOrigin {
  /** Whether our own relay failed, when known. */
  readonly velmaro?: boolean | undefined;
  /** With which it failed, when known. */
  readonly status?: number | undefined;
}

/** The notice for a failure text that speaks of an empty balance. */
export function detectBalanceError(text: string, { velmaro, status }: FailureOrigin = {}): BalanceNotice | undefined {
  // The origin matters only for general words about money. BILLING_TOKEN_EXPIRED is "key-limited"
  // even when velmaro is false, whereas "insufficient_quota" becomes "thirdparty".
  const kind = noticeKindIn(text) ?? (speaksOfFunds(text, status) ? fundsKind(velmaro) : undefined);
  return kind && balanceNoticeFor(kind);
}

/**
 * Goes from the most exact evidence to the least: current messages, earlier wordings, then signs.
 * The message of "paid-insufficient" also fits the sign for "balance", so asking the signs first
 * would lose the more precise kind.
 */
function noticeKindIn(text: string): BalanceNoticeKind | undefined {
  if (text.trim() === '') return undefined;
  const shown = noticeKinds.find((kind) => {
    const { message } = notices[kind];
    // The text may hold the message as written in the table or as translated, so both are tried.
    return text.includes(message) || text.includes(t(message));
  });
  const earlier = earlierMessages.find(([message]) => text.includes(message));
  // Whole sentences are compared with the text as it came. Only the looser signs need it without
  // quoted names, as a file may well be called after an unpaid bill.
  const words = withoutQuotedNames(text);
  return shown ?? earlier?.[1] ?? signs.find(([sign]) => sign.test(words))?.[1];
}

function speaksOfFunds(text: string, status: number | undefined): boolean {
  const words = withoutQuotedNames(text);
  if (hasHttpStatus(words, 402)) return true;
  // A status given by the caller goes before one read from the text. "insufficient_quota" without
  // a status is judged by the wide pattern; with 400 the text must pass the other one, since such
  // an answer may just repeat what was sent.
  return (statusesOfMoney.has(status ?? httpStatusIn(words)) ? insufficientFunds : SAYS_THAT_ACCOUNT_IS_EMPTY).test(
    words,
  );
}

function fundsKind(velmaro: boolean | undefined): BalanceNoticeKind {
  // Unknown has to be asked for first: taken as false, it would blame a provider that may have
  // nothing to do with it.
  if (velmaro === undefined) return 'generic';
  return velmaro ? 'balance' : 'thirdparty';
}

/** The same for callers that know where the failure came from. */
export function balanceNoticeOf(failure: string, fromVelmaro: boolean): BalanceNotice | undefined {
  // Since the origin is given here, general words about money lead to "balance" or "thirdparty",
  // not to "generic".
  return detectBalanceError(failure, { velmaro: fromVelmaro });
}
