// Packages and addresses that the keepers of the skill repository have barred for connectors.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { jsonIn, list, record } from '../../../base/loose.ts';
import { BLOCKLIST_PATH } from '../../skills/scanner/blocklist.ts';

export interface McpBlocklist {
  /** A name, or a name with "@" and a version. */
  readonly packages: readonly string[];
  /** Hosts, or addresses with their scheme. */
  readonly urls: readonly string[];
}

/** Nothing when there is none, or none that can be read. */
export function readMcpBlocklist(repository: string): McpBlocklist | undefined {
  try {
    const { mcp } = record(jsonIn(readFileSync(join(repository, BLOCKLIST_PATH), 'utf8')));
    const { packages, urls } = record(mcp);
    return { packages: textsIn(packages), urls: textsIn(urls) };
  } catch {
    return undefined;
  }
}

const textsIn = (values: unknown): readonly string[] =>
  list(values).flatMap((value) => (typeof value === 'string' && value.trim() ? [value.trim()] : []));

/** An address with a scheme bars what lies below it, a host its subdomains. */
export function urlBlocked(address: string, barred: readonly string[]): boolean {
  const host = URL.parse(address)?.hostname;
  if (host === undefined) return false;
  const url = address.toLowerCase();
  return barred.some((each) => {
    const entry = each.toLowerCase();
    if (!entry.includes('://')) return host === entry || host.endsWith(`.${entry}`);
    const base = entry.replace(/\/+$/, '');
    return url === entry || url === base || url.startsWith(`${base}/`) || url.startsWith(`${base}?`);
  });
}

/** Packages also stand in values of options: "--package=name". Without a version, any may come. */
export function packageBlocked(args: readonly string[], barred: readonly string[]): boolean {
  const wanted = args.flatMap((argument) => {
    const spec = argument.startsWith('-') ? (/^--?[\w-]+=(.+)$/s.exec(argument)?.[1] ?? '') : argument;
    return spec === '' ? [] : [packageOf(spec)];
  });
  return barred
    .map(packageOf)
    .some((entry) =>
      wanted.some(
        ({ name, version }) =>
          name === entry.name && (entry.version === '' || version === '' || version === entry.version),
      ),
    );
}

/** "@scope/name@1.2.3", "name==1.2.3", "name[extra]". */
export function packageOf(spec: string): { readonly name: string; readonly version: string } {
  const [, name = '', version = ''] =
    /^(@?[^@=<>~![\s]*)(?:\[[^\]]*\])?(?:@|[=<>~!]{1,3})?(.*)$/s.exec(spec.trim()) ?? [];
  return { name: name.toLowerCase().replaceAll('_', '-'), version: version.trim() };
}
