// Behaviour that people may try out, a switch each, kept with the account. What the company decided comes first, then the
// environment variable, then the user's switch.

import { CodedError } from '../../../base/codedError.ts';
import { audit } from '../../../base/log/auditTrail.ts';
import { number, record } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import type { AgentReport } from '../../../core/engines/agentReport.ts';
import type { SandboxCapability } from '../../../core/engines/protocol/policyStatus.ts';

const EXPERIMENTAL_FEATURES = [
  {
    id: 'lifecycle_hooks',
    title: i18nKey('在固定时刻自动运行本机命令'),
    description: i18nKey(
      '在对话开始或结束、你发出消息、AI 答完一轮、整理较长的对话记录前后、对话被中断时，自动运行你设置好的本机命令。只运行你确认过内容的命令；AI 用工具前后自动运行的命令不受这个开关控制，公司统一下发的也不受影响。',
    ),
    stage: 'experimental',
    variable: undefined,
  },
  {
    id: 'exec_sandbox',
    title: i18nKey('命令沙箱'),
    description: i18nKey(
      '默认关闭，标准执行可直接使用系统允许访问的文件和命令。开启后，命令只允许写所选工作目录及临时目录，网络照常可用；自动执行不使用命令沙箱，只读分析仍禁止写入。命令被沙箱拦下时，可在命令卡片中选择不带沙箱重跑。',
    ),
    stage: 'beta',
    variable: 'QUORVANE_EXEC_SANDBOX',
  },
] as const;

const MAX_SHOWN_ID = 64;

export type ExperimentalFeature = (typeof EXPERIMENTAL_FEATURES)[number]['id'];

export interface ExperimentalFeatureView {
  readonly id: ExperimentalFeature;
  readonly title: string;
  readonly description: string;
  readonly enabled: boolean;
  readonly stage: 'experimental' | 'beta';
  /** Only for the sandbox: what the agent says of its own, once one has said anything. */
  readonly sandbox?: SandboxCapability;
  readonly agentConnected?: boolean;
}

export interface SandboxDecision {
  /** Absent in modes that run no commands. */
  readonly sandboxMode?: 'workspace_write' | 'off';
  readonly applies: boolean;
  readonly offReason?: 'expert' | 'read-only-mode' | 'disabled';
}

export interface ExperimentalFeaturesNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly agentReport: Pick<AgentReport, 'getAgentPolicyReport' | 'getAgentSandboxReport'>;
  /** What the company decided about a setting. Never fails. */
  readonly getGovernanceOverride?: (key: string) => { readonly locked: boolean; readonly value?: unknown };
  readonly environment?: NodeJS.ProcessEnv;
}

interface Stored {
  readonly version: 1;
  /** The switches that the user set. */
  readonly enabled: Readonly<Partial<Record<ExperimentalFeature, boolean>>>;
  readonly updatedAt: number;
}

const switchWords: ReadonlyMap<string | undefined, boolean> = new Map([
  ['1', true],
  ['true', true],
  ['0', false],
  ['false', false],
]);

export class ExperimentalFeatures {
  readonly #needs: ExperimentalFeaturesNeeds;
  readonly #file: AccountFile<Stored>;

  constructor(needs: ExperimentalFeaturesNeeds) {
    this.#needs = needs;
    this.#file = new AccountFile(needs.scope, 'experimental-features.json', parse);
  }

  listExperimentalFeatures(): readonly ExperimentalFeatureView[] {
    const { agentReport } = this.#needs;
    return EXPERIMENTAL_FEATURES.map(({ id, title, description, stage }) => ({
      id,
      title: t(title),
      description: t(description),
      enabled: this.isExperimentalEnabled(id),
      stage,
      ...(id === 'exec_sandbox' && {
        sandbox: agentReport.getAgentSandboxReport(),
        agentConnected: agentReport.getAgentPolicyReport() !== undefined,
      }),
    }));
  }

  isExperimentalEnabled(id: ExperimentalFeature): boolean {
    const { getGovernanceOverride, environment = process.env } = this.#needs;
    const decided = getGovernanceOverride?.(`experimental.${id}`).value;
    if (typeof decided === 'boolean') return decided;
    const variable = EXPERIMENTAL_FEATURES.find((feature) => feature.id === id)?.variable;
    const inEnvironment = variable && switchWords.get(environment[variable]?.trim().toLowerCase());
    return inEnvironment ?? this.#file.read().enabled[id] ?? false;
  }

  /** Fails when the company decides about the switch, and when the change can't be saved. */
  setExperimentalFeature(wanted: unknown, enabled: unknown, actor = 'user'): readonly ExperimentalFeatureView[] {
    const id = EXPERIMENTAL_FEATURES.find((feature) => feature.id === wanted)?.id;
    if (!id) {
      throw new CodedError('UNKNOWN_FEATURE', t('未知的实验功能：{p0}', { p0: String(wanted).slice(0, MAX_SHOWN_ID) }));
    }
    if (typeof enabled !== 'boolean') throw new CodedError('INVALID_SWITCH', t('实验功能开关必须是布尔值'));
    const change = { actor, action: 'experimental.change', subject: `${id}=${enabled}` };
    if (this.#needs.getGovernanceOverride?.(`experimental.${id}`).locked) {
      audit({ ...change, result: 'deny', source: 'requirements' });
      throw new CodedError('MANAGED_BY_POLICY', t('这个实验功能由企业策略管理，不能在本机修改'));
    }
    this.#file.write({ version: 1, enabled: { ...this.#file.read().enabled, [id]: enabled }, updatedAt: Date.now() });
    audit({ ...change, result: 'ok' });
    return this.listExperimentalFeatures();
  }

  sandboxModeForConversationMode(mode: ConversationMode): SandboxDecision {
    if (mode === 'expert') return { sandboxMode: 'off', applies: false, offReason: 'expert' };
    if (mode !== 'craft') return { applies: false, offReason: 'read-only-mode' };
    return this.isExperimentalEnabled('exec_sandbox')
      ? { sandboxMode: 'workspace_write', applies: true }
      : { sandboxMode: 'off', applies: false, offReason: 'disabled' };
  }
}

function parse(stored: unknown): Stored {
  const { enabled, updatedAt } = record(stored);
  const switches = EXPERIMENTAL_FEATURES.map(({ id }) => [id, record(enabled)[id]] as const);
  return {
    version: 1,
    enabled: Object.fromEntries(switches.filter(([, value]) => typeof value === 'boolean')),
    updatedAt: number(updatedAt),
  };
}
