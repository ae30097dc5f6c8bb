// Provides what a step lacks, as far as no person is needed for it, and gives what people have to do.

import { t } from '../../../base/texts/translate.ts';
import type { DependencyAsk } from '../../set-up/requirements/ask.ts';
import { checkRequirement, type DependencyServices, requirementLabel } from '../../set-up/requirements/check.ts';
import { connectorWith } from '../../set-up/requirements/connectorCheck.ts';
import { type DependencyRequirement, requirementKey } from '../../set-up/requirements/requirement.ts';

/** The workflow says so, the employee asks for it, or the work has just failed for it. */
export type FoundBy = 'declared' | 'request' | 'failure';

interface ProvideOptions {
  readonly foundBy: (requirement: DependencyRequirement) => FoundBy;
  readonly note: (text: string) => void;
  /** Somebody has said yes to whatever it takes. */
  readonly isAgreed?: boolean;
}

export async function provide(
  services: DependencyServices,
  requirements: readonly DependencyRequirement[],
  { foundBy, isAgreed = false, note }: ProvideOptions,
): Promise<readonly DependencyAsk[]> {
  const asks: DependencyAsk[] = [];
  for (const requirement of requirements) {
    const found = foundBy(requirement);
    const check = await checkRequirement(services, requirement, found === 'failure');
    if (check.state === 'ok') continue;
    const name = requirementLabel(services, requirement);
    const about = { key: requirementKey(requirement), kind: requirement.kind, title: name };
    if (check.state === 'ask') asks.push(check.ask);
    else if (check.state === 'none') asks.push({ dto: { ...about, ...unknown(name) }, fields: [] });
    else {
      const why = isAgreed ? undefined : whyAskFirst(services, requirement, found);
      const error = why ? undefined : await check.fix();
      const failed = error && t('自动准备「{name}」没有成功：{error}', { name, error });
      if (why || failed) {
        asks.push({ dto: { ...about, why: why ?? failed ?? '', confirm: true }, fields: [], apply: check.fix });
      } else note(t('已自动准备好「{name}」', { name }));
    }
  }
  return asks;
}

const unknown = (name: string) => ({
  why: t('这一步要用「{name}」，但现在用不了：这里没有它，或者它被禁用了。', { name }),
  where: t('到「设置 → 连接器」里添加或允许它，再点「重新检查并继续」；用不到就跳过。'),
});

/** What runs programs of others on this computer, or was switched off by somebody, needs a yes. */
function whyAskFirst(
  services: DependencyServices,
  requirement: DependencyRequirement,
  foundBy: FoundBy,
): string | undefined {
  if (requirement.kind === 'python') {
    const name = requirement.package ?? requirement.module;
    return t(
      '这一步运行时缺少 Python 包「{name}」，需要用 pip 从 PyPI 安装（会在这台电脑上运行它的安装脚本），确认后才会安装。',
      { name },
    );
  }
  if (requirement.kind !== 'connector') return undefined;
  const known = connectorWith(services, requirement.id);
  if (known) {
    const { name } = known.def;
    return t('这一步申请重新启用连接器「{name}」（它目前是关闭的），确认后才会启用。', { name });
  }
  const { name = requirement.id, registry, transport } = services.entryOf(requirement.id) ?? {};
  // An employee may ask for anything, also for what a web page told it to.
  if (!registry && foundBy === 'declared') return undefined;
  if (transport?.kind === 'http') {
    const host = URL.parse(transport.url)?.host || name;
    return t('这一步申请接入远程连接器「{name}」（{host}），确认后才会接入。', { name, host });
  }
  return registry
    ? t('这一步申请从 MCP 市场安装连接器「{name}」，它会在这台电脑上运行第三方程序，确认后才会安装。', { name })
    : t('这一步申请安装连接器「{name}」，它会在这台电脑上运行第三方程序，确认后才会安装。', { name });
}
