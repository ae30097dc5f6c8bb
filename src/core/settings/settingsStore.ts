// What holds of all that people can set: what the company decides, else what the person chose, else what is usual. A choice
// is saved before anybody hears of it.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { type AuditEntry, audit } from '../../base/log/auditTrail.ts';
import { t } from '../../base/texts/translate.ts';
import { oneOf } from '../../bridge/payloadChecks.ts';
import type { SettingState } from '../../bridge/requests/settings.ts';
import {
  isSettingName,
  SETTINGS,
  type SettingName,
  type SettingRow,
  type SettingValue,
  valuesOf,
} from '../../bridge/vocabulary/settings.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import type { CompanyRules } from '../accounts/companyRules.ts';
import { type Keeper, settingFiles } from './settingFiles.ts';

export interface SettingsStoreNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'devicePath' | 'onAccountKeyChange'>;
  readonly company: Pick<CompanyRules, 'decisionOn' | 'onChange'>;
  readonly environment?: NodeJS.ProcessEnv;
}

/**
 * Words for on and off in an environment variable. Any other word is kept as text, for settings
 * whose values are strings.
 */
const switchWords: ReadonlyMap<string, boolean> = new Map([
  ['1', true],
  ['true', true],
  ['0', false],
  ['false', false],
]);

/**
 * An unknown name can be of any type and length, so the error message shows at most this many
 * characters of it.
 */
const MAX_SHOWN = 64;

export class SettingsStore {
  readonly #needs: SettingsStoreNeeds;
  readonly #fileOf: (name: SettingName) => Keeper;
  readonly #keepers = new Map<SettingName, Keeper>();
  /**
   * Asked anew on each call of `all`, the one place where remarks are added to a state.
   */
  readonly #remarks = new Map<SettingName, () => string | undefined>();
  readonly #listeners = new Set<() => void>();

  constructor(needs: SettingsStoreNeeds) {
    this.#needs = needs;
    this.#fileOf = settingFiles(needs.scope);
    // Another account means other files, so any value may differ although nobody chose anything.
    needs.scope.onAccountKeyChange(() => this.noteChange());
    needs.company.onChange(() => this.noteChange());
  }

  get<Name extends SettingName>(name: Name): SettingValue<Name> {
    return this.state(name).value;
  }

  state<Name extends SettingName>(name: Name): SettingState<Name> {
    const row: SettingRow = SETTINGS[name];
    const all = valuesOf(SETTINGS[name]) as readonly SettingValue<Name>[];
    const known = (value: unknown) => all.find((one) => one === value);
    // A setting without `whenFixed` is never put to the company, so nothing can lock or narrow it.
    const company = row.whenFixed ? this.#needs.company.decisionOn(name) : {};
    const left = company.allowed ? all.filter((value) => company.allowed?.includes(value)) : all;
    // There must be a value even if the company leaves none. The first one then counts, so the
    // order in `valuesOf` matters: `[true, false]` with nothing allowed gives `[true]`.
    const allowed = left.length > 0 ? left : all.slice(0, 1);

    const decided = known(company.value);
    const inEnvironment = known(this.#inEnvironment(row));
    // In order of precedence. `known` turns whatever isn't one of the setting's values into
    // `undefined`, so a damaged file or a mistyped variable falls through to the next wish.
    const wishes = [decided, inEnvironment, known(this.#keeperOf(name).read()), known(company.usual), known(row.usual)];
    const value =
      wishes.find((wish) => wish !== undefined && allowed.includes(wish)) ?? (allowed[0] as SettingValue<Name>);

    // A lock without a value freezes whatever the wishes give: if the user chose `true` before,
    // `true` stays and is the one value allowed.
    const isLocked = company.locked === true || decided !== undefined;
    if (isLocked || allowed.length < all.length) {
      const fixedBy = { who: 'company', ...(company.policy && { name: company.policy }) } as const;
      return { name, value, allowed: isLocked ? [value] : allowed, fixedBy };
    }
    // Reached only when the company has neither locked nor narrowed the setting, so the variable's
    // value has won above.
    if (inEnvironment !== undefined) {
      return { name, value, allowed: [value], fixedBy: { who: 'environment', name: row.variable } };
    }
    return { name, value, allowed };
  }

  all(): readonly SettingState[] {
    return (Object.keys(SETTINGS) as SettingName[]).map((name) => {
      const remark = this.#remarks.get(name)?.();
      return { ...this.state(name), ...(remark && { remark }) };
    });
  }

  /** Fails when there is no such choice, when it isn't the person's to make, and when it can't be saved. */
  set(name: unknown, value: unknown): SettingState {
    if (!isSettingName(name)) {
      throw new CodedError('UNKNOWN_SETTING', t('没有这个设置：{p0}', { p0: String(name).slice(0, MAX_SHOWN) }));
    }
    const chosen = oneOf(valuesOf(SETTINGS[name]), value);
    this.#refuseWhatIsFixed(name, chosen);
    this.#keeperOf(name).write(chosen);
    // Comes after the write, so a choice that could not be saved is never recorded as `ok`.
    if (!this.#keepers.has(name)) auditChange(name, chosen, { result: 'ok' });
    this.noteChange();
    return this.state(name);
  }

  /** Told after every change, whoever made it. Gives the function that ends it. */
  onChange(listener: () => void): () => void {
    // The wrapper makes each registration distinct: a function registered twice is called twice,
    // and each returned function ends only its own registration.
    const registered = () => listener();
    this.#listeners.add(registered);
    return () => void this.#listeners.delete(registered);
  }

  /** For a setting whose choice lies elsewhere, or takes more than a file; its keeper records changes itself. */
  keepElsewhere(name: SettingName, keeper: Keeper): void {
    this.#keepers.set(name, keeper);
  }

  /** Lets pages say what a setting can't do on this computer. `noteChange` when the answer has changed. */
  explain(name: SettingName, remark: () => string | undefined): void {
    this.#remarks.set(name, remark);
  }

  noteChange(): void {
    // Goes over a copy, so that listeners which register or leave during the round don't alter it.
    for (const listener of [...this.#listeners]) {
      // The choice is already saved by now. A failing listener must neither make `set` fail nor
      // keep the others from hearing.
      try {
        listener();
      } catch (error) {
        process.emitWarning(`A listener for settings failed: ${messageOf(error)}`, 'SettingsWarning');
      }
    }
  }

  /**
   * Looked up at each use, so a keeper given after construction replaces the file from then on.
   */
  #keeperOf(name: SettingName): Keeper {
    return this.#keepers.get(name) ?? this.#fileOf(name);
  }

  #inEnvironment({ variable }: SettingRow): string | boolean | undefined {
    const { environment = process.env } = this.#needs;
    // Spaces and case don't count: `" TRUE "` becomes `true`. A blank variable counts as not set.
    const given = variable && environment[variable]?.trim().toLowerCase();
    return given ? (switchWords.get(given) ?? given) : undefined;
  }

  #refuseWhatIsFixed(name: SettingName, value: SettingValue): void {
    const { allowed, fixedBy } = this.state(name) as SettingState;
    // Where the company leaves several values, the user may pick among them. Once a single one is
    // left every attempt is refused, even one that asks for that very value.
    if (!fixedBy || (allowed.length > 1 && allowed.includes(value))) return;
    if (fixedBy.who === 'environment') {
      throw new CodedError('SET_BY_ENVIRONMENT', t('该设置由环境变量 {name} 决定', { name: fixedBy.name }));
    }
    auditChange(name, value, { result: 'deny', source: 'requirements' });
    // Not empty when this is reached, since the company is asked only about settings that have
    // this text.
    const { whenFixed = '' }: SettingRow = SETTINGS[name];
    throw new CodedError('GOVERNANCE_LOCKED', t(whenFixed));
  }
}

/** "experimental.exec_sandbox" is a change of "experimental" that names the member. */
function auditChange(
  name: SettingName,
  value: SettingValue,
  outcome: Pick<AuditEntry, 'result'> & Partial<AuditEntry>,
) {
  // A name without a dot is filed under `config`: choosing `vi` for `locale` gives the action
  // `config.change` and the subject `locale=vi`.
  const [group = '', member] = name.split('.');
  const [action, subject] = member ? [group, member] : ['config', group];
  audit({ actor: 'user', action: `${action}.change`, subject: `${subject}=${value}`, ...outcome });
}
