// A turn under way, with all that belongs to it. What stays from turn to turn of a session is the employee.

import type { Connectors } from '../connectors/connectors.ts';
import type { TurnFrame } from '../contract.ts';
import type { AgentHome } from '../home/agentHome.ts';
import type { Session } from '../memory/session.ts';
import type { WantedModel } from '../model/endpoint.ts';
import type { Desk } from './desk.ts';

export interface Employee {
  readonly sessionId: string;
  readonly session: Session;
  /** A digest of what was last read or written in this session, by path. */
  readonly knownFiles: Map<string, string>;
  readonly connectors: Connectors;
  /** The agent's home folder. */
  readonly home: string;
  /** The working folder. */
  readonly folder: string;
  readonly model: WantedModel;
  /** Instructions for this employee. */
  readonly role: string;
  /** The name of the combination whose models advise this one. */
  readonly combination?: string | undefined;
  /** Absent: all of them. */
  readonly toolsets?: readonly string[] | undefined;
  /** Where it tells others of its team what it found out. */
  readonly board?: string | undefined;
}

export interface RunningTurn {
  readonly id: string;
  readonly frame: TurnFrame;
  readonly employee: Employee;
  readonly home: AgentHome;
  readonly desk: Desk;
}
