// What agents that work together left each other, oldest first, the newest ten thousand. The file follows the account in use.

import { randomUUID } from 'node:crypto';
import { type Loose, list } from '../../base/loose.ts';
import { AccountFile } from '../accounts/accountFile.ts';
import type { AccountScope } from '../accounts/accountScope.ts';

const MAX_MESSAGES = 10_000;

export interface NewMessage {
  readonly fromAgentId: string;
  /** Absent: it is for all others. */
  readonly toAgentId?: string;
  readonly collabId?: string | undefined;
  readonly type: string;
  readonly payload: unknown;
  readonly refContext?: Loose;
}

export interface AgentMessage extends NewMessage {
  readonly id: string;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly acknowledged: boolean;
}

export class AgentMessages {
  readonly #file: AccountFile<readonly AgentMessage[]>;
  /** They wait for the file to be there again. */
  #unsaved: readonly AgentMessage[] = [];

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'agent-messages.json', (stored) => list(stored) as readonly AgentMessage[]);
  }

  all(): readonly AgentMessage[] {
    return [...this.#file.read(), ...this.#unsaved].slice(-MAX_MESSAGES);
  }

  /** Never fails: a message that can't be saved goes along with the next one. */
  add(sent: NewMessage, onFailure: (error: unknown, count: number) => void): AgentMessage {
    const message = { ...sent, id: `msg_${randomUUID()}`, timestamp: Date.now(), acknowledged: false };
    this.#unsaved = [...this.#unsaved, message].slice(-MAX_MESSAGES);
    try {
      this.#file.write(this.all());
      this.#unsaved = [];
    } catch (error) {
      onFailure(error, this.all().length);
    }
    return message;
  }
}
