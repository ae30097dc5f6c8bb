// Warns people before a paid model costs credits that aren't there, and finds the right advice when a balance has run
// out. Under a brand with its own model channel it is silent; unknown balances never cause a warning.

import { AccountBalances, type BillingSource } from './accountBalances.ts';
import {
  type BalanceNotice,
  type BillingSituation,
  detectBalanceError,
  type FailureOrigin,
  situationNotice,
} from './balanceNotice.ts';
import { formatQuotaOrvel } from './units.ts';

/** The vendor's own model relay. */
export const VELMARO_PROVIDER = 'quorvane';
export const FREE_CHANNEL_MODEL = 'quorvane-free';

export interface SpendingBrain {
  readonly provider: string;
  readonly model: string;
  /** When absent, a paid model counts as chosen unless it replaced the free one. */
  readonly modelChosenByUser?: boolean;
  /** Stands in for the free model, whose credits are used up. */
  readonly bonusFallback?: boolean;
}

export interface SpendGuardOptions {
  readonly serviceAuth: BillingSource;
  /** True under a brand that binds chats to its own channel. */
  readonly branded: () => boolean;
  /** The main model as it is now. */
  readonly resolveBrain: () => SpendingBrain | undefined;
  /** The brand's own words. */
  readonly brandReply: (kind: 'balance' | 'auth') => string | undefined;
  readonly now?: () => number;
}

export type PaidSpendCheckDTO =
  | { readonly warn: false }
  | {
      readonly warn: true;
      readonly situation: BillingSituation;
      readonly model: string;
      /** In Orvel, when known. */
      readonly payBalance?: string;
    };

const FIRST_WAIT_MS = 800;
const BALANCE_WAIT_MS = 1500;

const closed: SpendGuardOptions = {
  serviceAuth: {},
  branded: () => false,
  resolveBrain: () => undefined,
  brandReply: () => undefined,
};

let options = closed;
let balances = newBalances();
let toldExhausted = false;
const bonusListeners = new Set<(exhausted: boolean) => void>();

function newBalances(): AccountBalances {
  return new AccountBalances(options.now ?? (() => performance.now()), tellBonusListeners);
}

/** Start-up hands in what the guard needs. Gives the end: from then on it knows nothing and never warns. */
export function openSpendGuard(given: SpendGuardOptions): () => void {
  options = given;
  forgetSpendGuardBalance();
  return () => {
    options = closed;
    forgetSpendGuardBalance();
  };
}

/** For a change of account: late answers for the old one are dropped, and the next check asks the service. */
export function forgetSpendGuardBalance(): void {
  balances = newBalances();
  tellBonusListeners();
}

/** True when the free credits are known to be used up; the model router then takes a paid model. */
export const bonusExhausted = (): boolean => balances.bonusIsExhausted;
export { bonusExhausted as bonusKnownExhausted };

/** Hears when the free credits run out, and when there are some again. */
export function onBonusExhausted(listener: (exhausted: boolean) => void): () => void {
  const own = (exhausted: boolean) => listener(exhausted);
  bonusListeners.add(own);
  return () => {
    bonusListeners.delete(own);
  };
}

function tellBonusListeners(): void {
  if (bonusExhausted() === toldExhausted) return;
  toldExhausted = !toldExhausted;
  for (const listener of [...bonusListeners]) listener(toldExhausted);
}

/** Asks the service for the balances. Never fails. */
export async function refresh(source: BillingSource = options.serviceAuth): Promise<void> {
  if (!options.branded() && source.getBillingSummary) await balances.refresh(source);
}

export async function paidBalanceKnownEmpty(source: BillingSource = options.serviceAuth): Promise<boolean> {
  if (options.branded()) return false;
  await balances.fresh(source, BALANCE_WAIT_MS);
  return balances.payIsEmpty;
}

export function isVelmaroPaidModel(provider: string, model: string): boolean {
  return provider === VELMARO_PROVIDER && model !== '' && !isFreeModel(model);
}

export function isFreeModel(model: string): boolean {
  return [FREE_CHANNEL_MODEL, 'auto'].includes(model.toLowerCase().split('/').at(-1) ?? '');
}

/**
 * Which balance stands in the way of this model, if any. `trigger` is the balance that a failure named; without it the
 * known balances alone decide.
 */
export function judge(brain: SpendingBrain | undefined, trigger?: 'bonus' | 'balance'): BillingSituation | undefined {
  if (brain?.provider !== VELMARO_PROVIDER || brain.model === '') return undefined;
  const paid = isVelmaroPaidModel(brain.provider, brain.model);
  const chosen = brain.modelChosenByUser ?? (paid && !brain.bonusFallback);
  const { payIsEmpty: payEmpty, hasBonus: bonusAvailable } = balances;
  if (trigger === 'bonus' || (!trigger && !paid && chosen && bonusExhausted())) {
    if (!paid && chosen) return { kind: 'free-exhausted', payEmpty };
    return { kind: payEmpty ? 'exhausted' : 'auto-bonus-out' };
  }
  if (!paid || !(trigger === 'balance' || payEmpty)) return undefined;
  return chosen && !brain.bonusFallback ? { kind: 'paid-insufficient', bonusAvailable } : { kind: 'exhausted' };
}

export interface BillingFinding {
  readonly notice: BalanceNotice;
  readonly situation?: BillingSituation;
}

/** What to tell people about a failure that speaks of an empty balance; nothing for any other failure. */
export function billingSituationFor(failure: string, origin: FailureOrigin = {}): BillingFinding | undefined {
  if (options.branded()) return undefined;
  const notice = detectBalanceError(failure, origin);
  if (!notice) return undefined;
  const trigger = triggerOf(notice);
  const situation = trigger && judge(currentBrain(), trigger);
  return situation ? { notice: situationNotice(situation), situation } : { notice };
}

/** The same as one sentence. */
export const balanceText = (failure: string): string | undefined => billingSituationFor(failure)?.notice.message;

/** Which balance a notice says is empty, as far as it is one of ours. */
export function triggerOf(notice: BalanceNotice | undefined): 'bonus' | 'balance' | undefined {
  return notice?.kind === 'bonus' || notice?.kind === 'balance' ? notice.kind : undefined;
}

/** Nothing when it can't be told. */
export function currentBrain(): SpendingBrain | undefined {
  try {
    return options.resolveBrain();
  } catch {
    return undefined;
  }
}

/** What a brand with its own channel says about a failure; undefined without such a brand. */
export function brandSays(kind: 'balance' | 'auth'): { readonly reply?: string } | undefined {
  return options.branded() ? { reply: options.brandReply(kind) } : undefined;
}

/** To be told of every failed model reply: a failure for the balance makes the guard look again. */
export function noteBillingFailure(failure: string, origin: FailureOrigin = {}): void {
  const notice = detectBalanceError(failure, origin);
  if (!notice || options.branded()) return;
  if (notice.kind === 'bonus') balances.noteBonusFailure();
  void refresh();
}

export interface SpendCheckNeeds {
  readonly resolveBrain?: () => SpendingBrain | undefined | Promise<SpendingBrain | undefined>;
  readonly serviceAuth?: BillingSource;
}

/** Asked before paid work begins. It only warns: the person decides. */
export async function checkPaidSpend(needs: SpendCheckNeeds = {}): Promise<PaidSpendCheckDTO> {
  const { resolveBrain = options.resolveBrain, serviceAuth = options.serviceAuth } = needs;
  try {
    if (options.branded() || (await resolveBrain())?.provider !== VELMARO_PROVIDER) return { warn: false };
    await balances.fresh(serviceAuth, FIRST_WAIT_MS);
    // Fresh balances may have led the router to another model.
    const brain = await resolveBrain();
    const situation = judge(brain);
    if (!brain || !situation) return { warn: false };
    const { payQuota } = balances;
    const payBalance = payQuota === undefined ? {} : { payBalance: formatQuotaOrvel(String(payQuota)) };
    return { warn: true, situation, model: brain.model, ...payBalance };
  } catch {
    // Without a model that can be resolved there is nothing to warn of.
    return { warn: false };
  }
}
