// How much AI employees may do unasked where a conversation doesn't say otherwise: the account's last choice, as
// far as the company allows it. The rule engine follows it from the start, through every change and account switch.

import type { AccountScope } from '../accounts/accountScope.ts';
import { type CompanyRules, noCompany } from '../accounts/companyRules.ts';
import {
  latestAutomationChoice,
  readAutomationChoiceFiles,
  saveAutomationChoice,
} from '../runtime/automationChoice.ts';
import { bus, EVENT } from './bridges/modeChanges.ts';
import { allowedModes, levelWithin, modeRefusal, modeWithin } from './companyModes.ts';
import {
  type AutomationLevel,
  automationOfMode,
  type ConversationMode,
  isAutomationLevel,
  isConversationMode,
  modeOfAutomation,
} from './modes.ts';
import type { ApprovalEngine } from './ruleEngine.ts';

/**
 * Counts only while no choice is saved and the company names no valid usual mode.
 */
const INITIAL_MODE: ConversationMode = 'expert';

/**
 * Keeps no choice in memory: mode() and level() read the files and the company's decision at each
 * call. The engine holds a copy of the level, so whatever changes the result has to push it there
 * again.
 */
export class ChosenMode {
  readonly #scope: Pick<AccountScope, 'privateRoot' | 'onAccountKeyChange'>;
  readonly #engine: Pick<ApprovalEngine, 'setAutomationLevel'>;
  readonly #company: Pick<CompanyRules, 'decisionOn' | 'onChange'>;
  /**
   * What both subscriptions gave back; until these are called, account and company changes go on
   * setting the engine's level.
   */
  readonly #stopListening: readonly (() => void)[];

  constructor(
    scope: Pick<AccountScope, 'privateRoot' | 'onAccountKeyChange'>,
    engine: Pick<ApprovalEngine, 'setAutomationLevel'>,
    company: Pick<CompanyRules, 'decisionOn' | 'onChange'> = noCompany,
  ) {
    this.#scope = scope;
    this.#engine = engine;
    this.#company = company;
    // Calls level(), which needs the scope and company fields, so those are set before anything
    // can call this.
    const follow = () => engine.setAutomationLevel(this.level());
    this.#stopListening = [scope.onAccountKeyChange(follow), company.onChange(follow)];
    // The listeners run only on later changes; this gives the engine its first level.
    follow();
  }

  [Symbol.dispose](): void {
    for (const stop of this.#stopListening) stop();
  }

  mode(): ConversationMode {
    const choice = this.#lastChoice();
    // The newest choice may be a level instead of a mode. It is then translated: "rule-based"
    // gives "craft".
    return modeWithin(this.#allowed(), isConversationMode(choice) ? choice : modeOfAutomation(this.level()));
  }

  level(): AutomationLevel {
    const choice = this.#lastChoice();
    // Text that is neither a level nor a known mode also goes to automationOfMode, which has to
    // give a cautious level for it: "autopilot" ends as "strict".
    return levelWithin(this.#allowed(), isAutomationLevel(choice) ? choice : automationOfMode(choice));
  }

  /** Fails when the company doesn't allow it. */
  setMode(mode: ConversationMode): void {
    if (!this.#allowed().includes(mode)) throw modeRefusal(this.#company.decisionOn('permissionMode').policy);
    this.#choose('mode', mode);
  }

  /** Fails when the company doesn't allow it. */
  setLevel(level: AutomationLevel): void {
    // A level is allowed if the limit leaves it unchanged. Where only "ask" and "craft" are
    // allowed, "full-auto" comes back lower and is refused.
    if (levelWithin(this.#allowed(), level) !== level) {
      throw modeRefusal(this.#company.decisionOn('permissionMode').policy);
    }
    this.#choose('level', level);
  }

  #allowed(): readonly ConversationMode[] {
    return allowedModes(this.#company.decisionOn('permissionMode'));
  }

  #lastChoice(): string {
    const { usual } = this.#company.decisionOn('permissionMode');
    // The company's usual mode is only a starting point: any saved choice goes before it, though
    // still within what is allowed.
    const initial = isConversationMode(usual) ? usual : INITIAL_MODE;
    return latestAutomationChoice(readAutomationChoiceFiles(this.#scope.privateRoot())) ?? initial;
  }

  #choose(kind: 'mode' | 'level', value: string): void {
    // Saving has to come first, because level() and mode() below read the choice back from the
    // files; in another order the engine and the listeners would get the previous one.
    saveAutomationChoice(this.#scope.privateRoot(), kind, value);
    this.#engine.setAutomationLevel(this.level());
    bus.emit(EVENT, this.mode());
  }
}
