// The brand's name, picture and colours, as the main process hands them to each window.

import { quorvane } from './bridge.ts';

const { display, names, logo256Url, theme } = quorvane.brandIdentity ?? {};

export const productName = names?.productName ?? 'Quorvane';
export const logoUrl = logo256Url;
/** Everybody talks with the brand's own models. */
export const hasOwnModels = quorvane.brand?.channel.configured === true;

export function applyBrand(): void {
  document.title = display?.windowTitle ?? productName;
  const { light, dark } = theme ?? {};
  if (light?.brand && dark?.brand) {
    document.documentElement.style.setProperty('--brand', `light-dark(${light.brand}, ${dark.brand})`);
  }
}
