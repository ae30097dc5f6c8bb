// How much AI employees may do unasked where a conversation doesn't say otherwise: the account's last choice. The rule
// engine follows it from the start, through every change and account switch.

import type { AccountScope } from '../accounts/accountScope.ts';
import {
  latestAutomationChoice,
  readAutomationChoiceFiles,
  saveAutomationChoice,
} from '../runtime/automationChoice.ts';
import {
  type AutomationLevel,
  automationOfMode,
  type ConversationMode,
  isAutomationLevel,
  isConversationMode,
  modeOfAutomation,
} from './modes.ts';
import type { ApprovalEngine } from './ruleEngine.ts';

const INITIAL_MODE: ConversationMode = 'expert';

export class ChosenMode {
  readonly #scope: Pick<AccountScope, 'privateRoot' | 'onAccountKeyChange'>;
  readonly #engine: Pick<ApprovalEngine, 'setAutomationLevel'>;
  readonly #stopListening: () => void;

  constructor(
    scope: Pick<AccountScope, 'privateRoot' | 'onAccountKeyChange'>,
    engine: Pick<ApprovalEngine, 'setAutomationLevel'>,
  ) {
    this.#scope = scope;
    this.#engine = engine;
    const follow = () => engine.setAutomationLevel(this.level());
    this.#stopListening = scope.onAccountKeyChange(follow);
    follow();
  }

  [Symbol.dispose](): void {
    this.#stopListening();
  }

  mode(): ConversationMode {
    const choice = this.#lastChoice();
    return isConversationMode(choice) ? choice : modeOfAutomation(this.level());
  }

  level(): AutomationLevel {
    const choice = this.#lastChoice();
    return isAutomationLevel(choice) ? choice : automationOfMode(choice);
  }

  setMode(mode: ConversationMode): void {
    this.#choose('mode', mode);
  }

  setLevel(level: AutomationLevel): void {
    this.#choose('level', level);
  }

  #lastChoice(): string {
    return latestAutomationChoice(readAutomationChoiceFiles(this.#scope.privateRoot())) ?? INITIAL_MODE;
  }

  #choose(kind: 'mode' | 'level', value: string): void {
    saveAutomationChoice(this.#scope.privateRoot(), kind, value);
    this.#engine.setAutomationLevel(this.level());
  }
}
