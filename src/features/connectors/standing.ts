// How the user's connectors stand now: as the agent's settings have them, with the company's word, the last test and what
// the agent itself reports.

import { TOOL_ROWS } from '../../../agent/contract.ts';
import { canonicalJson } from '../../base/canonicalJson.ts';
import { CodedError } from '../../base/codedError.ts';
import { agentToolSuffixes } from '../../base/connectorToolNames.ts';
import { sha256Hex } from '../../base/digest.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { ConnectorToolState } from '../../bridge/requests/connectors.ts';
import type { ConnectorSecretStore } from '../../core/accounts/secretStore.ts';
import type { Lookup } from '../../core/governance/locks.ts';
import { readQuorvaneConfigDocument } from '../../core/models/agentHome/configFile.ts';
import { readOauthAccessToken } from '../../core/models/agentHome/connectorSignIn.ts';
import { describeAgentParked, readAgentParked } from '../../core/models/agentHome/parkedServers.ts';
import { detectToolCollisions, type ToolCollision } from './definition/collisions.ts';
import { type ConnectorDef, type ConnectorRuntime, connectorSecretRefs } from './definition/connectorDef.ts';
import { effectiveToolApproval } from './definition/toolAccess.ts';
import { isOn, recordOf, type Stored, userDefinition } from './persist.ts';
import { applyForced, type Forced, forcedFor } from './policy.ts';
import type { ConnectorRecord, ConnectorRecords, LastTest, Records } from './records.ts';
import { type ApprovalSummary, approvalSummary, findConnector, type ToolPolicy } from './toolLevels.ts';

export interface StandingNeeds {
  /**
   * Asked again at each use; an empty answer means that there is no home yet.
   */
  readonly agentHome: () => string;
  readonly records: ConnectorRecords;
  readonly secrets: Pick<ConnectorSecretStore, 'get'>;
  readonly governance: Lookup;
  /** Names that the agent's own tools have taken. */
  readonly builtinToolNames?: ReadonlySet<string>;
  /** The rule that a tool's words break, as they want to direct the model. */
  readonly toolPoisonRule: (name: string, description: string) => string | undefined;
  readonly log: Log;
  readonly now?: () => number;
}

/**
 * Used when the needs name no tools of the agent.
 */
const ownTools: ReadonlySet<string> = new Set(TOOL_ROWS.keys());
/** Before the agent's own words about a connector that it leaves alone: pages show them as they are. */
const PARKED = 'ConnectorParkedError: ';

/**
 * Keeps no copy of the settings: each look reads them and the records anew, lays the company's
 * decisions over the user's definitions, marks tools that clash or give orders, and only then
 * works out each connector's state. The one thing that changes in here is `underTest`.
 */
export class ConnectorsStanding {
  /**
   * Ids of connectors whose test is running. Nothing in this class fills it: whoever adds an id
   * must take it out again, or the connector stays at "starting".
   */
  readonly underTest = new Set<string>();
  readonly now: () => number;
  readonly #needs: StandingNeeds;

  constructor(needs: StandingNeeds) {
    this.#needs = needs;
    this.now = needs.now ?? Date.now;
  }

  home(): string {
    const home = this.#needs.agentHome();
    if (!home) throw new CodedError('NO_AGENT_HOME', t('智能体还没有准备好，请稍后再试'));
    return home;
  }

  /** Fails when the agent's settings are damaged. */
  read(): Stored {
    const home = this.home();
    const config = readQuorvaneConfigDocument(home);
    if (!config) throw new CodedError('AGENT_CONFIG_CORRUPT', t('智能体配置文件无法解析，请先修复 config.yaml'));
    const servers = record(config.mcp_servers);
    return { home, servers, records: this.#needs.records.read(Object.keys(servers)) };
  }

  /** As the user set them. */
  definitions(stored: Stored): readonly ConnectorDef[] {
    // An entry that yields no definition is left out, so there can be fewer definitions than
    // entries in the settings.
    return Object.keys(stored.servers).flatMap((id) => userDefinition(id, stored) ?? []);
  }

  /** What the company decides about the connector. */
  forcedFor(id: string): Forced | undefined {
    return forcedFor(this.#needs.governance, id);
  }

  /**
   * A field and not a method, since it is handed to `map` without its object.
   */
  readonly effective = (def: ConnectorDef): ConnectorDef => applyForced(def, this.forcedFor(def.id));

  /** In the order of the agent's settings; empty when they can't be read. */
  list(): readonly ConnectorRuntime[] {
    // An error about any single connector also ends here, and empties the whole list.
    try {
      const stored = this.read();
      // The company's word comes first, because whether a connector is on and whether its test
      // still holds are judged by the definition in force.
      const defs = this.definitions(stored).map(this.effective);
      const collisions = this.collisions(defs, stored.records);
      return defs.map((def) => this.#runtime(def, stored, collisions.get(def.id) ?? []));
    } catch (error) {
      this.#needs.log.warn('connectors', 'connectors: failed to read agent config', { error: messageOf(error) });
      return [];
    }
  }

  /** Tools that the agent isn't offered are marked. */
  readonly collisions = (
    defs: readonly ConnectorDef[],
    records: Records,
  ): ReadonlyMap<string, readonly ToolCollision[]> => {
    const { builtinToolNames = ownTools, toolPoisonRule } = this.#needs;
    const connectors = defs.map((def) => ({
      id: def.id,
      active: isOn(def),
      tools: freshTest(def, recordOf(records, def.id))?.tools ?? [],
    }));
    const found = detectToolCollisions(connectors, builtinToolNames);
    // Clashes and tested tools are paired by position, so detectToolCollisions must return one
    // entry for each tool, in the same order.
    const marked = connectors.map(({ id, tools }) => {
      const collisions = (found.get(id) ?? []).map((tool, index) => {
        const { description = '', poisoned } = tools[index] ?? {};
        // Either the mark kept with the test or a rule broken now is enough; a tool without a name
        // isn't judged. Poisoned tools are marked as collided as well, which is the mark for tools
        // that aren't offered.
        const isPoisoned = tool.name !== '' && (poisoned || toolPoisonRule(tool.name, description) !== undefined);
        return isPoisoned ? { ...tool, collided: true, poisoned: true as const } : tool;
      });
      return [id, collisions] as const;
    });
    return new Map(marked);
  };

  approvalsOf(connectors: readonly ConnectorRuntime[]): readonly ApprovalSummary[] {
    return connectors.map((connector) => approvalSummary(connector, this.forcedFor(connector.def.id)));
  }

  /** What a call needs. Nothing when the tool belongs to no connector of ours. */
  callPolicy(agentToolName: string): (ToolPolicy & { readonly isListed: boolean }) | undefined {
    // Spares reading the settings for names that can't belong to a connector.
    if (!agentToolName.startsWith('mcp_')) return undefined;
    const connectors = this.list();
    const found = findConnector(this.approvalsOf(connectors), agentToolName);
    if (!found) return undefined;
    const { id, name, approval, tools } = found.connector;
    const connector = connectors.find(({ def }) => def.id === id);
    // Missing when the connector has no test that still holds, as its tools come from there.
    const known = connector?.tools.find((tool) => agentToolSuffixes(id, tool.name).includes(found.suffix));
    const own = tools?.get(found.suffix);
    // A listed tool tells by its own override; for an unlisted one, an entry in the summary has to
    // do.
    const isToolsOwn = known ? known.approvalOverride !== undefined : own !== undefined;
    const isConnectors = recordOf(this.read().records, id).approval !== undefined || this.forcedFor(id) !== undefined;
    // A tool that isn't listed goes by its suffix and counts as writing, so it can't pass as a
    // reading one. `isAutoToRead` looks at the tool's override first: a reading tool whose
    // override is something other than "ask_write" gives false, even if its connector has
    // "ask_write".
    return {
      connectorId: id,
      connectorName: name,
      tool: known?.name ?? found.suffix,
      access: known?.access ?? 'write',
      decision: own ?? approval,
      isChosen: isToolsOwn || isConnectors,
      isAutoToRead: known?.access === 'read' && (known.approvalOverride ?? connector?.def.approval) === 'ask_write',
      isListed: known !== undefined,
    };
  }

  #runtime(def: ConnectorDef, { home, records }: Stored, collisions: readonly ToolCollision[]): ConnectorRuntime {
    const { id, auth } = def;
    const test = freshTest(def, recordOf(records, id));
    const isTested = this.underTest.has(id);
    // Not looked up during a test or for a connector that is off, as neither state would show it.
    const parked = isOn(def) && !isTested ? readAgentParked(home, id, this.now()) : undefined;
    // The last test outranks the agent's report: parked without a valid test gives "error", while
    // a test with another status keeps it, and then the agent's words aren't shown. A running test
    // overrides both, and being off overrides everything.
    const idle = test?.status ?? (parked ? 'error' : 'idle');
    const active = isTested ? 'starting' : idle;
    const status = isOn(def) ? active : 'disabled';
    // The agent knows the cause; a test often knows only that the connection ended.
    const parkedError = status === 'error' && parked ? PARKED + describeAgentParked(parked) : undefined;
    const lastError = parkedError ?? test?.lastError;
    const oauth = auth.kind === 'oauth' ? readOauthAccessToken(home, id, this.now()).status : undefined;
    // True for a connector that needs no secrets, since `every` holds for an empty list.
    const hasSecrets = connectorSecretRefs(def).every((ref) => this.#needs.secrets.get(ref));
    return {
      def,
      authorized: hasSecrets && (!oauth || oauth.state === 'logged_in'),
      status,
      tools: collisions.map((tool) => toolState(def, tool)),
      ...(lastError && { lastError }),
      ...(oauth && { oauth }),
      updatedAt: test?.at ?? 0,
    };
  }
}

/** Employees can work with it, unless their chat does without it. */
export const isUsableConnector = ({ authorized, status }: ConnectorRuntime): boolean =>
  authorized && status !== 'disabled';

/**
 * Covers the transport alone: a new approval level keeps the last test valid, while a changed
 * transport drops it together with the tools it found.
 */
export const transportFingerprint = ({ transport }: ConnectorDef): string => sha256Hex(canonicalJson(transport));

/** A test says nothing about a connector that starts otherwise by now. */
const freshTest = (def: ConnectorDef, { lastTest }: ConnectorRecord): LastTest | undefined =>
  lastTest?.fingerprint === transportFingerprint(def) ? lastTest : undefined;

/**
 * The agent's name for the tool is left out. The override is set only if there is one, since
 * callPolicy takes its presence as the user's or company's choice for this tool.
 */
function toolState(def: ConnectorDef, { agentName: _, ...tool }: ToolCollision): ConnectorToolState {
  const { override, ...level } = effectiveToolApproval(def, tool.name, tool.description);
  return { ...tool, ...level, ...(override && { approvalOverride: override }) };
}
