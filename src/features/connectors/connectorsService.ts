// The user's connectors: entries in the agent's settings, with what people and their company decide about them. Nothing
// unsafe is ever started, and a change that is refused writes nothing.

import { EventEmitter } from 'node:events';
import { CodedError } from '../../base/codedError.ts';
import { sanitizeMcpComponent } from '../../base/connectorToolNames.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { type AuditEntry, audit } from '../../base/log/auditTrail.ts';
import { present, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { OauthStatus } from '../../bridge/requests/connectors.ts';
import type { ConnectorSecretStore } from '../../core/accounts/secretStore.ts';
import {
  clearOauthToken,
  type LoginPage,
  readOauthAccessToken,
  readPendingOauthLoginPage,
} from '../../core/models/agentHome/connectorSignIn.ts';
import { clearAgentParked } from '../../core/models/agentHome/parkedServers.ts';
import { CONNECTOR_SECRET, storeSecret } from './connectorSecrets.ts';
import { startOnce, type TestNeeds, type TestResult } from './connectorTest.ts';
import {
  type ConnectorDef,
  type ConnectorRuntime,
  connectorSecretRefs,
  isReservedConnectorId,
  normalizeConnectorDef,
} from './definition/connectorDef.ts';
import { type Changes, hasDrifted, persist, recordOf, type Stored, userDefinition } from './persist.ts';
import { assertWritable, type Change, type LockedField } from './policy.ts';
import type { ConnectorRecord, LastTest } from './records.ts';
import {
  assertOwnPrefix,
  checkedAccess,
  checkedLevel,
  checkedTool,
  existing,
  refusedLaunch,
  type SafetyFinding,
  unknownConnector,
} from './refusals.ts';
import { ConnectorsStanding, isUsableConnector, type StandingNeeds, transportFingerprint } from './standing.ts';
import type { ApprovalSummary, ToolPolicy } from './toolLevels.ts';

export interface ConnectorsNeeds extends StandingNeeds, TestNeeds {
  readonly secrets: Pick<ConnectorSecretStore, 'get' | 'set' | 'delete'>;
  /** Why the connector must not be started; nothing when it may. */
  readonly checkLaunch: (def: ConnectorDef) => SafetyFinding | undefined;
  readonly toolTimeoutCapMs?: () => number | undefined;
  /** Lets agents work with changed entries and secrets from their next turn on. */
  readonly applyToAgents: () => Promise<unknown>;
}

interface ConnectorEvents {
  /** Calls may need something else than before. */
  approvals: [];
  /** A test begins or ends. */
  tested: [connector: ConnectorRuntime];
}

const LOG_SOURCE = 'connectors';

export class ConnectorsService extends EventEmitter<ConnectorEvents> {
  readonly #needs: ConnectorsNeeds;
  readonly #standing: ConnectorsStanding;
  #whenApplied: Promise<unknown> = Promise.resolve();
  #isToBeApplied = false;

  constructor(needs: ConnectorsNeeds) {
    super();
    this.#needs = needs;
    this.#standing = new ConnectorsStanding(needs);
  }

  /** In the order of the agent's settings; empty when they can't be read. */
  list(): readonly ConnectorRuntime[] {
    return this.#standing.list();
  }

  get(id: string): ConnectorRuntime | undefined {
    return this.list().find(({ def }) => def.id === id);
  }

  /** Ids of those that employees can use now. */
  usableIds(): readonly string[] {
    return this.list()
      .filter(isUsableConnector)
      .map(({ def }) => def.id);
  }

  /** Once agents work with the latest change, or it is known that they can't. Never fails. */
  async whenApplied(): Promise<void> {
    await this.#whenApplied;
  }

  approvalsOf(connectors: readonly ConnectorRuntime[]): readonly ApprovalSummary[] {
    return this.#standing.approvalsOf(connectors);
  }

  /** What a call needs. Nothing when the tool belongs to no connector of ours. */
  callPolicy(agentToolName: string): ToolPolicy | undefined {
    return this.#standing.callPolicy(agentToolName);
  }

  /** Like `callPolicy`, but nothing for tools that no test of the connector has found. */
  toolPolicy(agentToolName: string): ToolPolicy | undefined {
    const policy = this.#standing.callPolicy(agentToolName);
    return policy?.isListed ? policy : undefined;
  }

  /** Adds a connector or replaces the one with the same id. Levels and marks of tools stay when none are given. */
  save(input: unknown): readonly ConnectorRuntime[] {
    const stored = this.#standing.read();
    const before = userDefinition(text(record(input).id).trim(), stored);
    const def = normalizeConnectorDef(input, { allowEnvRefs: true, isKnown: before !== undefined });
    const { id, transport, ...settings } = def;
    const action = before ? 'connector.update' : 'connector.add';
    this.#assertWritable(id, { action: 'connector.update' });
    this.assertSafeLaunch(def, action);
    assertOwnPrefix(id, Object.keys(stored.servers));
    const next = { source: 'desktop' as const, ...recordOf(stored.records, id), ...settings };
    this.#change(stored, { id, transport, ...settings }, next);
    if (before) this.dropUnusedSecrets(connectorSecretRefs(before));
    audited('user', action, id, 'ok', def.approval);
    return this.list();
  }

  /** Those that a plugin bundle brought. */
  idsOfBundle(bundleId: string): readonly string[] {
    const { records, servers } = this.#standing.read();
    return Object.keys(servers).filter((id) => recordOf(records, id).bundleId === bundleId);
  }

  /** Adds the connectors of a plugin bundle, switched off. All of them or none. */
  addOfBundle(bundleId: string, defs: readonly ConnectorDef[]): void {
    if (defs.length === 0) return;
    for (const { id } of defs) this.#assertWritable(id, { action: 'connector.add' });
    const added = defs.map((def) => ({ ...def, enabled: false }));
    const records = added.map(({ id, transport: _, toolAccess, toolApprovals, ...settings }) => [
      id,
      { ...settings, source: 'bundle' as const, bundleId },
    ]);
    this.#persist(this.#standing.read(), new Map(added.map((def) => [def.id, def])), Object.fromEntries(records));
    this.emit('approvals');
  }

  /** `actor` is "system" when a rule removes it. */
  remove(id: string, actor = 'user'): readonly ConnectorRuntime[] {
    if (isReservedConnectorId(id)) throw new CodedError('RESERVED_CONNECTOR', t('应用内置的连接器不能删除'));
    this.#assertWritable(id, { action: 'connector.delete', actor });
    const stored = this.#standing.read();
    if (!Object.hasOwn(stored.servers, id)) return this.list();
    const def = userDefinition(id, stored);
    this.#persist(stored, new Map([[id, undefined]]));
    if (def) this.dropUnusedSecrets(connectorSecretRefs(def));
    audited(actor, 'connector.delete', id);
    this.emit('approvals');
    return this.list();
  }

  setEnabled(id: string, enabled: boolean): readonly ConnectorRuntime[] {
    const action = enabled ? 'connector.enable' : 'connector.disable';
    return this.#patch(id, { action, fields: ['enabled'] }, (def) => {
      if (enabled) this.assertSafeLaunch(def, action);
      return { enabled };
    });
  }

  setApproval(id: string, wanted: unknown): readonly ConnectorRuntime[] {
    const approval = checkedLevel(wanted);
    const change = { action: 'connector.approval', fields: ['approval'], reason: approval } as const;
    return this.#patch(id, change, () => ({ approval }));
  }

  /** Without a level the connector's own holds for the tool. */
  setToolApproval(id: string, tool: string, wanted: unknown, actor = 'user'): readonly ConnectorRuntime[] {
    const name = checkedTool(tool);
    const level = wanted === null ? undefined : checkedLevel(wanted);
    const change = {
      action: 'connector.tool.approval',
      recordedAs: 'connector.tool.approval.set',
      fields: ['approval'],
      actor,
      tool: name,
      reason: level ?? 'inherit',
    } as const;
    return this.#patch(id, change, ({ toolApprovals }) => ({
      toolApprovals: withValue(withValue(toolApprovals, name, undefined), sanitizeMcpComponent(name), level),
    }));
  }

  /** Without a mark its name and description tell. */
  setToolAccess(id: string, tool: string, access: unknown): readonly ConnectorRuntime[] {
    const name = checkedTool(tool);
    const mark = checkedAccess(access);
    const reason = mark ?? 'heuristic';
    const change = { action: 'connector.tool.access', fields: ['approval'], tool: name, reason } as const;
    return this.#patch(id, change, ({ toolAccess }) => ({
      toolAccess: withValue(toolAccess, name, mark),
    }));
  }

  /** Variables that the registry demands of the connector's program. */
  applyRegistryEnv(id: string, env: Readonly<Record<string, string>>, registry: string): readonly ConnectorRuntime[] {
    if (isReservedConnectorId(id)) return this.list();
    this.#assertWritable(id, { action: 'connector.update', fields: [], actor: 'system' });
    const stored = this.#standing.read();
    const def = existing(id, stored);
    if (def.transport.kind !== 'stdio') return this.list();
    const transport = { ...def.transport, env: { ...def.transport.env, ...env } };
    this.#persist(stored, new Map([[id, { ...def, transport }]]));
    audited('system', 'connector.registry_env', id, 'ok', `${registry}: ${Object.keys(env).join()}`);
    return this.list();
  }

  /** Starts the connector once, apart from the agent, and notes the tools that it has. Fails when the account changes. */
  async test(id: string, longestMs?: number): Promise<ConnectorRuntime> {
    const before = this.get(id);
    if (!before) throw unknownConnector(id);
    const { underTest } = this.#standing;
    if (underTest.has(id)) return before;
    underTest.add(id);
    this.emit('tested', { ...before, status: 'starting' });
    const home = this.#needs.agentHome();
    const result = await this.#start(before.def, longestMs).finally(() => underTest.delete(id));
    // Under the same id there may be another connector by now.
    if (this.#needs.agentHome() !== home) {
      throw new CodedError('AUTH_ACCOUNT_CHANGED', t('登录的账号已经变了，这次操作没有完成'));
    }
    if (result.ok) this.clearAgentPark(id);
    this.#noteTest(before.def, result);
    const after = this.get(id) ?? {
      ...before,
      status: result.ok ? 'ready' : 'error',
      updatedAt: this.#standing.now(),
    };
    this.emit('tested', after);
    return after;
  }

  async #start(def: ConnectorDef, longestMs: number | undefined): Promise<TestResult> {
    const { checkLaunch, log, secrets } = this.#needs;
    const finding = checkLaunch(def);
    if (finding) {
      const { rule } = finding;
      audited('user', 'connector.test', def.id, 'fail', `mcp-guard:${rule}`);
      log.warn(LOG_SOURCE, 'mcp-guard: unsafe connector launch, test skipped (not started)', { id: def.id, rule });
      return { ok: false, tools: [], error: refusedLaunch(def, finding) };
    }
    const resolveSecret = (ref: string) => secrets.get(ref);
    return startOnce(def, this.#needs, { resolveSecret, agentHome: this.#standing.home(), longestMs });
  }

  /** Tools whose names are taken are kept from the agent from now on. */
  #noteTest(def: ConnectorDef, { ok, tools, error }: TestResult): void {
    const { id } = def;
    try {
      const stored = this.#standing.read();
      if (!Object.hasOwn(stored.servers, id)) return;
      const lastTest: LastTest = {
        status: ok ? 'ready' : 'error',
        tools,
        ...(error && { lastError: error }),
        at: this.#standing.now(),
        fingerprint: transportFingerprint(def),
      };
      this.#persist(stored, new Map(), { [id]: { ...recordOf(stored.records, id), lastTest } });
      this.emit('approvals');
    } catch (failure) {
      const details = { id, error: messageOf(failure) };
      this.#needs.log.warn(LOG_SOURCE, 'connectors: failed to update collision excludes', details);
    }
  }

  oauthStatus(id: string): OauthStatus {
    return readOauthAccessToken(this.#standing.home(), id, this.#standing.now()).status;
  }

  oauthLoginPage(id: string): LoginPage | undefined {
    return readPendingOauthLoginPage(this.#standing.home(), id, this.#standing.now());
  }

  oauthLogout(id: string): { readonly ok: boolean; readonly message?: string } {
    const def = this.get(id)?.def;
    if (!def) throw unknownConnector(id);
    if (def.auth.kind !== 'oauth') return { ok: false, message: t('这个连接器不是登录授权型') };
    const ok = clearOauthToken(this.#standing.home(), id);
    audited('user', 'connector.oauth.logout', id, ok ? 'ok' : 'fail');
    return ok ? { ok } : { ok, message: t('清除凭据失败') };
  }

  /** The agent tries the connector again at once. */
  clearAgentPark(id: string): void {
    clearAgentParked(this.#standing.home(), [id]);
  }

  /** Brings the agent's settings in line with what the company decides. True when it wrote. */
  enforceGovernance(): boolean {
    let stored: Stored;
    try {
      stored = this.#standing.read();
    } catch {
      // Nothing can be written there before it is repaired.
      return false;
    }
    const { records, servers } = stored;
    const hasChanged = this.#standing
      .definitions(stored)
      .some((def) => hasDrifted(def, this.#standing.effective(def), servers[def.id], recordOf(records, def.id)));
    if (!hasChanged) return false;
    this.#persist(stored, new Map());
    this.emit('approvals');
    return true;
  }

  /** Switches off what the rules no longer let start, and gives the ids. */
  disableUnsafe(): readonly string[] {
    return this.list()
      .filter(({ def }) => def.enabled && this.#disableIfUnsafe(def))
      .map(({ def }) => def.id);
  }

  #disableIfUnsafe(def: ConnectorDef): boolean {
    const rule = this.#needs.checkLaunch(def)?.rule;
    if (rule === undefined) return false;
    const { id } = def;
    const { log } = this.#needs;
    const change = { action: 'connector.disable', fields: ['enabled'], actor: 'system' } as const;
    try {
      this.#patch(id, { ...change, reason: `mcp-guard:${rule}` }, () => ({ enabled: false }));
      log.warn(LOG_SOURCE, 'mcp-guard: disabled connector with unsafe launch', { id, rule });
      return true;
    } catch (error) {
      const details = { id, rule, error: messageOf(error) };
      log.warn(LOG_SOURCE, 'mcp-guard: failed to disable connector with unsafe launch', details);
      return false;
    }
  }

  /** Fails when it can't be stored. Agents that run learn of a new value too. */
  setSecret(ref: string, value: string): { readonly ok: true } {
    if (storeSecret(this.#needs.secrets, ref, value) && this.#usedSecrets().has(ref)) this.#tellAgents();
    return { ok: true };
  }

  /** Deletes those of these secrets that no connector uses any more. Others than connectors' stay. */
  dropUnusedSecrets(refs: readonly string[]): void {
    try {
      const used = this.#usedSecrets();
      const unused = refs.filter((ref) => ref.startsWith(CONNECTOR_SECRET) && !used.has(ref));
      if (unused.length === 0) return;
      this.#needs.secrets.delete(...unused);
      audited('user', 'connector.secret.clear', unused.join());
    } catch (error) {
      const details = { error: messageOf(error) };
      this.#needs.log.warn(LOG_SOURCE, 'connectors: failed to clean up unused secrets', details);
    }
  }

  /** Fails when the settings can't be read: then nobody knows. */
  #usedSecrets(): ReadonlySet<string> {
    return new Set(this.#standing.definitions(this.#standing.read()).flatMap(connectorSecretRefs));
  }

  /** Fails when the connector must not be started. */
  assertSafeLaunch(def: ConnectorDef, action: string): void {
    const finding = this.#needs.checkLaunch(def);
    if (!finding) return;
    const { rule } = finding;
    audited('user', action, def.id, 'fail', `mcp-guard:${rule}`);
    this.#needs.log.warn(LOG_SOURCE, 'mcp-guard: unsafe connector launch rejected', { id: def.id, rule });
    throw new CodedError('UNSAFE_CONNECTOR', refusedLaunch(def, finding));
  }

  #assertWritable(id: string, change: Change): void {
    assertWritable(this.#needs.governance, id, change);
  }

  #patch(
    id: string,
    change: Patch,
    edit: (def: ConnectorDef) => Partial<ConnectorRecord>,
  ): readonly ConnectorRuntime[] {
    this.#assertWritable(id, change);
    const stored = this.#standing.read();
    const def = existing(id, stored);
    const edited = edit(def);
    // The level isn't among them: what nobody has chosen stays open.
    const { name, auth, enabled, startupTimeoutMs, toolTimeoutMs } = def;
    const known = { ...recordOf(stored.records, id), name, auth, enabled, startupTimeoutMs, toolTimeoutMs };
    this.#change(stored, { ...def, ...edited }, { ...known, ...edited });
    const { action, recordedAs = action, actor = 'user', reason, tool } = change;
    audited(actor, recordedAs, tool === undefined ? id : `${id}/${tool}`, 'ok', reason);
    return this.list();
  }

  #change(stored: Stored, def: ConnectorDef, settings: ConnectorRecord): void {
    const { toolApprovals, toolAccess } = settings;
    const whole = present({ ...def, toolApprovals, toolAccess });
    this.#persist(stored, new Map([[def.id, whole]]), { [def.id]: present(settings) });
    this.emit('approvals');
  }

  #persist(stored: Stored, changes: Changes, newRecords = {}): void {
    const { records, toolTimeoutCapMs } = this.#needs;
    const { collisions, effective } = this.#standing;
    const needs = { records, effective, collisions, toolTimeoutCapMs: toolTimeoutCapMs?.() };
    if (persist(stored, { defs: changes, records: newRecords }, needs)) this.#tellAgents();
  }

  /** Changes that are made together are applied once. */
  #tellAgents(): void {
    if (this.#isToBeApplied) return;
    this.#isToBeApplied = true;
    this.#whenApplied = this.#whenApplied
      .then(() => {
        this.#isToBeApplied = false;
        return this.#needs.applyToAgents();
      })
      .catch((error) => {
        const details = { error: messageOf(error) };
        this.#needs.log.warn(LOG_SOURCE, 'connectors: agent reload after mcp_servers change failed', details);
      });
  }
}

interface Patch extends Change {
  readonly fields: readonly LockedField[];
  /** In the audit trail, where it differs from the action. */
  readonly recordedAs?: string;
  readonly tool?: string;
  readonly reason?: string;
}

function audited(
  actor: string,
  action: string,
  subject: string,
  result: AuditEntry['result'] = 'ok',
  reason = '',
): void {
  audit({ actor, action, result, subject, ...(reason && { reason }) });
}

/** Without a value the entry goes; nothing when none remains. */
function withValue<Value>(
  values: Readonly<Record<string, Value>> | undefined,
  name: string,
  value: Value | undefined,
): Readonly<Record<string, Value>> | undefined {
  const others = Object.entries(values ?? {}).filter(([each]) => each !== name);
  const all = value === undefined ? others : [...others, [name, value] as const];
  return all.length > 0 ? Object.fromEntries(all) : undefined;
}
