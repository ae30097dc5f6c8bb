// The script of the main window: gives the pages the object `quorvane`, their only way to the main process. The host runs
// it before any script of the page, at every load, with `link` in scope.

import { BRAND_ARG_PREFIX, BRAND_IDENTITY_ARG_PREFIX } from '../../base/brand/identity.ts';
import type { Link } from '../../host/index.ts';
import { IPC_CHANNELS } from '../channels/index.ts';
import { bridgeMethods } from '../methods/index.ts';
import { bridgeMethodsOf } from './bridgeObject.ts';
import { registerBridgeTexts } from './dictionaries.ts';
import { exposeInMainWorld } from './expose.ts';
import { createInvoke } from './invoke.ts';
import { argumentAfter, BOOT_LOCALE_ARG_PREFIX, decodeArg } from './launchArguments.ts';
import { createListener } from './listen.ts';
import { dispatchToMainWorld } from './pageEvents.ts';
import { pageLocale } from './pageLocale.ts';
import { installDesktopPetPrivacyObserver } from './passwordWatch.ts';
import { createSpendGate } from './spendGate.ts';

declare const link: Link;

registerBridgeTexts();
const currentLocale = () => pageLocale(link.args);
const invoke = createInvoke(link, currentLocale);
const { setConfirm, spendGate } = createSpendGate(link, currentLocale);
const listen = (channel: string) => createListener(link, channel);

listen(IPC_CHANNELS.AUTH_IDENTITY_REFRESHED)(() => {
  dispatchToMainWorld('quorvane-identity-refreshed');
  dispatchToMainWorld('quorvane-auth-changed');
});
listen(IPC_CHANNELS.AUTH_SESSION_EVICTED)((eviction) => {
  dispatchToMainWorld('quorvane-session-evicted', eviction ?? null);
  dispatchToMainWorld('quorvane-auth-changed');
});

const locals = {
  brand: decodeArg(link.args, BRAND_ARG_PREFIX),
  brandIdentity: decodeArg(link.args, BRAND_IDENTITY_ARG_PREFIX),
  bootLocale: argumentAfter(link.args, BOOT_LOCALE_ARG_PREFIX),
  billingSetSpendConfirm: setConfirm,
  /** Empty for a file without a path, such as a pasted picture. */
  getPathForFile: (file: File) => link.pathOf(file).catch(() => ''),
};
exposeInMainWorld('quorvane', bridgeMethodsOf(bridgeMethods, { invoke, send: link.send, spendGate, listen, locals }));
installDesktopPetPrivacyObserver((inPasswordField) => invoke(IPC_CHANNELS.DESKTOP_PET_SET_PRIVACY, inPasswordField));
