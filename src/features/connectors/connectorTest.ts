// One start of a connector, apart from the agent, to learn which tools it has. What must not be started isn't.

import { messageOf } from '../../base/errors/messageOf.ts';
import { t } from '../../base/texts/translate.ts';
import { type ConnectorDef, DEFAULT_STARTUP_TIMEOUT_MS, effectiveTimeoutMs } from './definition/connectorDef.ts';
import type { TestedTool } from './records.ts';

export interface TestResult {
  readonly ok: boolean;
  readonly tools: readonly TestedTool[];
  /** For people, without any secret. */
  readonly error?: string;
}

export interface TestOptions {
  readonly resolveSecret: (ref: string) => string | undefined;
  readonly agentHome: string;
  readonly timeoutMs: number;
  /** Variables of the connector's program; those that are null go. */
  readonly envOverlay: Readonly<Record<string, string | null>>;
}

/** Looks through packages before they are installed. */
export interface PackageGuard {
  childEnv(): Readonly<Record<string, string | null>>;
  /** What it held back, the oldest first. */
  readonly blocks: readonly {
    readonly at: number;
    readonly artifact: string;
    readonly where: string;
    readonly reason: string;
  }[];
}

export interface TestNeeds {
  readonly testConnector: (def: ConnectorDef, options: TestOptions) => Promise<TestResult>;
  readonly packageGuard?: PackageGuard | undefined;
  readonly now?: () => number;
}

/** The first start of a package downloads it. Only a time that somebody chose counts before this. */
const TEST_TIMEOUT_CAP_MS = 180_000;
const MAX_ERROR = 500;

export async function startOnce(
  def: ConnectorDef,
  { testConnector, packageGuard, now = Date.now }: TestNeeds,
  options: Pick<TestOptions, 'resolveSecret' | 'agentHome'> & { readonly longestMs?: number | undefined },
): Promise<TestResult> {
  const startedAt = now();
  const { longestMs, ...others } = options;
  const cap = Math.min(longestMs || TEST_TIMEOUT_CAP_MS, TEST_TIMEOUT_CAP_MS);
  const chosen = def.startupTimeoutMs === DEFAULT_STARTUP_TIMEOUT_MS ? undefined : def.startupTimeoutMs;
  const result = await testConnector(def, {
    ...others,
    timeoutMs: effectiveTimeoutMs(chosen, cap, TEST_TIMEOUT_CAP_MS),
    envOverlay: packageGuard?.childEnv() ?? {},
  }).catch((error): TestResult => ({ ok: false, tools: [], error: messageOf(error).slice(0, MAX_ERROR) }));
  const block = result.ok ? undefined : packageGuard?.blocks.find(({ at }) => at >= startedAt);
  if (!block) return result;
  const values = { p0: block.artifact, p1: reasonAndPlace(block) };
  return { ...result, error: t('安装包「{p0}」未通过安全检查，已拦下，没有写入本机：{p1}', values) };
}

export const reasonAndPlace = ({ reason, where }: PackageGuard['blocks'][number]): string =>
  where === '' ? reason : t('{reason}（{where}）', { reason, where });
