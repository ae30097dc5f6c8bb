// The small branded picture that people see while the application starts. Closing it twice is harmless.

import { readFileSync } from 'node:fs';
import { brandAssetPath, brandDisplay } from '../base/brand/current.ts';
import { getLocale, t } from '../base/texts/translate.ts';
import type { Window } from '../host/index.ts';
import type { Desktop } from './desktop.ts';

const SIZE = 320;

/**
 * Text between percent signs is a marker that brandSplashHtml fills in. The title's marker stands
 * here twice, so each occurrence has to be replaced.
 */
const template = `<!doctype html><html lang="%SPLASH_LANGUAGE%"><meta charset="utf-8"><title>%SPLASH_TITLE%</title>
<style>
  :root { color-scheme: light dark; font-family: system-ui, sans-serif; }
  body { margin: 0; height: 100vh; display: grid; place-content: center; justify-items: center; gap: 10px;
    background: light-dark(#fff, #1b1d21); color: light-dark(#1d2129, #e8eaed); cursor: default; user-select: none; }
  div { font-size: 56px; line-height: 1; animation: breathe 1.8s ease-in-out infinite; }
  h1 { font-size: 20px; margin: 8px 0 0; } p { font-size: 13px; margin: 0; opacity: .65; }
  @keyframes breathe { 50% { opacity: .55; transform: scale(.96); } }
  @media (prefers-reduced-motion: reduce) { div { animation: none; } }
</style>
<div aria-hidden="true">%SPLASH_GLYPH%</div><h1 dir="auto">%SPLASH_TITLE%</h1><p dir="auto">%SPLASH_SUBTITLE%</p>`;

let splash: Window | undefined;
/**
 * Closing may be asked for while the window is still opening and there is nothing to close yet.
 * This flag keeps that wish until createSplashWindow can act on it.
 */
let isWanted = false;

export async function createSplashWindow({ host, log }: Pick<Desktop, 'host' | 'log'>): Promise<void> {
  isWanted = true;
  try {
    splash = await host.open({ html: brandSplashHtml(template) }, { bounds: { width: SIZE, height: SIZE } });
    // closeSplashWindow ran during the wait and found no window, so it is called again now that
    // there is one.
    if (!isWanted) closeSplashWindow();
  } catch (error) {
    // The start goes on without a splash.
    log.warn('startup', '启动动画加载失败', error);
  }
}

export function closeSplashWindow(): void {
  isWanted = false;
  splash?.close().catch(() => {}); // it is gone already
  // Forgotten at once, without waiting for the window to close, so a second call finds nothing to
  // do.
  splash = undefined;
}

/** A text as it stands in HTML. */
export const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/**
 * Fills the markers in a single pass, so a brand text that itself looks like a marker stays as it
 * is. For the glyph, the brand's own comes first, then its picture, then the title's first
 * character, taken by code point so that an emoji isn't cut in half.
 */
export function brandSplashHtml(page: string): string {
  const { splashTitle, splashSubtitle, splashGlyph } = brandDisplay();
  const texts: Readonly<Record<string, string>> = {
    '%SPLASH_LANGUAGE%': getLocale(),
    '%SPLASH_GLYPH%': splashGlyph ? escaped(splashGlyph) : (brandIcon() ?? escaped([...splashTitle][0] ?? '')),
    '%SPLASH_TITLE%': escaped(splashTitle),
    '%SPLASH_SUBTITLE%': splashSubtitle ? escaped(t(splashSubtitle)) : '',
  };
  // A function gives the replacement, since in a string "$&" and the like would have a meaning of
  // their own. An unknown marker stays in the page.
  return page.replace(/%SPLASH_[A-Z]+%/g, (marker) => texts[marker] ?? marker);
}

/**
 * Gives finished HTML that must not be escaped. The picture is embedded, so the page needs no file
 * or server.
 */
function brandIcon(): string | undefined {
  try {
    const picture = readFileSync(brandAssetPath('logo-256.png')).toString('base64');
    return `<img src="data:image/png;base64,${picture}" width="64" height="64" style="object-fit: contain" alt="">`;
  } catch {
    // A brand without this picture is normal: the caller goes on to the title's first character.
    return undefined;
  }
}
