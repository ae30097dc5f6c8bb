// The language that the person reads, as the desktop tells it. What the person chose there counts before the system's own.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../src/base/files/atomicWrite.ts';
import { jsonIn, type Loose, record } from '../../src/base/loose.ts';
import { isSupportedLocale, type UiLocale } from '../../src/base/texts/uiLocale.ts';

const FILE = 'language.json';

/** Who decided. */
export type LanguageLayer = 'user' | 'os';

export interface KnownLanguage {
  readonly locale: UiLocale;
  readonly layer: LanguageLayer;
}

/** Nothing as long as nobody has told. */
export function knownLanguage(home: string): KnownLanguage | undefined {
  const { os, user } = toldIn(home);
  if (isSupportedLocale(user)) return { locale: user, layer: 'user' };
  return isSupportedLocale(os) ? { locale: os, layer: 'os' } : undefined;
}

export function noteLanguage(home: string, { layer, locale }: KnownLanguage): void {
  const told = toldIn(home);
  if (told[layer] !== locale) writeJsonAtomic(join(home, FILE), { ...told, [layer]: locale });
}

function toldIn(home: string): Loose {
  try {
    return record(jsonIn(readFileSync(join(home, FILE), 'utf8')));
  } catch {
    return {}; // the desktop tells it again at each start
  }
}
