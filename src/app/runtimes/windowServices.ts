// Small services behind the window: its keys, the search for places, saved prompts, and what the vendor has to tell.

import { getRestrictedBrand } from '../../base/brand/current.ts';
import { text } from '../../base/loose.ts';
import { codeVersion } from '../../base/places/resources.ts';
import { broadcast, send } from '../../bridge/pushes.ts';
import { mainSiteUrl } from '../../core/accounts/cloudAddresses.ts';
import { Announcements } from '../../features/announcements/announcements.ts';
import { CommandPalette } from '../../features/command-palette/commandPalette.ts';
import { registerCommandPalette } from '../../features/command-palette/register.ts';
import { KeymapStore } from '../../features/keymap/keymapStore.ts';
import { OnboardingManager } from '../../features/onboarding/onboarding.ts';
import { registerOnboarding } from '../../features/onboarding/register.ts';
import { PromptFavorites } from '../../features/prompts/favorites.ts';
import { registerPromptFavorites } from '../../features/prompts/register.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** The start has enough to do. */
const ANNOUNCEMENTS_AFTER_MS = 15_000;

/**
 * Each service is made here and kept alive by the handlers that use it; nothing is returned, so
 * the window reaches them through commands alone.
 */
export function openWindowServices(needs: RuntimeNeeds): void {
  const { desktop, handlers, scope, settings } = needs;
  const keymap = new KeymapStore({ scope, company: settings.company });
  handlers.handle('KEYMAP_GET', () => keymap.get());
  handlers.handle('KEYMAP_SET', ({ bindings }) => keymap.set(bindings));
  registerCommandPalette(handlers, new CommandPalette());
  registerOnboarding(handlers, new OnboardingManager({ scope, log: desktop.log }));
  registerPromptFavorites(handlers, new PromptFavorites(scope));
  // Comes last and needs no waiting: the handlers are registered at once, and the network is asked
  // only after the delay.
  openAnnouncements(needs);
}

/**
 * There are two ways to the window: a check that finds something broadcasts it through `show`, and
 * a page can ask for what is pending.
 */
function openAnnouncements({ desktop, handlers, scope, settings }: RuntimeNeeds): void {
  const { host, installation, log } = desktop;
  // Address and version are settled once at opening. What was seen is kept under the device's
  // path, not the account's, so another account on this computer shares it.
  const announcements = new Announcements({
    address: `${mainSiteUrl(text(settings.appConfig.auth?.api?.baseUrl))}/announcement.json`,
    fetch: host.system.fetch,
    seenFile: scope.devicePath('announcements-seen.json'),
    version: codeVersion(installation),
    show: (announcement) => broadcast('ANNOUNCEMENT', announcement),
    log,
  });
  // The id comes from a page and may be anything, so it goes through `text` first. `void` drops
  // the result: the page gets no answer to wait for.
  handlers.handle('ANNOUNCEMENT_DISMISS', (id) => void announcements.markSeen(text(id)));
  // A page that opened after the broadcast can ask here. The announcement goes as a push to the
  // asking window alone, and the command itself answers undefined, so pages need to listen in one
  // place only. With nothing pending, no push is sent.
  handlers.handle('ANNOUNCEMENT_REQUEST', (_nothing, from) => {
    const pending = announcements.pending();
    if (pending) send(from, 'ANNOUNCEMENT', pending);
    return undefined;
  });
  // Stands after the handlers on purpose: where the brand rules announcements out, both commands
  // still have an answer, but no check is ever scheduled here.
  if (getRestrictedBrand()?.features.noAds) return;
  // One check per start. `unref` keeps the timer from holding the process open if it is to end
  // within the 15 seconds.
  setTimeout(() => void announcements.check(), ANNOUNCEMENTS_AFTER_MS).unref();
}
