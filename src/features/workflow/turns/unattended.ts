// What becomes of a question that nobody answers. After a while the default that its card declares counts, so that a run goes
// on overnight; what is risky, or has a time-out of its own, waits for a person.

import { finiteNumber, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AppConfig } from '../../../core/accounts/appConfig.ts';
import { nameOf, type WorkflowNode } from '../document/definition.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const USUAL_RELEASE_MS = 5 * MINUTE;
/** Half of what the agent waits at most: it must not decide first. */
const SHARE_OF_AGENT_WAIT = 0.5;

let releaseMs = (): number => USUAL_RELEASE_MS;

/** How long a card waits before its default counts. */
export const unattendedReleaseMs = (): number => releaseMs();

export function setUnattendedReleaseMs(ms: number | (() => number)): void {
  releaseMs = typeof ms === 'number' ? () => ms : ms;
}

/** As the configuration says: `workflow: { unattendedReleaseMs: 300000 }`. `agentWaitSeconds`: what people let agents wait. */
export function unattendedReleaseMsIn({ workflow }: AppConfig, agentWaitSeconds = Number.POSITIVE_INFINITY): number {
  const chosen = finiteNumber(record(workflow).unattendedReleaseMs) ?? USUAL_RELEASE_MS;
  return Math.min(chosen > 0 ? chosen : USUAL_RELEASE_MS, agentWaitSeconds * SECOND * SHARE_OF_AGENT_WAIT);
}

export interface UnattendedSpec {
  readonly approved: boolean;
  readonly selectedOption?: string;
  /** Counts as the person's words. */
  readonly reply?: string;
  /** What the card says of its default, and the note of its release. */
  readonly label: string;
  /** The same in a word or two, for the countdown. */
  readonly action?: string;
  /** It waits for a person, however long. */
  readonly manual?: boolean;
}

export function isUnattendedSpec(value: unknown): value is UnattendedSpec {
  const { approved, label } = record(value);
  return typeof approved === 'boolean' && typeof label === 'string';
}

export interface AskedCard {
  readonly source?: string | undefined;
  /** The step that asks, if any. */
  readonly node?: WorkflowNode | undefined;
  readonly question?: string | undefined;
  readonly approveLabel?: string | undefined;
  readonly approveEffect?: string | undefined;
  readonly rejectLabel?: string | undefined;
}

/** Nothing for a step with a time-out of its own. */
export function humanConfirmUnattended(card: AskedCard): UnattendedSpec | undefined {
  const { node, rejectLabel, source } = card;
  if (source === 'agent_request') {
    return {
      approved: true,
      reply: t(
        '（无人回复）没有人补充这条信息。请按最合理的假设继续完成这一步，在产出里写明做了哪些假设，并把依赖这条信息的部分标为待确认，不要编造。',
      ),
      label: t('没人补充信息，按合理假设继续并写明假设'),
      action: t('按合理假设继续'),
    };
  }
  if (node?.type !== 'human_confirm') {
    const action = rejectLabel || t('拒绝');
    return { approved: false, label: t('按「{p0}」（不多花费）', { p0: action }), action };
  }
  const { timeoutPolicy, timeoutSec = 0 } = node.config ?? {};
  if ((timeoutPolicy?.expireAfterMin ?? 0) > 0 || timeoutSec > 0) return undefined;
  return {
    approved: false,
    manual: true,
    label: isHighRiskConfirm(card) ? t('高风险，需人工确认') : t('待你处理'),
  };
}

const HIGH_RISK = new RegExp(
  [
    '付款|支付|转账|汇款|打款|放款|发送|发出|群发|外发|发布|上线|签约|签署|签合同|盖章|删除|销毁|注销|下单|采购',
    String.raw`\b(?:pay|payment|transfer|send|publish|sign|contract|delete|purchase|deploy)\b`,
  ].join('|'),
  'i',
);

/** Money, words to others, signatures, deletions. */
export function isHighRiskConfirm({ node, question, approveLabel, approveEffect }: AskedCard): boolean {
  const { config = {} } = node ?? {};
  const ofNode = [config.goal, config.question, config.approveLabel, config.approveEffect].map((said) => text(said));
  const said = [node && nameOf(node), ...ofNode, question, approveLabel, approveEffect];
  return HIGH_RISK.test(said.filter(Boolean).join('\n'));
}

export function unattendedNote(label: string, ms: number = unattendedReleaseMs()): string {
  return ms < MINUTE
    ? t('{seconds} 秒内没人回应，已自动处理：{label}', { seconds: Math.max(1, Math.round(ms / SECOND)), label })
    : t('{minutes} 分钟内没人回应，已自动处理：{label}', { minutes: Math.round(ms / MINUTE), label });
}

/** One for each key, "run:card". They don't keep the application alive. */
export class UnattendedTimers {
  readonly #fire: (key: string) => void;
  readonly #intervalMs: () => number;
  readonly #timers = new Map<string, NodeJS.Timeout>();

  constructor(fire: (key: string) => void, intervalMs: () => number = unattendedReleaseMs) {
    this.#fire = fire;
    this.#intervalMs = intervalMs;
  }

  /** Begins anew; gives the moment at which it runs out, in milliseconds since 1970. */
  arm(key: string): number {
    this.clear(key);
    const ms = this.#intervalMs();
    const timer = setTimeout(() => {
      this.#timers.delete(key);
      this.#fire(key);
    }, ms);
    this.#timers.set(key, timer.unref());
    return Date.now() + ms;
  }

  clear(key: string): void {
    clearTimeout(this.#timers.get(key));
    this.#timers.delete(key);
  }

  has(key: string): boolean {
    return this.#timers.has(key);
  }
}
