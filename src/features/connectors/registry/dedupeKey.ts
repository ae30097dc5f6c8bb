// By what two connectors are the same one, whatever their ids: the package that they start, or the address.

import { win32 } from 'node:path';
import type { ConnectorTransport } from '../definition/connectorDef.ts';
import { packageOf } from '../safety/blocklist.ts';

/** Options that name a package, those that name it in place of the first word, and others with a value of their own. */
const launchers: Readonly<Record<string, Readonly<Record<'adds' | 'names' | 'others', readonly string[]>>>> = {
  npx: {
    adds: [],
    names: ['-p', '--package'],
    others: ['-c', '--call', '-w', '--workspace', '--registry', '--cache', '--userconfig', '--prefix'],
  },
  uvx: {
    adds: ['-w', '--with', '--with-editable'],
    names: ['--from'],
    others: ['-p', '--python', '-i', '--index', '--index-url', '--default-index', '--extra-index-url', '--cache-dir'],
  },
};

export interface StartedPackage {
  readonly key: string;
  /** Empty when any may come. */
  readonly version: string;
}

/** "C:\tools\npx.cmd" is npx. */
export const bareLauncher = (command: string): string =>
  win32
    .basename(command)
    .replace(/\.\w+$/, '')
    .toLowerCase();

/** Empty for programs that lie on this computer. */
export function entryDedupeKeys(transport: ConnectorTransport): readonly StartedPackage[] {
  if (transport.kind === 'http') {
    const address = URL.parse(transport.url);
    return address ? [{ key: `${address.origin}${address.pathname.replace(/\/+$/, '')}`, version: '' }] : [];
  }
  const launcher = bareLauncher(transport.command);
  return startedPackages(launcher, transport.args).map((spec) => {
    const { name, version } = packageOf(spec);
    return { key: `${launcher}:${name}`, version: version === 'latest' ? '' : version };
  });
}

function startedPackages(launcher: string, args: readonly string[]): readonly string[] {
  const options = launchers[launcher];
  if (!options) return [];
  const added: string[] = [];
  const named: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const [, option = '', own] = /^(--?[^=]+)(?:=(.*))?$/s.exec(args[at] ?? '') ?? [];
    if (option === '') return named.length > 0 ? [...named, ...added] : [args[at] ?? '', ...added];
    const isNamed = options.names.includes(option);
    if (!isNamed && !options.adds.includes(option) && !options.others.includes(option)) continue;
    const value = own ?? args[++at] ?? '';
    if (isNamed) named.push(value);
    else if (options.adds.includes(option)) added.push(value);
  }
  return [...named, ...added];
}

/** The package or the address itself, for connectors that are written down. */
export const entryDedupeKey = (transport: ConnectorTransport): string | undefined => entryDedupeKeys(transport)[0]?.key;
