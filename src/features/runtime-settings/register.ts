// Answers what pages ask about settings that the agent's runtime reads: a file for each group of commands.

import type { Registrar } from '../../bridge/handlers.ts';
import { registerAuxiliary } from './auxiliary.ts';
import { CommandDoor, type CommandDoorNeeds } from './commandDoor.ts';
import { type ConnectorCommandNeeds, registerConnectorCommands } from './connectors.ts';
import { type CredentialCommandNeeds, registerCredentials } from './credentials.ts';
import { registerDatabasePython } from './databasePython.ts';
import { type EmailCommandNeeds, registerEmailCommands } from './email.ts';
import { type MaterialCommandNeeds, registerMaterialTable } from './materials.ts';
import { type PlatformCommandNeeds, registerPlatforms } from './platforms.ts';
import { registerSpeech, type SpeechCommandNeeds } from './speech.ts';
import { registerWhatsapp } from './whatsapp.ts';

/** What each group of commands gets. */
export interface CommandNeeds extends CommandDoorNeeds {
  /**
   * One instance serves all groups, so they share the same checks for sign-in and readiness.
   */
  readonly door: CommandDoor;
}

/**
 * What the caller has to bring: the needs of the groups joined together, without the door, which
 * is made during registration.
 */
export type RuntimeSettingsNeeds = Omit<
  ConnectorCommandNeeds &
    CredentialCommandNeeds &
    EmailCommandNeeds &
    MaterialCommandNeeds &
    PlatformCommandNeeds &
    SpeechCommandNeeds,
  'door'
>;

export function registerYelvoApiHandlers(registrar: Registrar, given: RuntimeSettingsNeeds): void {
  // The door is built from the same needs that the groups get. It stands after the spread, so it
  // would win over a door that came along in the given object. Build it once here: a group that
  // made its own would no longer share it with the others.
  const needs = { ...given, door: new CommandDoor(given) };
  registerConnectorCommands(registrar, needs);
  registerEmailCommands(registrar, needs);
  registerDatabasePython(registrar, needs);
  registerMaterialTable(registrar, needs);
  registerSpeech(registrar, needs);
  registerCredentials(registrar, needs);
  registerAuxiliary(registrar, needs);
  registerPlatforms(registrar, needs);
  registerWhatsapp(registrar, needs);
}
