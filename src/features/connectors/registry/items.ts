// What the vendor's index says about a connector, as the market offers it.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, type Loose, list, number, record, text } from '../../../base/loose.ts';
import { isLoopbackHost } from '../../../base/onPremises.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CatalogCategory } from '../catalog/catalog.ts';
import type { ConnectorTransport } from '../definition/connectorDef.ts';

/**
 * How the market would run a server, as pickRuntime chose it. For the agent's own program, package
 * holds the server's name, not that of a package.
 */
export type RegistryRuntime =
  /** Without a package when the program itself is all that it takes. */
  | { readonly kind: 'stdio'; readonly command: string; readonly package: string }
  | { readonly kind: 'http'; readonly url: string; readonly auth: 'none' | 'header' | 'oauth' };

export interface RegistryCredential {
  readonly name: string;
  readonly secret: boolean;
  readonly required: boolean;
}

/**
 * Made by itemOf from an unchecked record. Texts that the vendor left out are empty strings,
 * except displayName, which falls back to name.
 */
export interface McpRegistryItem {
  /** Unique in the index. */
  readonly name: string;
  readonly displayName: string;
  readonly displayNameEn: string;
  /** Usually English. */
  readonly description: string;
  readonly descriptionZh: string;
  readonly category: CatalogCategory;
  readonly verified: boolean;
  readonly score: number;
  readonly runtime: RegistryRuntime;
  readonly credentials: readonly RegistryCredential[];
  readonly homepage?: string;
}

/** Servers that come with the agent's own program, and the module that each is there. */
export const BUILTIN_MCP_MODULES: Readonly<Record<string, string>> = {
  'wechat-desktop': 'quorvane_core.tools.wechat_py_mcp',
  'playwright-py': 'quorvane_core.tools.playwright_py_mcp',
};
export const AGENT_LAUNCHER = 'quorvane';
/**
 * Started without a package: what it runs comes from the args in the manifest.
 */
const MANAGED_LAUNCHER = 'node';

/**
 * Asks for own keys only, so that a name such as "constructor" doesn't pass for a built-in server.
 */
export const isBuiltinMcp = (name: string): boolean => Object.hasOwn(BUILTIN_MCP_MODULES, name);

/**
 * From the index's categories to those of the catalog. A category that isn't listed becomes
 * "utility" in itemOf.
 */
const CATEGORY: Readonly<Record<string, CatalogCategory>> = {
  dev: 'code',
  web: 'web',
  social: 'web',
  comm: 'chat',
  office: 'docs',
  ai: 'docs',
  data: 'database',
  infra: 'cloud',
  biz: 'business',
  hr: 'business',
};

/**
 * Together with at most 34 characters of the name, an id is never longer than 41.
 * "io.github/My_Server" becomes "market-io-github-my-server": lower case first, then each run of
 * other characters turns into one hyphen.
 */
const PREFIX = 'market-';

/** Never that of a connector that somebody has made by hand. */
export const registryItemConnectorId = ({ name }: Pick<McpRegistryItem, 'name'>): string =>
  PREFIX +
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 34);

/** In the order of the index. Fails when it is none. */
export function toRegistryItems(raw: unknown): readonly McpRegistryItem[] {
  const { servers } = record(raw);
  // Only an index without a list of servers fails as a whole. A single entry that is no use is
  // dropped below, and the rest stay.
  if (!Array.isArray(servers)) throw new CodedError('INVALID_REGISTRY', t('MCP 市场索引格式不对'));
  return servers.map(record).flatMap((server) => {
    const name = text(server.name);
    // A server without a name, a withdrawn one and one that can't run here all end up without a
    // runtime, and so outside the market.
    const runtime = name !== '' && !isBlocked(server) ? pickRuntime(server.runtimes, name) : undefined;
    return runtime ? [itemOf(server, name, runtime)] : [];
  });
}

/**
 * Any other verdict, or none, leaves the server in the market.
 */
export const isBlocked = (server: Loose): boolean => record(server.security).scan_verdict === 'block';

/**
 * Doubtful flags fall to the careful side: verified and secret need a literal true, while a
 * credential is required unless the record says false. The homepage is left out altogether unless
 * it starts with https.
 */
function itemOf(server: Loose, name: string, runtime: RegistryRuntime): McpRegistryItem {
  const homepage = text(server.homepage);
  return {
    name,
    displayName: text(server.display_name) || name,
    displayNameEn: text(server.display_name_en),
    description: text(server.description),
    descriptionZh: text(server.description_zh),
    category: CATEGORY[text(server.category)] ?? 'utility',
    verified: server.verified === true,
    score: number(record(server.popularity).score),
    runtime,
    credentials: list(server.requires_env)
      .map(record)
      .filter((each) => text(each.name) !== '')
      .map((each) => ({ name: text(each.name), secret: each.secret === true, required: each.required !== false })),
    ...(homepage.startsWith('https://') && { homepage }),
  };
}

/** The best way to run the server here; nothing when there is none. */
export function pickRuntime(runtimes: unknown, name: string): RegistryRuntime | undefined {
  // The order of preference is npx, uvx, the agent's own program, node, and last a service at an
  // address.
  const all = list(runtimes).filter(isRecord);
  const programs = all.filter(({ type }) => type === 'stdio');
  // The loop goes by launcher and not by entry, so npx wins even where the index names uvx first.
  // An entry without a package is passed over.
  for (const command of ['npx', 'uvx']) {
    const found = programs.find((each) => each.launcher === command && text(each.package) !== '');
    if (found) return { kind: 'stdio', command, package: text(found.package) };
  }
  const starts = (launcher: string) => programs.some((each) => each.launcher === launcher);
  // Only for names in BUILTIN_MCP_MODULES, because the manifest step looks the module up by this
  // name.
  if (isBuiltinMcp(name) && starts(AGENT_LAUNCHER)) return { kind: 'stdio', command: AGENT_LAUNCHER, package: name };
  if (starts(MANAGED_LAUNCHER)) return { kind: 'stdio', command: MANAGED_LAUNCHER, package: '' };
  // Hosted services are passed over, as are addresses that fail the check below. The first one
  // left is taken.
  const service = all.find(({ hosted, type, url }) => type === 'http' && !hosted && isUsableAddress(text(url)));
  if (!service) return undefined;
  const auth = service.auth === 'header' || service.auth === 'oauth' ? service.auth : 'none';
  return { kind: 'http', url: text(service.url), auth };
}

function isUsableAddress(address: string): boolean {
  // An address with a brace still has gaps to fill, so it counts as unusable, as does one that
  // can't be parsed. Plain http is accepted for this computer's own host only.
  const url = address.includes('{') ? null : URL.parse(address);
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackHost(url.hostname));
}

/**
 * From the index alone: the args and variables of the manifest aren't in it.
 */
export const transportOfItem = ({ runtime }: Pick<McpRegistryItem, 'runtime'>): ConnectorTransport =>
  runtime.kind === 'http'
    ? { kind: 'http', url: runtime.url }
    : { kind: 'stdio', command: runtime.command, args: runtime.package ? [runtime.package] : [] };

/** Of a server's record: all that it can be started with. */
export const transportsOf = (server: Loose): readonly ConnectorTransport[] =>
  list(server.runtimes)
    .filter(isRecord)
    .flatMap((each): readonly ConnectorTransport[] => {
      // No choice is made here, unlike in pickRuntime: hosted services count too, since the result
      // serves to recognize connectors, not to start them. Entries for other launchers, such as
      // node, give nothing, because no package identifies them.
      if (each.type === 'http') return text(each.url) ? [{ kind: 'http', url: text(each.url) }] : [];
      const isPackage = (each.launcher === 'npx' || each.launcher === 'uvx') && text(each.package) !== '';
      return isPackage ? [{ kind: 'stdio', command: text(each.launcher), args: [text(each.package)] }] : [];
    });
