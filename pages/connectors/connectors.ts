// The connectors as pages show them, and what a form makes of one.

import { shallowRef } from 'vue';
import { newConnectorId } from '../../src/base/connectorId.ts';
import { isSecretish } from '../../src/base/secretish.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import type {
  ConnectorApproval,
  ConnectorAuth,
  ConnectorInput,
  ConnectorRuntime,
  ConnectorTransport,
} from '../../src/bridge/requests/connectors.ts';
import { quorvane } from '../bridge.ts';

export const LEVELS: Readonly<Record<ConnectorApproval, string>> = {
  ask_write: i18nKey('改动前问我'),
  ask: i18nKey('每次问我'),
  auto: i18nKey('不用问我'),
  deny: i18nKey('不许使用'),
};

/** The usual one first. */
export const levels = Object.keys(LEVELS) as ConnectorApproval[];

export const connectors = shallowRef<readonly ConnectorRuntime[]>();

/** What a change answers is how they stand from then on. */
export const take = (answer: readonly ConnectorRuntime[]): void => {
  connectors.value = answer;
};

export const readConnectors = (): Promise<void> => quorvane.connectors.list().then(take);

/** Gives the function that ends it. */
export const followConnectors = (): (() => void) =>
  quorvane.connectors.onStatusChanged((changed) => {
    connectors.value = connectors.value?.map((one) => (one.def.id === changed.def.id ? changed : one));
  });

/** A variable or a header. */
export interface NamedValue {
  name: string;
  value: string;
}

export interface ConnectorEntry {
  name: string;
  kind: ConnectorTransport['kind'];
  url: string;
  /** As it is typed: words with blanks stand in quotes. */
  command: string;
  values: NamedValue[];
  signIn: ConnectorAuth['kind'];
  token: string;
  /** New values of secrets to which the command refers, by the names under which they are stored. */
  keys: Record<string, string>;
}

/** In a text of a connector: the secret that stands there. */
export const SECRET_REF_RE = /\$\{secret:([^}]+)\}/g;

export const secretsIn = (command: string): readonly string[] => [
  ...new Set([...command.matchAll(SECRET_REF_RE)].map(([, ref = '']) => ref)),
];

/** Secrets stay where they are stored; a form shows them as empty. */
export function entryOf(connector?: ConnectorRuntime): ConnectorEntry {
  const { auth, name = '', transport } = connector?.def ?? {};
  return {
    name,
    kind: transport?.kind ?? 'http',
    url: transport?.kind === 'http' ? transport.url : '',
    command: transport?.kind === 'stdio' ? [transport.command, ...transport.args].map(quoted).join(' ') : '',
    values: Object.entries(valuesOf(connector)).map(([key, value]) => ({
      name: key,
      value: isStored(value) ? '' : value,
    })),
    signIn: auth?.kind ?? 'none',
    token: '',
    keys: {},
  };
}

const valuesOf = (connector?: ConnectorRuntime): Readonly<Record<string, string>> => {
  const transport = connector?.def.transport;
  return (transport?.kind === 'http' ? transport.headers : transport?.env) ?? {};
};

const isStored = (value: string) => value.includes('${secret:');

/** By the name of its variable or header, or since it is stored as one. */
export const isKey = (name: string, connector?: ConnectorRuntime): boolean =>
  isSecretish(name) || isStored(valuesOf(connector)[name] ?? '');

/** Keys and passwords are stored sealed, and stand nowhere else. */
export function inputOf(
  entry: ConnectorEntry,
  before: ConnectorRuntime | undefined,
  ids: readonly string[],
): ConnectorInput {
  const id = before?.def.id ?? newConnectorId(entry.name, ids);
  const secrets: Record<string, string> = {};
  const oldAuth = before?.def.auth;
  const oldToken = oldAuth?.kind === 'bearer' ? oldAuth.secretRef : undefined;
  const taken = new Set([...secretsIn(JSON.stringify(before?.def ?? '')), oldToken]);
  /** `known` is the name under which the value before is stored. */
  const stored = (name: string, value: string, known?: string) => {
    const wanted = `connector:${id}.${name}`.slice(0, 64);
    let ref = known ?? wanted;
    // Long names may differ only in what was cut.
    for (let count = 2; !known && taken.has(ref); count++) ref = `${wanted.slice(0, 61)}_${count}`;
    taken.add(ref);
    secrets[ref] = value;
    return ref;
  };
  if (entry.kind === 'stdio') {
    for (const ref of secretsIn(entry.command)) if (entry.keys[ref]) secrets[ref] = entry.keys[ref];
  }
  const oldValues = valuesOf(before);
  const values = Object.fromEntries(
    entry.values
      .filter(({ name }) => name.trim() !== '')
      .map(({ name, value }) => {
        const known = oldValues[name] ?? '';
        if (value === '' && isStored(known)) return [name, known];
        return [
          name,
          isKey(name, before) && !value.includes('${')
            ? `\${secret:${stored(name, value, secretsIn(known)[0])}}`
            : value,
        ];
      }),
  );
  const [command = '', ...args] = wordsOf(entry.command);
  const transport: ConnectorTransport =
    entry.kind === 'http'
      ? { kind: 'http', url: entry.url, headers: values }
      : { kind: 'stdio', command, args, env: values };
  return {
    connector: {
      ...before?.def,
      id,
      name: entry.name,
      transport,
      auth: authOf(entry, oldAuth, (name, value) => stored(name, value, oldToken)),
    },
    secrets,
  };
}

function authOf(
  { kind, signIn, token }: ConnectorEntry,
  before: ConnectorAuth | undefined,
  stored: (name: string, value: string) => string,
): ConnectorAuth {
  if (signIn === 'oauth' && kind === 'http') return before?.kind === 'oauth' ? before : { kind: 'oauth', issuer: '' };
  if (signIn !== 'bearer') return { kind: 'none' };
  return token === '' && before?.kind === 'bearer' ? before : { kind: 'bearer', secretRef: stored('token', token) };
}

export const quoted = (word: string) => (/^[^\s"']+$/.test(word) ? word : `"${word.replace(/["\\]/g, '\\$&')}"`);

/** Quotes keep blanks together; within double ones a backslash keeps the next quote. */
export const wordsOf = (command: string): readonly string[] =>
  [...command.matchAll(/(?:"(?:\\["\\]|[^"])*"|'[^']*'|[^\s"'])+/g)].map(([word]) =>
    word.replace(/"((?:\\["\\]|[^"])*)"|'([^']*)'/g, (_, double?: string, single = '') =>
      double === undefined ? single : double.replace(/\\(["\\])/g, '$1'),
    ),
  );
