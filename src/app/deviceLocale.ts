// The language that this device last showed, for what people see before their account's settings are read.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../base/files/atomicWrite.ts';
import { record } from '../base/loose.ts';
import type { UiLocale } from '../base/texts/uiLocale.ts';

const fileIn = (deviceRoot: string) => join(deviceRoot, 'device-locale.json');

export interface DeviceLocale {
  readonly locale?: unknown;
  /** Picked on the sign-in page, by somebody who hadn't signed in yet. */
  readonly isForNextUser?: unknown;
}

export function readDeviceLocale(deviceRoot: string): DeviceLocale {
  try {
    return record(JSON.parse(readFileSync(fileIn(deviceRoot), 'utf8')));
  } catch {
    return {}; // the system's language decides
  }
}

export function writeDeviceLocale(deviceRoot: string, locale: UiLocale, isForNextUser?: true): void {
  try {
    writeJsonAtomic(fileIn(deviceRoot), { locale, isForNextUser });
  } catch {} // then the next splash speaks the system's language
}
