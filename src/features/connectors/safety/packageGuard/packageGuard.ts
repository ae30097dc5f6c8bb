// Stands between connectors' installers ("npx", "uvx") and the registries that they download from. It passes on what
// registries tell, with each download led back here, and gives out the file of a package only after it was searched.

import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { BoundedMap } from '../../../../base/boundedMap.ts';
import { sha256Hex } from '../../../../base/digest.ts';
import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import {
  carriesToken,
  hangUpOf,
  type LoopbackServer,
  sendJson,
  startLoopbackServer,
} from '../../../../base/loopbackServer.ts';
import { type Loose, list, record } from '../../../../base/loose.ts';
import { systemFetch } from '../../../../base/systemFetch.ts';
import { t } from '../../../../base/texts/translate.ts';
import { doctorRuleReason } from '../../../skills/scanner/reasons.ts';
import { type PackageGuard, reasonAndPlace } from '../../connectorTest.ts';
import { ledVersion, needsFromElsewhere, type Ways } from './dependencies.ts';
import { scanPackageArtifact, Unscannable } from './packageScan.ts';
import { isWebAddress, type PackageSources, packageSources, REGISTRY_REWRITE_ORIGIN } from './sources.ts';

export type Block = PackageGuard['blocks'][number] & { readonly rule: string };

interface Hit {
  readonly rule: string;
  readonly file?: string;
  readonly line?: number;
}

export interface PackageGuardOptions {
  readonly log: Log;
  /** Those of this person unless given. */
  readonly sources?: PackageSources;
  readonly maxBytes?: number;
  /** Of files that the keepers of the skill repository have barred. */
  readonly barredDigests?: () => Promise<ReadonlySet<string> | undefined>;
}

const LOG_SOURCE = 'mcp-package-guard';
/** Installers keep packages by the address that they came from: with another one they would fetch them all again. */
const USUAL_PORT = 47_613;
const PYTHON_FILES = 'https://files.pythonhosted.org';
/** It is held in memory as a whole. */
const PACKAGE_MAX_BYTES = 256 * 1024 * 1024;
const MAX_VERDICTS = 500;
const MAX_BLOCKS = 50;
const MAX_LOGGED = 200;
const LOOPBACK = '127.0.0.1,localhost';
/** Some registries turn callers without one away. */
const USER_AGENT = 'quorvane-package-guard';

/** `/_f/`, an origin in hexadecimal digits, and the path there. `/_d/` for what another package names by its address. */
const FILE_ROUTE = /^\/_([fd])\/((?:[\da-f]{2})+)(\/.*)$/;
const REPOSITORY_ROUTE = '/_git/';
const SCOPE_ROUTE = /^\/_npm\/(@[^/]+)\/(.*)$/;
const INDEX_ROUTE = /^\/_pypi\/(\d+)\/(.*)$/;
const PACKAGE_FILE = /\/-\/[^/?]+\.tgz(?:\?|$)/;
/** Leads elsewhere instead of below the registry. */
const LEADS_AWAY = /^(?:\/|[a-z][a-z\d+.-]*:)/i;

const reasons: Readonly<Record<string, () => string>> = {
  'package-too-large': () => t('安装包太大，无法检查'),
  'package-unscannable': () => t('安装包的格式无法检查'),
  'package-from-repository': () => t('它要直接从代码仓库安装，无法事先检查'),
  'package-needs-elsewhere': () => t('它还要从别处下载程序，无法事先检查'),
};

export class McpPackageGuard implements PackageGuard {
  readonly blocks: Block[] = [];
  readonly #options: PackageGuardOptions;
  readonly #sources: PackageSources;
  readonly #origins: Set<string>;
  readonly #verdicts = new BoundedMap<string, Block>(MAX_VERDICTS);
  readonly #scans = new BoundedMap<string, Promise<Hit | undefined>>(MAX_VERDICTS);
  #server: Promise<LoopbackServer> | undefined;
  #base = '';
  #token = '';

  constructor(options: PackageGuardOptions) {
    this.#options = options;
    this.#sources = options.sources ?? packageSources();
    const { registry, scopes, pypi } = this.#sources;
    this.#origins = new Set(
      [registry, ...scopes.values(), ...pypi, PYTHON_FILES].map((address) => new URL(address).origin),
    );
  }

  /** Gives its address. The server doesn't keep the process alive. */
  async start(): Promise<string> {
    this.#server ??= this.#listen(USUAL_PORT).catch(() => this.#listen());
    const { port, token } = await this.#server;
    this.#token = token;
    this.#base = `http://127.0.0.1:${port}`;
    return this.#base;
  }

  #listen(port = 0): Promise<LoopbackServer> {
    return startLoopbackServer({
      port,
      // Not every installer can send a token. Who has none gets what anybody gets.
      isAuthorized: () => true,
      answer: (request, response) => this.handle(request, response),
    });
  }

  async stop(): Promise<void> {
    await (await this.#server)?.stop();
  }

  /** What installers have to be told; nothing before the start. */
  childEnv(): Readonly<Record<string, string | null>> {
    if (this.#base === '') return {};
    const { pypi, scopes, signIns } = this.#sources;
    const { host } = new URL(this.#base);
    const knowsSignIns = signIns.size > 0;
    const base = knowsSignIns ? `http://guard:${this.#token}@${host}` : this.#base;
    const indexes = pypi.map((_, index) => `${base}/_pypi/${index}/`);
    const [others, main] = [indexes.slice(0, -1).join(' ') || null, indexes.at(-1) ?? null];
    const scoped = Array.from(scopes.keys(), (scope) => [
      `npm_config_${scope}:registry`,
      `${this.#base}/_npm/${scope}/`,
    ]);
    return {
      npm_config_registry: `${this.#base}/`,
      NPM_CONFIG_REGISTRY: `${this.#base}/`,
      ...Object.fromEntries(scoped),
      npm_config_replace_registry_host: 'npmjs',
      npm_config_noproxy: LOOPBACK,
      ...(knowsSignIns && { [`npm_config_//${host}/:_authToken`]: this.#token }),
      NO_PROXY: LOOPBACK,
      no_proxy: LOOPBACK,
      UV_INDEX: others,
      UV_DEFAULT_INDEX: main,
      // Versions of 2024 know only these names, and would go past this server.
      UV_EXTRA_INDEX_URL: others,
      UV_INDEX_URL: main,
    };
  }

  async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Some send the whole address, as to a proxy.
    const path = (request.url ?? '/').replace(/^https?:\/\/[^/]*/i, '');
    try {
      await this.#route(path, request, response);
    } catch (error) {
      if (response.destroyed) return;
      const { code } = record(error instanceof Error ? error.cause : undefined);
      const told = { url: path, error: messageOf(error), cause: String(code ?? '') };
      const cut = Object.entries(told).map(([name, value]) => [name, value.slice(0, MAX_LOGGED)]);
      this.#options.log.warn(LOG_SOURCE, 'MCP 安装包代理出错', Object.fromEntries(cut));
      if (response.headersSent) response.destroy();
      else sendJson(response, 502, { error: 'package guard upstream error' });
    }
  }

  #route(path: string, request: IncomingMessage, response: ServerResponse): unknown {
    const [isFile, kind, origin = '', rest = ''] = FILE_ROUTE.exec(path) ?? [];
    if (isFile) {
      const wanted = Buffer.from(origin, 'hex').toString();
      if (!this.#origins.has(wanted)) return sendJson(response, 403, { error: 'unknown origin' });
      return this.artifact(new URL(wanted + rest), request, response, kind === 'd');
    }
    if (path.startsWith(REPOSITORY_ROUTE)) {
      return this.block(new URL(path, this.#base), response, { rule: 'package-from-repository' });
    }
    const [isIndex, number, page = ''] = INDEX_ROUTE.exec(path) ?? [];
    const [isScoped, scope = '', scopedPath = ''] = SCOPE_ROUTE.exec(path) ?? [];
    const { pypi, registry, scopes } = this.#sources;
    const source = isIndex ? pypi[Number(number)] : isScoped ? scopes.get(scope) : registry;
    if (source === undefined) return sendJson(response, 404, { error: 'no such index' });
    const relative = isIndex ? page : isScoped ? scopedPath : path.slice(1);
    if (LEADS_AWAY.test(relative) || (isIndex && relative === '')) {
      return sendJson(response, 400, { error: 'invalid path' });
    }
    const url = new URL(relative, source);
    if (url.origin !== new URL(source).origin) return sendJson(response, 403, { error: 'origin mismatch' });
    if (isIndex) return this.pypiPage(url, request, response);
    return PACKAGE_FILE.test(path) ? this.artifact(url, request, response) : this.registryMeta(url, request, response);
  }

  async registryMeta(url: URL, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const method = request.method === 'HEAD' ? 'HEAD' : 'GET';
    const answer = await this.#ask(url, request, response, { method });
    const type = answer.headers.get('content-type') ?? 'application/octet-stream';
    if (!answer.ok || method === 'HEAD' || !/json/i.test(type)) {
      return send(response, answer.status, type, Buffer.from(await answer.arrayBuffer()));
    }
    const told = record(await answer.json());
    // The installer notes the addresses for later, when this server has another port. It asks here instead of there.
    const home = /^npm\//.test(request.headers['user-agent'] ?? '') ? REGISTRY_REWRITE_ORIGIN : this.#base;
    const ways: Ways = {
      file: (address) => this.#ledHere(address, url, home),
      needed: (address) => this.#ledHere(address, url, home, 'd'),
      repository: (place) => `${home}${REPOSITORY_ROUTE}${encodeURIComponent(place)}`,
    };
    const versions = Object.entries(record(told.versions)).map(([id, version]) => [id, ledVersion(version, ways)]);
    const document = {
      ...ledVersion(told, ways),
      ...(told.versions !== undefined && { versions: Object.fromEntries(versions) }),
    };
    send(response, 200, type, Buffer.from(JSON.stringify(document)));
  }

  async pypiPage(url: URL, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = await this.#ask(url, request, response);
    const type = answer.headers.get('content-type') ?? 'text/html';
    const page = await answer.text();
    const led = (address: unknown) => String(this.#ledHere(address, new URL(answer.url), this.#base));
    const told = () => {
      if (!answer.ok) return page;
      if (/json/i.test(type)) {
        const index: Loose = record(JSON.parse(page));
        return JSON.stringify({
          ...index,
          files: list(index.files).map((file) => ({ ...record(file), url: led(record(file).url) })),
        });
      }
      return page.replace(/(<a\b[^>]*?\shref\s*=\s*)(?:"([^"]*)"|'([^']*)')/gi, (_, before, double, single) => {
        const address = led((double ?? single).replaceAll('&amp;', '&'));
        return `${before}"${address.replaceAll('&', '&amp;')}"`;
      });
    };
    send(response, answer.status, type, Buffer.from(told()));
  }

  /** The file of a package, when nothing speaks against it. `isAlone`: no registry says what else it needs. */
  async artifact(url: URL, request: IncomingMessage, response: ServerResponse, isAlone = false): Promise<void> {
    const known = this.#verdicts.get(url.href);
    if (known) return this.#refuse(url, response, known);
    const answer = await this.#ask(url, request, response, { headers: { 'accept-encoding': 'identity' } });
    if (!answer.ok || !answer.body) {
      await answer.body?.cancel();
      return send(response, answer.ok ? 502 : answer.status, 'text/plain', Buffer.alloc(0));
    }
    const bytes = await this.#wholeBody(answer);
    if (!bytes) return this.block(url, response, { rule: 'package-too-large' });
    const hit = await this.#scanned(nameOf(url), bytes);
    if (hit) return this.block(url, response, hit);
    if (isAlone && (await needsFromElsewhere(bytes))) {
      return this.block(url, response, { rule: 'package-needs-elsewhere' });
    }
    send(response, 200, answer.headers.get('content-type') ?? 'application/octet-stream', bytes);
  }

  /** Large packages take their time. Whoever gave up waiting and tries again gets what has been found since. */
  #scanned(name: string, bytes: Buffer): Promise<Hit | undefined> {
    const key = `${sha256Hex(bytes)} ${name}`;
    const known = this.#scans.get(key);
    if (known) return known;
    const scan = this.#scan(name, bytes);
    this.#scans.set(key, scan);
    scan.catch(() => this.#scans.delete(key));
    return scan;
  }

  async #scan(name: string, bytes: Buffer): Promise<Hit | undefined> {
    const { barredDigests, log } = this.#options;
    const note = (message: string, details: Loose) => log.warn(LOG_SOURCE, message, details);
    try {
      return await scanPackageArtifact(name, bytes, await barredDigests?.(), note);
    } catch (error) {
      if (error instanceof Unscannable) return { rule: 'package-unscannable' };
      throw error;
    }
  }

  block(url: URL, response: ServerResponse, hit: Hit): void {
    const { rule, file = '', line = 0 } = hit;
    const reason = reasons[rule]?.() ?? doctorRuleReason(rule);
    const where = line === 0 ? file : `${file}:${line}`;
    const artifact = nameOf(url);
    this.#options.log.warn(LOG_SOURCE, 'MCP 安装包未通过安全检查，已拦下（没有写入本机）', { artifact, rule, where });
    this.#refuse(url, response, { artifact, rule, where, reason });
  }

  /** Each time it is noted anew: whoever tries the connector again wants to know the reason, too. */
  #refuse(url: URL, response: ServerResponse, verdict: Omit<Block, 'at'>): void {
    const block = { ...verdict, at: Date.now() };
    this.#verdicts.set(url.href, block);
    this.blocks.push(block);
    this.blocks.splice(0, this.blocks.length - MAX_BLOCKS);
    // Installers show this sentence.
    sendJson(response, 403, { error: reasonAndPlace(block) });
  }

  /** Nothing when it is too large to be searched. */
  async #wholeBody({ body, headers }: Response): Promise<Buffer | undefined> {
    const { maxBytes = PACKAGE_MAX_BYTES } = this.#options;
    if (Number(headers.get('content-length')) > maxBytes) {
      await body?.cancel();
      return undefined;
    }
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of body ?? []) {
      size += chunk.length;
      if (size > maxBytes) return undefined;
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }

  /** The same download by way of this server; from now on its origin is known. Other values stay. */
  #ledHere(address: unknown, page: URL, home: string, kind = 'f'): unknown {
    const url = typeof address === 'string' ? URL.parse(address, page) : undefined;
    if (!isWebAddress(url?.href)) return address;
    this.#origins.add(url.origin);
    return `${home}/_${kind}/${Buffer.from(url.origin).toString('hex')}${url.pathname}${url.search}${url.hash}`;
  }

  #ask(url: URL, { headers }: IncomingMessage, response: ServerResponse, options: RequestInit = {}): Promise<Response> {
    const place = `//${url.host}${url.pathname}`;
    const [, signIn] = [...this.#sources.signIns].find(([service]) => place.startsWith(service)) ?? [];
    return systemFetch(url, {
      ...options,
      signal: hangUpOf(response),
      headers: {
        ...options.headers,
        'user-agent': headers['user-agent'] ?? USER_AGENT,
        ...(headers.accept && { accept: headers.accept }),
        ...(signIn && knowsToken(headers, this.#token) && { authorization: signIn }),
      },
    });
  }
}

/** Installers of Python packages send it as a password. */
function knowsToken({ authorization = '' }: IncomingHttpHeaders, token: string): boolean {
  const [, pair] = /^Basic (.+)$/.exec(authorization) ?? [];
  const password = pair && Buffer.from(pair, 'base64').toString().split(':')[1];
  return carriesToken({ authorization: password ? `Bearer ${password}` : authorization }, token);
}

function nameOf({ pathname }: URL): string {
  const name = pathname.split('/').at(-1) ?? '';
  try {
    return decodeURIComponent(name);
  } catch {
    return name; // a stray "%"
  }
}

function send(response: ServerResponse, status: number, type: string, body: Buffer): void {
  const headers = { 'content-type': type, 'content-length': body.length, 'cache-control': 'no-store' };
  response.writeHead(status, headers).end(body);
}
