// All that people can open, and the few of it that somebody means. What was chosen before comes first; that is forgotten
// with the application.

import { getRestrictedBrand } from '../../base/brand/current.ts';
import { localeForms, t } from '../../base/texts/translate.ts';
import type { PaletteCommand } from '../../bridge/requests/commandPalette.ts';
import { CONNECTION_PLACE, type Place, placeAt, places } from '../../bridge/vocabulary/places.ts';

const MAX_FOUND = 10;
const MAX_HISTORY = 20;

export interface Command extends PaletteCommand {
  /** What people call it besides. */
  readonly keywords?: readonly string[];
}

export class CommandPalette {
  readonly #registered = new Map<string, Command>();
  /** Ids, the newest first. */
  #history: readonly string[] = [];

  /** Adds it, or puts it in the place of the one with its id. */
  register(command: Command): void {
    this.#registered.set(command.id, command);
  }

  /** In the language of the moment. */
  listAll(): readonly Command[] {
    const all = new Map([...placeCommands().map((command) => [command.id, command] as const), ...this.#registered]);
    return [...all.values()];
  }

  search(query: string): readonly PaletteCommand[] {
    const wanted = query.trim().toLowerCase();
    const all = this.listAll();
    if (wanted === '') return all.slice(0, MAX_FOUND).map(shown);
    const found = all.filter(
      ({ id, label, description = '', keywords = [] }) =>
        [label, description, ...keywords].some((text) => text.toLowerCase().includes(wanted)) ||
        id.includes(query.trim()),
    );
    const [chosenBefore, others] = [true, false].map((isKnown) =>
      found.filter(({ id }) => this.#history.includes(id) === isKnown),
    );
    return [...(chosenBefore ?? []), ...(others ?? [])].slice(0, MAX_FOUND).map(shown);
  }

  /** Its action, for the window to perform. */
  execute(id: string): string | undefined {
    const command = this.listAll().find((one) => one.id === id);
    if (command) this.#history = [id, ...this.#history.filter((other) => other !== id)].slice(0, MAX_HISTORY);
    return command?.action;
  }
}

const shown = ({ keywords, ...command }: Command): PaletteCommand => command;

/** Every place that can be opened. */
const placeCommands = (): readonly Command[] =>
  places
    .filter(
      ({ address }) => placeAt(address) && (address !== CONNECTION_PLACE || getRestrictedBrand()?.channel.apiPrefix),
    )
    .map(({ address, name, within, furtherNames = [], spoken = [] }: Place) => {
      const around = within && placeAt(within);
      return {
        id: address,
        label: t(name),
        ...(around && { description: t(around.name) }),
        keywords: [...localeForms(name), ...furtherNames, ...spoken],
        action: address,
      };
    });
