// Where this person's installers get packages from: a company's own registry, a mirror or the public one, as their settings
// say, with the sign-in that stands there.

import { readFileSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { parse as parseToml } from 'smol-toml';
import { type Loose, list, record, text } from '../../../../base/loose.ts';
import { findOnPath } from '../../../../base/programOnPath.ts';

export interface PackageSources {
  /** Ends in "/", as all of these do. */
  readonly registry: string;
  /** A company's own, for packages whose names begin with "@" and its name. */
  readonly scopes: ReadonlyMap<string, string>;
  /** Of Python packages. The last one has whatever the others lack. */
  readonly pypi: readonly string[];
  /** What a service wants as `Authorization`, by the beginning of its addresses, without their scheme. */
  readonly signIns: ReadonlyMap<string, string>;
}

export const REGISTRY_REWRITE_ORIGIN = 'https://registry.npmjs.org';
const PUBLIC_PYPI = 'https://pypi.org/simple/';

type Settings = ReadonlyMap<string, string>;

interface Indexes {
  readonly extra: readonly string[];
  /** Has whatever the others lack. */
  readonly main?: string | undefined;
}

export function packageSources(env: NodeJS.ProcessEnv = process.env, home = homedir()): PackageSources {
  const npm: Settings = new Map([
    ...settingsIn(npmGlobalSettings(env), env),
    ...settingsIn(env.NPM_CONFIG_USERCONFIG || join(home, '.npmrc'), env),
  ]);
  const wanted = [env.npm_config_registry, env.NPM_CONFIG_REGISTRY, npm.get('registry')].find(isWebAddress);
  const signIns = new Map(npmSignIns(npm));
  const plain = (address: string) => {
    const url = new URL(address);
    if (url.username) {
      const [name, password] = [url.username, url.password].map(decodeURIComponent);
      signIns.set(`//${url.host}/`, basic(`${name}:${password}`));
    }
    url.username = '';
    url.password = '';
    return url.href.replace(/\/?$/, '/');
  };
  const indexes = [uvVariables(env), uvSettings(env, home), pipSettings(env, home)];
  const extra = indexes.flatMap((each) => each.extra).filter(isWebAddress);
  const main = indexes.map((each) => each.main).find(isWebAddress) ?? PUBLIC_PYPI;
  return {
    registry: plain(wanted ?? REGISTRY_REWRITE_ORIGIN),
    scopes: new Map(
      [...npm].flatMap(([name, address]) => {
        const [, scope] = /^(@[^/]+):registry$/.exec(name) ?? [];
        return scope && isWebAddress(address) ? [[scope, plain(address)] as const] : [];
      }),
    ),
    pypi: [...new Set([...extra, main].map(plain))],
    signIns,
  };
}

export const isWebAddress = (value: unknown): value is string =>
  typeof value === 'string' && /^https?:/i.test(value) && URL.canParse(value);

const basic = (pair: string) => `Basic ${Buffer.from(pair).toString('base64')}`;
const words = (value = '') => value.split(/\s+/).filter(Boolean);

/** Lines of the form "name = value"; further lines of a value are indented. */
function settingsIn(file: string, env: NodeJS.ProcessEnv): Settings {
  const lines = contentOf(file)
    .replace(/\n[ \t]+(?=[^\s#;])/g, ' ')
    .matchAll(/^\s*([^\s=#;[][^=\n]*?)\s*=[ \t]*(.*?)\s*$/gm);
  const filled = (value: string) =>
    value.replace(/^(["'])(.*)\1$/, '$2').replace(/\$\{(\w+)\??\}/g, (whole, name) => env[name] ?? whole);
  return new Map(Array.from(lines, ([, name = '', value = '']) => [name, filled(value)]));
}

/** For all who use this computer: a company's administrators write there. */
function npmGlobalSettings(env: NodeJS.ProcessEnv): string {
  if (env.NPM_CONFIG_GLOBALCONFIG) return env.NPM_CONFIG_GLOBALCONFIG;
  if (process.platform === 'win32') return join(env.APPDATA ?? '', 'npm', 'etc', 'npmrc');
  const node = findOnPath('node', env);
  return node ? join(dirname(dirname(realpathSync(node))), 'etc', 'npmrc') : '';
}

function contentOf(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return ''; // most people have none
  }
}

function* npmSignIns(npm: Settings): Generator<readonly [string, string]> {
  for (const [name, value] of npm) {
    const [, service = '', kind] = /^(\/\/.+?):(_authToken|_auth|_password)$/.exec(name) ?? [];
    if (kind === '_authToken') yield [service, `Bearer ${value}`];
    if (kind === '_auth') yield [service, `Basic ${value}`];
    if (kind === '_password') {
      yield [service, basic(`${npm.get(`${service}:username`) ?? ''}:${Buffer.from(value, 'base64')}`)];
    }
  }
}

/** Each may have a name: "corp=https://…". */
function uvVariables({ UV_INDEX, UV_EXTRA_INDEX_URL, UV_DEFAULT_INDEX, UV_INDEX_URL }: NodeJS.ProcessEnv): Indexes {
  const addresses = (value: string | undefined) =>
    words(value).map((index) => index.replace(/^[\w.-]+=(?=https?:)/i, ''));
  return {
    extra: [...addresses(UV_INDEX), ...addresses(UV_EXTRA_INDEX_URL)],
    main: addresses(UV_DEFAULT_INDEX || UV_INDEX_URL)[0],
  };
}

function uvSettings(env: NodeJS.ProcessEnv, home: string): Indexes {
  const folder = process.platform === 'win32' ? env.APPDATA : env.XDG_CONFIG_HOME;
  const settings = tomlIn(env.UV_CONFIG_FILE || join(folder || join(home, '.config'), 'uv', 'uv.toml'));
  const indexes = list(settings.index).map(record);
  const extra = [
    ...indexes.filter((index) => index.default !== true).map(({ url }) => url),
    settings['extra-index-url'],
  ];
  return {
    extra: extra.flat().map((address) => text(address)),
    main: text(indexes.find((index) => index.default === true)?.url ?? settings['index-url']),
  };
}

function tomlIn(file: string): Loose {
  try {
    return record(parseToml(contentOf(file)));
  } catch {
    return {}; // the installer itself complains of it
  }
}

function pipSettings(env: NodeJS.ProcessEnv, home: string): Indexes {
  const files = [
    env.PIP_CONFIG_FILE,
    env.APPDATA && join(env.APPDATA, 'pip', 'pip.ini'),
    join(home, 'Library', 'Application Support', 'pip', 'pip.conf'),
    join(env.XDG_CONFIG_HOME || join(home, '.config'), 'pip', 'pip.conf'),
    join(home, '.pip', 'pip.conf'),
    '/etc/pip.conf',
  ];
  const settings = files.map((file) => settingsIn(file || '', env)).find((each) => each.has('index-url'));
  return { extra: words(settings?.get('extra-index-url')), main: settings?.get('index-url') };
}
