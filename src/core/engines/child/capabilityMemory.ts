// What each agent program last declared in this run of the application. A program that was replaced has to declare anew.

import { statSync } from 'node:fs';
import type { AgentLaunch } from '../launch/forms.ts';

const declared = new Map<string, readonly string[]>();

function fingerprint({ exe, argsPrefix }: AgentLaunch): string {
  const { mtimeMs, size } = statSync(exe, { throwIfNoEntry: false }) ?? {};
  return JSON.stringify([exe, argsPrefix, mtimeMs, size]);
}

export const rememberCapabilities = (launch: AgentLaunch, names: readonly string[]): void => {
  declared.set(fingerprint(launch), names);
};

export const rememberedCapabilities = (launch: AgentLaunch): readonly string[] | undefined =>
  declared.get(fingerprint(launch));
