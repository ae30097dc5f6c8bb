// What pages ask of the search for commands.

import { text } from '../../base/loose.ts';
import type { HandlerRegistry } from '../../bridge/handlers.ts';
import type { CommandPalette } from './commandPalette.ts';

const MODULE = 'command-palette';

/**
 * Both requests are bound to the module's name, so they are refused together where a distribution
 * leaves it out.
 */
export function registerCommandPalette(
  { handleGated }: Pick<HandlerRegistry, 'handleGated'>,
  palette: CommandPalette,
): void {
  handleGated('COMMAND_SEARCH', MODULE, (query) => palette.search(text(query)));
  handleGated('COMMAND_EXECUTE', MODULE, ({ id }) => {
    const action = palette.execute(text(id));
    // An unknown command gives an empty answer, not an error.
    return action === undefined ? {} : { action };
  });
}
