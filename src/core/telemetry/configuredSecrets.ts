// Every secret that is configured on this computer, and a text without them. What leaves the computer is masked by these, too:
// a password may look like any word. Nothing here fails: a source that can't be read adds nothing.

import { literally } from '../../base/literally.ts';
import { isSecretKeyName } from '../../base/log/redaction.ts';
import { text } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { readAgentEnv } from '../models/agentHome/envFile.ts';
import { readQuorvaneModelConfig } from '../models/agentHome/modelBlock.ts';
import { buildBrainConfigPatch } from '../models/settings/patch.ts';

type Variables = Readonly<Record<string, string | undefined>>;

export interface SecretSources {
  readonly env?: Variables;
  readonly agentHome?: string | undefined;
  readonly appConfig: AppConfig;
  /** Secrets of connectors, media services and the like. */
  readonly stored?: () => Variables;
}

/** Each once, without quotes around it. */
export function configuredSecretValues(sources: SecretSources): string[] {
  const { env = process.env, agentHome, appConfig, stored } = sources;
  const found = [
    () => secretsAmong(env),
    () => (agentHome ? secretsAmong(readAgentEnv(agentHome)) : []),
    () => (agentHome ? [readQuorvaneModelConfig(agentHome)?.apiKey] : []),
    () => {
      const { brain, globalApiKey, workerApiKeys = {} } = buildBrainConfigPatch(appConfig);
      return [brain?.apiKey, globalApiKey, ...Object.values(workerApiKeys)];
    },
    () => Object.values(stored?.() ?? {}),
  ].flatMap((source): readonly unknown[] => {
    try {
      return source();
    } catch {
      return [];
    }
  });
  return [...new Set(found.map(unquoted).filter((value) => value !== ''))];
}

const secretsAmong = (variables: Variables) =>
  Object.entries(variables).flatMap(([name, value]) => (isSecretKeyName(name) ? [value] : []));

function unquoted(value: unknown): string {
  const written = text(value).trim();
  return /^(["'])(.*)\1$/s.exec(written)?.[2] ?? written;
}

/** Shorter ones stand in every text by chance. */
const SHORTEST_MASKED = 4;

/** Gives the function that masks them, also where they stand in JSON, or in JSON within JSON. */
export function maskerOf(secrets: readonly string[]): (text: string) => string {
  const forms = secrets
    .filter(({ length }) => length >= SHORTEST_MASKED)
    .flatMap((secret) => [secret, escaped(secret), escaped(escaped(secret))]);
  if (forms.length === 0) return (text) => text;
  // A longer one may begin like a shorter one.
  const longestFirst = [...new Set(forms)].toSorted((one, other) => other.length - one.length);
  const pattern = new RegExp(longestFirst.map(literally).join('|'), 'g');
  return (text) => text.replace(pattern, '***');
}

const escaped = (secret: string) => JSON.stringify(secret).slice(1, -1);
