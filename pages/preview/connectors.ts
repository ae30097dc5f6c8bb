// The connectors of the scripted main process.

import type { AssistantScan, ImportItem, ItemResult } from '../../src/bridge/requests/assistantImport.ts';
import type { ConnectorCatalogEntry, ConnectorMarket } from '../../src/bridge/requests/connectorMarket.ts';
import type { ConnectorDef, ConnectorRuntime, ConnectorToolState } from '../../src/bridge/requests/connectors.ts';

/**
 * Holds a list of connectors that can be added, changed, tested and removed, a market to add them
 * from, and a scan of what other assistants have. Small builders fill in the usual fields, so each
 * example spells out just what is special about it. The list lives in a closure variable, and
 * edits replace it with a new array that most calls hand back. Besides returning its result, a
 * test reports the connector through the callback given to the factory. The import part stands
 * alone and doesn't touch that list.
 */
const tool = (name: string, description: string, access: ConnectorToolState['access']): ConnectorToolState => ({
  name,
  description,
  collided: false,
  access,
  accessSource: 'heuristic',
  approval: access === 'read' ? 'auto' : 'ask',
});

/**
 * Spread first wherever a definition is built, so that fields written after it win, as the
 * calendar's auth does.
 */
const usual: Omit<ConnectorDef, 'id' | 'name' | 'transport'> = {
  auth: { kind: 'none' },
  enabled: true,
  approval: 'ask_write',
  startupTimeoutMs: 60_000,
  toolTimeoutMs: 120_000,
};

/**
 * The last parameter is spread at the end and so overrides any default, even the transport.
 * Without it an offer is a database program started as "npx -y" with its id.
 */
const offered = (
  id: string,
  name: string,
  description: string,
  fields: Partial<ConnectorCatalogEntry> = {},
): ConnectorCatalogEntry => ({
  id,
  name,
  description,
  category: 'database',
  categoryLabel: 'Databases',
  icon: '',
  transport: { kind: 'stdio', command: 'npx', args: ['-y', id] },
  auth: 'none',
  fields: [],
  approval: 'ask_write',
  requires: 'managed',
  ...fields,
});

/**
 * Between them the offers cover a form with a plain and a secret field, a program that needs uv,
 * and a remote service with OAuth sign-in.
 */
const offers = [
  offered('mysql', 'MySQL', 'Queries MySQL databases and shows their tables; read-only unless you change it', {
    homepage: 'https://mysql.example',
    fields: [
      {
        key: 'MYSQL_HOST',
        target: 'env',
        label: 'Server',
        placeholder: 'db.company.com',
        required: true,
        secret: false,
      },
      {
        key: 'MYSQL_PASS',
        target: 'env',
        label: 'Password',
        hint: 'Of a user who may only read',
        applyUrl: 'https://mysql.example/users',
        required: true,
        secret: true,
      },
    ],
  }),
  offered('postgres', 'PostgreSQL', 'Queries PostgreSQL databases; read-only', { requires: 'uv' }),
  offered('notion', 'Notion', 'Searches, reads and writes pages and databases in Notion', {
    category: 'docs',
    categoryLabel: 'Documents and knowledge',
    transport: { kind: 'http', url: 'https://notion.example/mcp' },
    auth: 'oauth',
  }),
];

/**
 * PostgreSQL is the odd one twice over: it isn't verified, and it requires uv, which programs
 * reports as absent. The other two offers keep the default requirement, which is present.
 */
const market: ConnectorMarket = {
  offers: offers.map((entry) => ({ ...entry, verified: entry.id !== 'postgres' })),
  programs: { managed: true, uv: false },
};

export function scriptedConnectors(changed: (connector: ConnectorRuntime) => void) {
  // One connector is ready and one still waits for sign-in. The third tool of the first is spread
  // from the builder and then marked, because the builder sets collided to false.
  let connectors: readonly ConnectorRuntime[] = [
    {
      def: {
        ...usual,
        id: 'tickets',
        name: 'Tickets',
        transport: { kind: 'http', url: 'https://tickets.example/mcp' },
      },
      authorized: true,
      status: 'ready',
      tools: [
        tool('list_tickets', 'Lists the open tickets of a team', 'read'),
        tool('close_ticket', 'Closes a ticket with a remark for its author', 'write'),
        { ...tool('helper', '', 'write'), collided: true, poisoned: true },
      ],
      updatedAt: Date.now(),
    },
    {
      def: {
        ...usual,
        id: 'calendar',
        name: 'Calendar',
        transport: { kind: 'http', url: 'https://calendar.example/mcp' },
        auth: { kind: 'oauth', issuer: '' },
      },
      authorized: false,
      status: 'idle',
      tools: [],
      oauth: { state: 'logged_out', canRefresh: false },
      updatedAt: 0,
    },
  ];
  // Maps to a new array and leaves the other connectors as the same objects. An unknown id changes
  // nothing and still returns the list.
  const change = async (id: string, edit: (connector: ConnectorRuntime) => ConnectorRuntime) => {
    connectors = connectors.map((one) => (one.def.id === id ? edit(one) : one));
    return connectors;
  };
  // Merges the changes into the definition and derives the status from them: enabled false gives
  // 'disabled', enabled true gives 'ready'.
  const set = (id: string, changes: Partial<ConnectorDef>) =>
    change(id, (one) => ({
      ...one,
      status: changes.enabled === false ? 'disabled' : 'ready',
      def: { ...one.def, ...changes },
    }));
  return {
    list: async () => connectors,
    toolTexts: async () => ({}),
    market: async () => market,
    marketEntry: async (id: string) => offers.find((entry) => entry.id === id),
    add: async (id: string) => {
      // An id that isn't among the offers is accepted too, and then serves as the connector's
      // name.
      const entry = offers.find((one) => one.id === id);
      const def = { ...usual, id, name: entry?.name ?? id, transport: { kind: 'http', url: '' } } as const;
      const tools = [tool('query', 'Runs a query', 'read')];
      connectors = [...connectors, { def, authorized: true, status: 'ready', tools, updatedAt: Date.now() }];
      return { connectors };
    },
    save: async ({ id = '', ...given }: Partial<ConnectorDef>) => {
      // The order of the spreads matters: the id is the fallback name and may be overridden by a
      // given one, while the id itself comes last.
      const def = { ...usual, name: id, transport: { kind: 'http', url: '' }, ...given, id } as ConnectorDef;
      const others = connectors.filter((one) => one.def.id !== id);
      // A saved connector loses its tools and goes back to 'idle', since they belonged to the
      // earlier definition; test fills them again. It also moves to the end of the list.
      connectors = [...others, { def, authorized: true, status: 'idle', tools: [], updatedAt: 0 }];
      return connectors;
    },
    remove: async (id: string) => {
      connectors = connectors.filter(({ def }) => def.id !== id);
      return connectors;
    },
    setEnabled: (id: string, enabled: boolean) => set(id, { enabled }),
    setApproval: (id: string, approval: ConnectorDef['approval']) => set(id, { approval }),
    // Null takes the override away by setting it to undefined; the tool's own approval field is
    // left alone.
    setToolApproval: (id: string, name: string, approval: ConnectorDef['approval'] | null) =>
      change(id, (one) => ({
        ...one,
        tools: one.tools.map((each) =>
          each.name === name ? { ...each, approvalOverride: approval ?? undefined } : each,
        ) as readonly ConnectorToolState[],
      })),
    setToolAccess: (id: string, name: string, access: ConnectorToolState['access'] | null) =>
      change(id, (one) => ({
        ...one,
        tools: one.tools.map((each) => (each.name === name && access ? { ...each, access } : each)),
      })),
    test: async (id: string) => {
      // Replaces whatever tools the connector had with one search tool.
      await change(id, (one) => ({ ...one, status: 'ready', tools: [tool('search', 'Finds everything', 'read')] }));
      // Read again from the list because change returns all connectors. For an unknown id this is
      // undefined, and the callback is not called.
      const [tested] = connectors.filter(({ def }) => def.id === id);
      if (tested) changed(tested);
      return tested;
    },
    signIn: async () => ({ ok: true }),
    // Here ok is false together with pending true, so a caller can tell a sign-in still under way
    // from one that failed.
    reopenSignIn: async () => ({ ok: false, pending: true }),
    signOut: async () => ({ ok: true }),
  };
}

/**
 * The title falls back to the id, and the defaults describe an importable connector; an example
 * overrides what differs.
 */
const found = (id: string, fields: Partial<ImportItem>): ImportItem => ({
  id,
  title: id,
  sourceLabel: 'Claude Code',
  kind: 'connector',
  importable: true,
  ...fields,
});

/**
 * The last argument is in plain quotes, not backticks, so the ${...} stays literal text: a
 * reference to a secret, not its value. The scan names the same API_KEY among the secrets to fill.
 */
const crm: ConnectorDef = {
  ...usual,
  id: 'crm',
  name: 'crm',
  transport: {
    kind: 'stdio',
    command: 'npx',
    args: ['-y', '@crm/mcp', '--api-key', '${secret:connector:crm.API_KEY}'],
  },
};

/** What other assistants on this computer have. */
export const scriptedImport = {
  // Covers the cases a page has to show: a file that can't be read, a connector that lacks a
  // secret, one that can't be imported and says why, and two items that aren't connectors.
  scan: async (): Promise<AssistantScan> => ({
    files: [{ path: '/home/ann/.codex/config.toml', sourceLabel: 'Codex CLI', problem: '文件内容有误，无法识别' }],
    items: [
      found('crm', { connector: crm, secretsToFill: ['API_KEY'] }),
      found('tickets', { sourceLabel: 'Cursor', importable: false, reason: '已有同名的连接器' }),
      found('notes', { kind: 'instructions', title: 'CLAUDE.md', instructions: 'Answer briefly.' }),
      found('push', { kind: 'command-rule', rule: { prefix: ['git', 'push'], decision: 'deny' } }),
    ],
  }),
  // Reports each id as imported, in the order given.
  run: async (ids: readonly string[]) => ({
    results: ids.map((id): ItemResult => ({ id, title: id, status: 'imported' })),
  }),
};
