// The keys that people chose for what they do in the window. What the company decides stands above them. Two actions never
// have the same keys: a change that would make it so is refused, and where a file or a policy does, the usual keys come back.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { audit } from '../../base/log/auditTrail.ts';
import { type Loose, record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { KeyBinding, Keymap } from '../../bridge/requests/keymap.ts';
import {
  isKeyAction,
  KEY_ACTION_NAMES,
  KEYMAP_ACTIONS,
  type KeyAction,
  type KeyActionName,
} from '../../bridge/vocabulary/keys.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { CompanyRules } from '../../core/accounts/companyRules.ts';
import { parseKeys, portable, validateBinding } from './keySyntax.ts';

/**
 * Bounds the work for one call before its entries are looked at.
 */
const MAX_UPDATES = 2 * KEY_ACTION_NAMES.length;
/**
 * Cuts an unknown action's name, which comes from the caller, before it is put into a message.
 */
const MAX_SHOWN = 40;

/** Empty where no key stands for the action. */
type Chosen = ReadonlyMap<KeyActionName, string>;

export interface KeymapStoreNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly company: Pick<CompanyRules, 'decisionOn'>;
  readonly platform?: NodeJS.Platform;
}

export class KeymapStore {
  /**
   * Holds the overrides as they were stored. #readable checks them at each use, so a bad entry
   * doesn't spoil the others.
   */
  readonly #file: AccountFile<{ readonly version: 1; readonly overrides: Loose }>;
  readonly #company: KeymapStoreNeeds['company'];
  readonly #platform: NodeJS.Platform;

  constructor({ scope, company, platform = process.platform }: KeymapStoreNeeds) {
    this.#file = new AccountFile(scope, 'keymap.json', (stored) => ({
      version: 1,
      overrides: record(record(stored).overrides),
    }));
    this.#company = company;
    this.#platform = platform;
  }

  /**
   * Resolves conflicts in two rounds without touching the file. First the actions in conflict lose
   * their chosen keys and fall back to the usual ones; those still in conflict then get none. If
   * newConversation is forced to Ctrl+K, commandPalette, whose usual key that is, gains nothing
   * from the first round and ends empty.
   */
  get(): Keymap {
    const forced = this.#forced();
    // Forced keys come last, so they replace what was chosen for the same action.
    let chosen = new Map([...this.#chosen(), ...forced]);
    let bindings = this.#compose(chosen);
    // Reads `bindings` when it is called, so the second call sees the result of the first round.
    // Forced actions are left out: it is the others that give way.
    const inConflict = () => conflictsIn(bindings).flatMap(([, actions]) => actions.filter((one) => !forced.has(one)));
    for (const action of inConflict()) chosen.delete(action);
    bindings = this.#compose(chosen);
    chosen = new Map([...chosen, ...inConflict().map((action) => [action, ''] as const)]);
    return { bindings: this.#compose(chosen) };
  }

  /** Fails with all that is wrong, one sentence a line, and then changes nothing. */
  set(updates: unknown): Keymap {
    if (!Array.isArray(updates)) throw refused(t('快捷键数据格式不正确'));
    if (updates.length > MAX_UPDATES) throw refused(t('快捷键条目过多'));
    const forced = this.#forced();
    // Changes go into this copy, and nothing is saved until the checks below have passed.
    const chosen = new Map(this.#chosen());
    // Taken from get(), so a fixed action is compared with the keys that are shown for it.
    const current = new Map(this.get().bindings.map(({ action, keys }) => [action, keys]));
    const problems: string[] = [];
    const locked: KeyActionName[] = [];
    for (const { action, keys: given } of updates.map(record)) {
      if (!isKeyAction(action)) {
        problems.push(t('未知动作：{p0}', { p0: String(action).slice(0, MAX_SHOWN) }));
        continue;
      }
      try {
        const keys = this.#read(action, given);
        // For a fixed action the same keys are let through, so a whole list can be sent back
        // unchanged; only different ones count as an attempt to change it.
        if (forced.has(action) || this.#isLocked(action)) {
          if (keys !== current.get(action)) locked.push(action);
        } else if (keys === this.#usual(action)) chosen.delete(action);
        else chosen.set(action, keys);
      } catch (error) {
        problems.push(`${nameOf(action)}: ${messageOf(error)}`);
      }
    }
    // Comes before the other problems, so the policy's refusal is thrown alone and with its own
    // code.
    if (locked.length > 0) this.#refuseLocked(locked);
    // Conflicts are looked for after all updates are in, so two actions can swap their keys in one
    // call.
    const bindings = this.#compose(new Map([...chosen, ...forced]));
    for (const [p0, actions] of conflictsIn(bindings)) {
      problems.push(t('{p0} 同时绑定给了 {p1}', { p0, p1: namesOf(actions) }));
    }
    if (problems.length > 0) throw refused(problems.join('\n'));
    // Forced keys aren't written. A choice made earlier for a now forced action stays in the file
    // and applies again when the policy ends. Stored entries that couldn't be read are gone after
    // this.
    this.#write(chosen);
    return { bindings };
  }

  /**
   * Gives one binding for each known action. An empty text in `chosen` means no key and has to
   * stay, which is why only a missing entry falls back to the usual keys.
   */
  #compose(chosen: Chosen): readonly KeyBinding[] {
    return KEY_ACTION_NAMES.map((action) => {
      const { inMessageBox }: KeyAction = KEYMAP_ACTIONS[action];
      const defaultKeys = this.#usual(action);
      return {
        action,
        keys: chosen.get(action) ?? defaultKeys,
        defaultKeys,
        scope: inMessageBox ? 'input' : 'global',
        ...(this.#isLocked(action) && { isFixed: true }),
      };
    });
  }

  /**
   * Goes through the same parser as chosen keys, so the two can be compared as text.
   */
  #usual(action: KeyActionName): string {
    return parseKeys(KEYMAP_ACTIONS[action].keys, this.#platform)?.keys ?? '';
  }

  /** Always written the same way; fails when the action can't have these keys. */
  #read(action: KeyActionName, given: unknown): string {
    if (typeof given !== 'string') throw refused(t('{p0} 的键位必须是文本', { p0: nameOf(action) }));
    const parsed = parseKeys(given, this.#platform);
    const problem = validateBinding(action, parsed, this.#platform);
    if (problem) throw refused(problem);
    return parsed?.keys ?? '';
  }

  /** What can't be read counts as not chosen. */
  #readable(chosen: Loose): Chosen {
    return new Map(
      KEY_ACTION_NAMES.flatMap((action) => {
        // Goes by the known actions, so other names in the file are ignored, and inherited
        // properties don't count as choices.
        if (!Object.hasOwn(chosen, action)) return [];
        try {
          return [[action, this.#read(action, chosen[action])] as const];
        } catch {
          return [];
        }
      }),
    );
  }

  #chosen(): Chosen {
    return this.#readable(this.#file.read().overrides);
  }

  #forced(): Chosen {
    // Asked anew at each call, so a changed policy counts from the next get() or set().
    const decided = KEY_ACTION_NAMES.map((action) => [action, this.#company.decisionOn(`keymap.${action}`).value]);
    return this.#readable(Object.fromEntries(decided.filter(([, value]) => typeof value === 'string')));
  }

  #isLocked(action: KeyActionName): boolean {
    const decisions = (['keymap', `keymap.${action}`] as const).map((name) => this.#company.decisionOn(name));
    // A text as value locks the action even if it can't be read as keys. #forced then leaves it
    // out, and the action keeps its chosen or usual keys but can't be changed.
    return decisions.some(({ locked, value }) => locked === true || typeof value === 'string');
  }

  #refuseLocked(actions: readonly KeyActionName[]): never {
    const subject = actions.join(', ');
    // Recorded before the throw, so a refused attempt leaves a trace.
    audit({ actor: 'user', action: 'keymap.change', subject, result: 'deny', source: 'requirements' });
    const message = t('这些快捷键由企业策略管理，不能在本机修改：{p0}', { p0: namesOf(actions) });
    throw new CodedError('GOVERNANCE_LOCKED', message);
  }

  #write(chosen: Chosen): void {
    // On Linux "Ctrl+J" is stored as "Mod+J", which a Mac reads as "Cmd+J".
    const overrides = [...chosen].map(([action, keys]) => [action, portable(keys, this.#platform)]);
    this.#file.write({ version: 1, overrides: Object.fromEntries(overrides) });
  }
}

/** The keys that stand for several actions. */
function conflictsIn(bindings: readonly KeyBinding[]): [keys: string, actions: readonly KeyActionName[]][] {
  // Works on the text of the keys, which is spelled one way by then. The empty text is no
  // conflict, since several actions may be without a key.
  const byKeys = Map.groupBy(bindings, ({ keys }) => keys);
  return [...byKeys].flatMap(([keys, same]) =>
    keys !== '' && same.length > 1 ? [[keys, same.map(({ action }) => action)]] : [],
  );
}

const nameOf = (action: KeyActionName): string => t(KEYMAP_ACTIONS[action].name);
const namesOf = (actions: readonly KeyActionName[]): string => actions.map(nameOf).join(t('、'));
const refused = (sentence: string) => new CodedError('INVALID_KEYS', sentence);
