// Every secret that is configured on this computer, and a text without them. What leaves the computer is masked by these, too:
// a password may look like any word. Nothing here fails: a source that can't be read adds nothing.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { COMPANY_DATA_FILES } from '../../../agent/contract.ts';
import { literally } from '../../base/literally.ts';
import { decryptLocalConfigString, isLocalConfigEncEnvelope } from '../../base/localSeal.ts';
import { isSecretKeyName, secretsUnderNames } from '../../base/log/redaction.ts';
import { isRecord, text } from '../../base/loose.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import { readQuorvaneConfigDocument } from '../models/agentHome/configFile.ts';
import { readAgentEnv } from '../models/agentHome/envFile.ts';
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
    () => (agentHome ? secretsUnderNames(readQuorvaneConfigDocument(agentHome)) : []),
    ...Object.values(COMPANY_DATA_FILES).map((name) => () => (agentHome ? sealedIn(agentHome, name) : [])),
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

function sealedIn(agentHome: string, name: string): string[] {
  const open = (value: unknown): string[] => {
    if (!isLocalConfigEncEnvelope(value)) return isRecord(value) ? Object.values(value).flatMap(open) : [];
    try {
      return [decryptLocalConfigString(value, agentHome)];
    } catch {
      return []; // nobody can use it either
    }
  };
  return [JSON.parse(readFileSync(join(agentHome, name), 'utf8'))].flat().flatMap(open);
}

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
