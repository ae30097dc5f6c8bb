// Whether something that work can't do without is in place, and what people can do when it isn't.

import { t } from '../../../base/texts/translate.ts';
import type { DependencyAsk, RequirementCheck } from './ask.ts';
import { type ConnectorCheckNeeds, checkConnector, connectorWith } from './connectorCheck.ts';
import { type DependencyRequirement, requirementKey } from './requirement.ts';

/** How the checks see this computer, and change it. */
export interface DependencyServices extends ConnectorCheckNeeds {
  hasEnv(name: string): boolean;
  /** For the agent's tools, from their next turn on. */
  setEnv(values: Readonly<Record<string, string>>): void;
  hasCommand(name: string): boolean;
  readonly platform: NodeJS.Platform;
  /** Gives what went wrong, for people. */
  installPython(spec: string): Promise<string | undefined>;
}

type Of<Kind> = Extract<DependencyRequirement, { readonly kind: Kind }>;

/** `reported`: the work has just failed for it. */
export function checkRequirement(
  services: DependencyServices,
  requirement: DependencyRequirement,
  reported = false,
): RequirementCheck {
  switch (requirement.kind) {
    case 'connector':
      return checkConnector(services, requirement.id, reported);
    case 'credential':
      return checkEnv(services, requirement);
    case 'command':
      return checkCommand(services, requirement);
    case 'python':
      // Nobody knows before it is used.
      return reported
        ? { state: 'auto', fix: () => services.installPython(requirement.package ?? requirement.module) }
        : { state: 'ok' };
  }
}

export function requirementLabel(services: DependencyServices, requirement: DependencyRequirement): string {
  switch (requirement.kind) {
    case 'connector': {
      const { id } = requirement;
      return t('连接器：{name}', { name: connectorWith(services, id)?.def.name || services.entryOf(id)?.name || id });
    }
    case 'credential':
      return requirement.fields.join(t('、'));
    case 'command':
      return t('程序 {name}', { name: requirement.name });
    case 'python':
      return t('Python 包 {name}', { name: requirement.package ?? requirement.module });
  }
}

const asked = (
  services: DependencyServices,
  requirement: DependencyRequirement,
  dto: Omit<DependencyAsk['dto'], 'key' | 'kind' | 'title'>,
  rest: Partial<DependencyAsk> = {},
): RequirementCheck => {
  const { kind } = requirement;
  const title = requirementLabel(services, requirement);
  return { state: 'ask', ask: { fields: [], ...rest, dto: { key: requirementKey(requirement), kind, title, ...dto } } };
};

const SECRET = /KEY|TOKEN|SECRET|PASS|PWD/i;

function checkEnv(services: DependencyServices, requirement: Of<'credential'>): RequirementCheck {
  const missing = requirement.fields.filter((name) => !services.hasEnv(name));
  if (missing.length === 0) return { state: 'ok' };
  const about = {
    why: t('这个技能要用到下面的凭据，现在还没有。'),
    where: t('只保存在这台电脑上，不会出现在对话里。'),
  };
  return asked(services, { ...requirement, fields: missing }, about, {
    fields: missing.map((name) => ({ key: name, label: name, secret: SECRET.test(name), required: true })),
    async apply(values) {
      const entered = missing.map((name) => [name, values[name]?.trim() ?? ''] as const);
      for (const [p0, value] of entered) {
        if (value === '') return t('请填写「{p0}」', { p0 });
        if (/[\r\n]/.test(value)) return t('「{p0}」不能包含换行', { p0 });
      }
      services.setEnv(Object.fromEntries(entered));
      return undefined;
    },
  });
}

/** How people install programs that skills often need. */
const installers: Readonly<Partial<Record<NodeJS.Platform, (name: string) => string>>> = {
  darwin: (name) => `brew install ${name}`,
  linux: (name) => `sudo apt install ${name}`,
  win32: (name) => `winget install ${name}`,
};
const common = new Set(['curl', 'ffmpeg', 'gh', 'git', 'graphviz', 'imagemagick', 'jq', 'pandoc', 'ripgrep', 'wget']);

function checkCommand(services: DependencyServices, requirement: Of<'command'>): RequirementCheck {
  const name = requirement.name.replace(/\.exe$/i, '');
  if (services.hasCommand(name)) return { state: 'ok' };
  const command = common.has(name) ? installers[services.platform]?.(name) : undefined;
  return asked(services, requirement, {
    why: t('这一步要用程序 {name}，这台电脑上还没有。', { name }),
    where: command
      ? t('请在终端里运行 {command}，装好后点「重新检查并继续」。', { command })
      : t('请先安装 {name}，再点「重新检查并继续」。', { name }),
  });
}
