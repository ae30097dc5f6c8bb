// What each agent program last declared in this run of the application. A program that was replaced has to declare anew.

import { statSync } from 'node:fs';

const declared = new Map<string, readonly string[]>();

function fingerprint(exe: string): string {
  const { mtimeMs, size } = statSync(exe, { throwIfNoEntry: false }) ?? {};
  return JSON.stringify([exe, mtimeMs, size]);
}

export const rememberCapabilities = (exe: string, names: readonly string[]): void => {
  declared.set(fingerprint(exe), names);
};

export const rememberedCapabilities = (exe: string): readonly string[] | undefined => declared.get(fingerprint(exe));
