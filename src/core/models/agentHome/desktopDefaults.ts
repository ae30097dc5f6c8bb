// Settings that suit the agent better on a desktop than its own defaults. What the user sets stays; where a default of
// the agent itself is replaced, that happens once, so that the user may go back to it.

import { join } from 'node:path';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { readText } from '../../../base/files/sharedFile.ts';
import { list, record } from '../../../base/loose.ts';
import { isSettings, patchAgentConfigText, type Settings } from '../../../base/settingsText/yamlText.ts';
import { readQuorvaneConfigDocument, sectionOf, updateAgentConfig, updateAgentConfigText } from './configFile.ts';

/** Ends before the 30 minutes after which the application gives a turn up. */
export const DESKTOP_RUN_BUDGET_SECONDS = 1500;
export const DESKTOP_MAX_TURNS = 200;
export const DESKTOP_COMPRESSION_THRESHOLD = 0.8;
export const DESKTOP_TOOL_OUTPUT_DEFAULTS = {
  result_size_chars: 40_000,
  turn_budget_chars: 120_000,
  preview_size_chars: 2000,
} as const;
export const TOOL_OUTPUT_MIN_CAP_CHARS = 500;
/** The cap stays below it. */
export const TOOL_OUTPUT_HARD_CAP_CHARS = 50_000;

// The agent's own defaults.
const AGENT_DEFAULT_MAX_TURNS = 500;
const AGENT_DEFAULT_MAX_CONCURRENT_CHILDREN = 3;
const AGENT_LEGACY_COMPRESSION_THRESHOLD = 0.5;

interface Default {
  readonly value: number | boolean;
  /** Whether the user's entry counts as none; it may be absent. */
  readonly isUnset: (entry: unknown) => boolean;
}

const numberIn = (entry: unknown) => (String(entry ?? '').trim() === '' ? Number.NaN : Number(entry));
const isWhole = (entry: unknown) => Number.isInteger(numberIn(entry));
const isPositive = (entry: unknown) => numberIn(entry) > 0;
const isCount = (entry: unknown) => isWhole(entry) && isPositive(entry);
const isShare = (entry: unknown) => isPositive(entry) && numberIn(entry) < 1;

/** How long one run of the agent may take. Like all of these, true when it wrote. */
export function ensureQuorvaneRunBudget(home: string, seconds: number): boolean {
  if (!(seconds > 0)) return false;
  const budget = { value: Math.round(seconds), isUnset: (entry: unknown) => !isPositive(entry) };
  return updateAgentConfig(home, (settings) => fill(settings, 'agent', { run_budget_seconds: budget }));
}

/** How many steps one turn may take. */
export function ensureQuorvaneDesktopMaxTurns(home: string, turns: number): boolean {
  if (!isCount(turns)) return false;
  return replaceOnce(home, 'agent', 'max_turns', turns, isCount, AGENT_DEFAULT_MAX_TURNS);
}

/** How full the model's context may get before the agent sums the conversation up. */
export function ensureQuorvaneCompressionThreshold(home: string, threshold = DESKTOP_COMPRESSION_THRESHOLD): boolean {
  if (!isShare(threshold)) return false;
  return replaceOnce(home, 'compression', 'threshold', threshold, isShare, AGENT_LEGACY_COMPRESSION_THRESHOLD);
}

/** The agent doesn't look back at finished work unasked. */
export function ensureQuorvaneBackgroundReviewDefaults(home: string): boolean {
  const never = { value: 0, isUnset: (entry: unknown) => !isWhole(entry) };
  const memory = ensureEntries(home, 'memory', { nudge_interval: never });
  const skills = ensureEntries(home, 'skills', { creation_nudge_interval: never });
  return memory === 'changed' || skills === 'changed';
}

/** Results of scheduled work arrive without the agent's English header. */
export function ensureQuorvaneCronCleanDelivery(home: string): boolean {
  const isUnset = (entry: unknown) => /^(true)?$/i.test(String(entry ?? '').trim());
  return ensureEntries(home, 'cron', { wrap_response: { value: false, isUnset } }) === 'changed';
}

/** People see the browser of their employees, for example to scan a code, and it runs on this computer. */
export const ensureQuorvaneBrowserDefaults = (home: string): boolean =>
  updateAgentConfig(home, (settings) => {
    let place: Settings = settings;
    for (const name of ['browser', 'profiles', 'default']) {
      place[name] ??= {};
      const section = place[name];
      // What people keep in its place stays.
      if (!isSettings(section)) return;
      if (name === 'browser') section.cloud_provider ??= 'local';
      place = section;
    }
    place.headless ??= false;
  });

/** How many helpers work side by side is left to the workflow's seats. */
export function ensureQuorvaneDelegationConcurrencyFromEnv(home: string): boolean {
  const marker = 'delegation.max_concurrent_children';
  if (readAppliedDesktopDefaults(home).includes(marker)) return false;
  try {
    const wrote = updateAgentConfig(home, (settings) => {
      const delegation = record(settings.delegation) as Settings;
      if (delegation.max_concurrent_children === AGENT_DEFAULT_MAX_CONCURRENT_CHILDREN) {
        delete delegation.max_concurrent_children;
      }
    });
    markDesktopDefaultApplied(home, marker);
    return wrote;
  } catch {
    return false; // the next start tries again
  }
}

export function ensureQuorvaneToolOutputDefaults(
  home: string,
  values: Readonly<Record<keyof typeof DESKTOP_TOOL_OUTPUT_DEFAULTS, number>> = DESKTOP_TOOL_OUTPUT_DEFAULTS,
): boolean {
  const usable = Object.entries(values).filter(([, value]) => isCount(value));
  const isUnset = (entry: unknown) => !isCount(entry);
  const defaults = Object.fromEntries(usable.map(([name, value]) => [name, { value, isUnset }]));
  return ensureEntries(home, 'tools', defaults) === 'changed';
}

/** Caps what a single tool may answer, or lifts the cap. A value out of bounds changes nothing. */
export function ensureQuorvaneToolMaxOutputChars(home: string, chars: number | undefined): boolean {
  if (chars === undefined) {
    return updateAgentConfig(home, (settings) => {
      const tools = record(settings.tools) as Settings;
      if (!('max_output_chars' in tools)) return;
      delete tools.max_output_chars;
      if (Object.keys(tools).length === 0) delete settings.tools;
    });
  }
  if (!isWhole(chars) || chars < TOOL_OUTPUT_MIN_CAP_CHARS || chars >= TOOL_OUTPUT_HARD_CAP_CHARS) return false;
  const cap = { value: chars, isUnset: (entry: unknown) => numberIn(entry) !== chars };
  return ensureEntries(home, 'tools', { max_output_chars: cap }) === 'changed';
}

export function readQuorvaneToolMaxOutputChars(home: string): number | undefined {
  const cap = record(readQuorvaneConfigDocument(home)?.tools).max_output_chars;
  return isCount(cap) ? numberIn(cap) : undefined;
}

/** Replaces what is no valid value at any time, and the agent's own default the first time only. */
function replaceOnce(
  home: string,
  section: string,
  name: string,
  value: number,
  isValid: (entry: unknown) => boolean,
  agentDefault: number,
): boolean {
  const marker = `${section}.${name}`;
  const isFirst = !readAppliedDesktopDefaults(home).includes(marker);
  const isUnset = (entry: unknown) => !isValid(entry) || (isFirst && numberIn(entry) === agentDefault);
  const outcome = ensureEntries(home, section, { [name]: { value, isUnset } });
  if (isFirst && outcome !== 'skipped') markDesktopDefaultApplied(home, marker);
  return outcome === 'changed';
}

/** A section that the user keeps on one line is skipped. */
function ensureEntries(
  home: string,
  section: string,
  defaults: Readonly<Record<string, Default>>,
): 'changed' | 'unchanged' | 'skipped' {
  const onOneLine = new RegExp(`^${section}\\s*:[^\\S\\n]*[^#\\s]`, 'm');
  let isSkipped = false;
  const wrote = updateAgentConfigText(home, (text) => {
    isSkipped = onOneLine.test(text);
    return isSkipped ? undefined : patchAgentConfigText(text, (settings) => fill(settings, section, defaults));
  });
  if (isSkipped) return 'skipped';
  return wrote ? 'changed' : 'unchanged';
}

function fill(settings: Settings, section: string, defaults: Readonly<Record<string, Default>>): void {
  const entries = sectionOf(settings, section);
  for (const [name, { value, isUnset }] of Object.entries(defaults)) {
    if (isUnset(entries[name])) entries[name] = value;
  }
}

// What has been replaced once.

const appliedPath = (home: string) => join(home, '.desktop-config-defaults.json');

export function readAppliedDesktopDefaults(home: string): string[] {
  try {
    const { applied } = record(JSON.parse(readText(appliedPath(home))));
    return list(applied).filter((marker) => typeof marker === 'string');
  } catch {
    return [];
  }
}

export function markDesktopDefaultApplied(home: string, marker: string): void {
  const applied = new Set([...readAppliedDesktopDefaults(home), marker]);
  try {
    writeFileAtomicSync(appliedPath(home), `${JSON.stringify({ applied: [...applied] }, null, 2)}\n`);
  } catch {
    // The next start applies it again.
  }
}
