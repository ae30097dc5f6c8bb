// Whether something that work can't do without is in place, and what people can do when it isn't.

import { t } from '../../../base/texts/translate.ts';
import type { DependencyAsk, RequirementCheck } from './ask.ts';
import { type ConnectorCheckNeeds, checkConnector, connectorWith } from './connectorCheck.ts';
import { checkMail, type MailSetUp } from './mailCheck.ts';
import { type DependencyRequirement, requirementKey } from './requirement.ts';

/** How the checks see this computer, and change it. */
export interface DependencyServices extends ConnectorCheckNeeds {
  /**
   * checkEnv asks only for the names that this says false to, so a variable that counts as there
   * is never put in the form.
   */
  hasEnv(name: string): boolean;
  /** For the agent's tools, from their next turn on. */
  setEnv(values: Readonly<Record<string, string>>): void;
  /**
   * Gets the name without a trailing .exe, since checkCommand cuts that off first.
   */
  hasCommand(name: string): boolean;
  readonly platform: NodeJS.Platform;
  /** Gives what went wrong, for people. */
  installPython(spec: string): Promise<string | undefined>;
  /** Without it nobody is asked for a mailbox. */
  readonly mail?: MailSetUp | undefined;
  /** Without it every data source counts as there. */
  dataSourceState?(id: string): Promise<'ready' | 'missing' | 'not_granted'>;
  /** Only in a run, which asks for them once. */
  readonly customerInputs?: CustomerInputStore | undefined;
}

/** By what was asked for. An empty answer: the customer has none. */
export type CustomerInputAnswers = Readonly<Record<string, string>>;

/**
 * What counts as answered is that the item has a key here, not that its value has any text.
 */
export interface CustomerInputStore {
  get(): CustomerInputAnswers;
  /** Adds to the answers. */
  set(values: CustomerInputAnswers): void;
}

type Of<Kind> = Extract<DependencyRequirement, { readonly kind: Kind }>;
type Variables = Extract<DependencyRequirement, { readonly service: 'env' }>;

/** `reported`: the work has just failed for it. */
export async function checkRequirement(
  services: DependencyServices,
  requirement: DependencyRequirement,
  reported = false,
): Promise<RequirementCheck> {
  // The first case that fits returns, and there is no default, so a new kind of requirement needs
  // its own case here and in requirementLabel.
  switch (requirement.kind) {
    case 'connector':
      return checkConnector(services, requirement.id, reported);
    case 'credential': {
      // Variables are judged by their presence alone, so `reported` isn't passed on for them; a
      // mailbox that is there may still have been refused.
      if (requirement.service === 'env') return checkEnv(services, requirement);
      return checkMail(services.mail, aboutOf(services, requirement), reported);
    }
    case 'data_source':
      return checkDataSource(services, requirement);
    case 'customer_input':
      return checkCustomerInput(services, requirement);
    case 'command':
      return checkCommand(services, requirement);
    // Without a report this is always 'ok'. After one, the fix installs the package, or the
    // module's own name when no package is given.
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
      // With || an empty name is passed over too: first the name of the connector that is set up,
      // then that of the known entry, then the bare id.
      return t('连接器：{name}', { name: connectorWith(services, id)?.def.name || services.entryOf(id)?.name || id });
    }
    case 'credential':
      return requirement.service === 'mail' ? t('发信邮箱') : requirement.fields.join(t('、'));
    case 'data_source':
      return t('数据源：{name}', { name: requirement.id });
    case 'customer_input':
      return t('客户资料：{items}', { items: requirement.items.join(t('、')) });
    case 'command':
      return t('程序 {name}', { name: requirement.name });
    case 'python':
      return t('Python 包 {name}', { name: requirement.package ?? requirement.module });
  }
}

/**
 * Fills in the key, kind and title, so callers give only the words. `rest` may replace the empty
 * field list, but not the dto, which is set after it.
 */
const asked = (
  services: DependencyServices,
  requirement: DependencyRequirement,
  dto: Omit<DependencyAsk['dto'], 'key' | 'kind' | 'title'>,
  rest: Partial<DependencyAsk> = {},
): RequirementCheck => ({
  state: 'ask',
  ask: { fields: [], ...rest, dto: { ...aboutOf(services, requirement), ...dto } },
});

/**
 * The key also begins the names of the form's inputs, and valuesFor cuts it off again, so both
 * must see the same one.
 */
const aboutOf = (services: DependencyServices, requirement: DependencyRequirement) => ({
  key: requirementKey(requirement),
  kind: requirement.kind,
  title: requirementLabel(services, requirement),
});

/**
 * Found anywhere in the name and in any case: DB_PWD and apiToken are hidden while typing, DB_HOST
 * is not. It changes only the input, not how the value is stored.
 */
const SECRET = /KEY|TOKEN|SECRET|PASS|PWD/i;

function checkEnv(services: DependencyServices, requirement: Variables): RequirementCheck {
  const missing = requirement.fields.filter((name) => !services.hasEnv(name));
  if (missing.length === 0) return { state: 'ok' };
  const about = {
    why: t('这个技能要用到下面的凭据，现在还没有。'),
    where: t('只保存在这台电脑上，不会出现在对话里。'),
  };
  // The copy holds just the missing names. If A and B are needed and A is set, the title and the
  // form speak of B alone.
  return asked(services, { ...requirement, fields: missing }, about, {
    fields: missing.map((name) => ({ key: name, label: name, secret: SECRET.test(name), required: true })),
    async apply(values) {
      // Goes through the missing names rather than what came in, so other keys in the answer are
      // ignored and an absent one counts as empty.
      const entered = missing.map((name) => [name, values[name]?.trim() ?? ''] as const);
      for (const [p0, value] of entered) {
        if (value === '') return t('请填写「{p0}」', { p0 });
        // Breaks at either end are already trimmed away; this stops only those inside the value.
        if (/[\r\n]/.test(value)) return t('「{p0}」不能包含换行', { p0 });
      }
      // Reached only when every value has passed, so a refused form changes no variable.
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
  // Makes jq.exe and jq the same program for the lookup, for the list of common ones and for the
  // text.
  const name = requirement.name.replace(/\.exe$/i, '');
  if (services.hasCommand(name)) return { state: 'ok' };
  // Undefined for a program outside the list or a platform without an installer; both get the
  // general advice, since a command's name needn't be its package's name.
  const command = common.has(name) ? installers[services.platform]?.(name) : undefined;
  return asked(services, requirement, {
    why: t('这一步要用程序 {name}，这台电脑上还没有。', { name }),
    where: command
      ? t('请在终端里运行 {command}，装好后点「重新检查并继续」。', { command })
      : t('请先安装 {name}，再点「重新检查并继续」。', { name }),
  });
}

async function checkDataSource(
  services: DependencyServices,
  requirement: Of<'data_source'>,
): Promise<RequirementCheck> {
  const { id: name } = requirement;
  // Without the method the call gives undefined, which becomes 'ready'. A rejected call isn't
  // caught here and reaches the caller.
  const state = (await services.dataSourceState?.(name)) ?? 'ready';
  if (state === 'ready') return { state: 'ok' };
  return asked(
    services,
    requirement,
    state === 'missing'
      ? {
          why: t('这一步要读数据源「{name}」，「企业数据」里还没有它。', { name }),
          where: t('到「企业数据」里添加后，再点「重新检查并继续」。'),
        }
      : {
          why: t('这一步要读数据源「{name}」，这个账号没有它的权限。', { name }),
          where: t('请主账号在「企业数据 → 数据源权限」里开通后，再点「重新检查并继续」。'),
        },
  );
}

function checkCustomerInput(services: DependencyServices, requirement: Of<'customer_input'>): RequirementCheck {
  const { customerInputs } = services;
  const { items } = requirement;
  const answers = customerInputs?.get();
  // An empty answer still has its key, so it isn't asked for again. One open item is enough to ask
  // for the whole list; an empty list is 'ok'.
  if (!customerInputs || !answers || items.every((item) => Object.hasOwn(answers, item))) return { state: 'ok' };
  const about = {
    why: t('方案写明这一步要客户提供这些资料，系统查不到，不能替你假设。'),
    where: t('有的直接填写（文件可以填本机路径）；没有的留空，这一步会如实按「客户未提供」处理。'),
  };
  // Items are free text, so the inputs are named by position: the second item is i1, and `apply`
  // finds its value by the same index. Both must use the same order.
  return asked(services, requirement, about, {
    fields: items.map((label, at) => ({ key: `i${at}`, label, secret: false, required: false })),
    // Blank inputs are stored as '' instead of being left out. That key is what makes the next
    // check pass.
    async apply(values) {
      customerInputs.set(Object.fromEntries(items.map((item, at) => [item, values[`i${at}`]?.trim() ?? ''])));
      return undefined;
    },
  });
}
