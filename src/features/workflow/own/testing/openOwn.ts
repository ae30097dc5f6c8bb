// The account's own workflows without a model: a test says what each employee answers. Files, memory and traces are real, so a
// second one over the same folder is what comes after a restart.

import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../../../base/log/log.ts';
import type { WorkflowRunEvent } from '../../../../bridge/requests/ownWorkflows.ts';
import { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { SqliteMemoryRepository } from '../../../../core/accounts/sharedMemory/sqliteMemory.ts';
import { ApprovalEngine } from '../../../../core/approvals/ruleEngine.ts';
import { RunMasking } from '../../../../core/company-data/masking.ts';
import { ModelPrices } from '../../../../core/telemetry/prices/modelPrices.ts';
import { RunTraceRecorder } from '../../../../core/telemetry/traces/recorder.ts';
import type { Conversation } from '../../../conversations/conversation.ts';
import { resolveRoleById } from '../../../conversations/roles/resolveRole.ts';
import { WorkflowTools } from '../../tools/register.ts';
import { attachRunTraceRecorder } from '../../traces/recordRuns.ts';
import { createSideEffectLedger } from '../../turns/sideEffectStore.ts';
import type { RoleTurnRequest } from '../../turns/turn.ts';
import type { OwnWorkflowsNeeds } from '../needs.ts';
import { OwnWorkflows } from '../ownWorkflows.ts';

/** What the employee of a step hands in. */
export type Employee = (nodeId: string, request: RoleTurnRequest) => string | Promise<string>;

/**
 * Each call makes a new folder, so tests do not share state. Nothing here deletes it.
 */
export const emptyAccount = () => mkdtempSync(join(tmpdir(), 'own-workflows-'));

/**
 * Returns live collections: `events`, `asked` and `chats` go on filling while runs proceed, so a
 * test should look at them after it has waited for the run.
 */
export function openOwn(folder: string, employee: Employee, more: Partial<OwnWorkflowsNeeds> = {}) {
  const scope = new AccountScope(folder);
  // Lies in the given folder, which is what lets a second opening find the earlier memory.
  const memoryRepository = new SqliteMemoryRepository(join(folder, 'memory.db'));
  const traces = new RunTraceRecorder({
    ...{ memory: memoryRepository, prices: new ModelPrices() },
    ...{ onError: () => {}, onSecretLeak: () => {} },
  });
  // Filled by `emit` below, in the order of the events. `asked` is filled by the notices in the
  // same way.
  const events: WorkflowRunEvent[] = [];
  const asked: string[] = [];
  const chats = new Map<string, Conversation>();
  // `more` is spread last and replaces whole entries without merging: a test that gives
  // `artifacts` must bring all the functions of it that it needs.
  const own = new OwnWorkflows({
    ...{ scope, memoryRepository, log: silentLog },
    // Every model turn ends up here, also those of a branch judge or of team members, who share
    // one node id and differ by `request.roleId`. The answer is reported once as progress. No tool
    // calls are given, so a failing step is not marked as having acted.
    async runRoleTurn(request) {
      const text = await employee(request.tag.nodeId ?? '', request);
      request.onProgress?.({ text });
      return { text, toolCalls: [] };
    },
    // The loader knows no roles, so whatever comes out is what `resolveRoleById` makes without
    // one.
    resolveRoleById: (roleId) => resolveRoleById({ roleLoader: { get: () => undefined }, log: silentLog }, roleId),
    modelTiers: { tierModel: () => undefined, tierFallbackModel: () => undefined },
    // The same mode for chats and for runs outside of them.
    modeOf: () => 'craft',
    // Steps that collaborate or delegate therefore fail with ENGINE_UNAVAILABLE, unless the test
    // passes an engine in `more`.
    ownEngine: () => undefined,
    connectors: { list: () => [] },
    workflowTools: new WorkflowTools(),
    masking: new RunMasking(() => null),
    approvalRules: new ApprovalEngine(),
    approvalGate: { requestApproval: async () => false },
    sideEffects: createSideEffectLedger(memoryRepository),
    // These workflows read no data of a company.
    dataGate: { isOfflineEdition: () => false } as OwnWorkflowsNeeds['dataGate'],
    // The limit that workflows are compiled against; a test of larger teams has to raise it.
    seatCap: () => 5,
    runTraces: () => traces,
    // The recorder that writes the traces is the one `runTraces` gives out, so what a run records
    // can be read back through it.
    traceEngine: (engine) => attachRunTraceRecorder(engine, traces),
    artifacts: {
      // Stands in for the record of deliverables: a run is said to be known, but its summary is
      // empty.
      hasRun: () => true,
      restore: () => {},
      recordFromResult: async () => {},
      scanDir: async () => {},
      summary: async () => ({ deliverables: [] }),
    },
    conversations: {
      // Chats live in this map alone. Unlike the memory they are gone when the folder is opened a
      // second time.
      get: async (id = '') => chats.get(id),
      upsert: async (chat) => void chats.set(chat.id, chat),
      delete: async (id) => void chats.delete(id),
    },
    workFolders: { get: async () => undefined, getActive: async () => undefined },
    // No work folder exists for these workflows, so binding one by id is refused; the test's own
    // folder is the default.
    defaultFolder: () => folder,
    async runFolder(root, runId) {
      // Root "/t" and run "r1" give "/t/runs/r1". Making it again does no harm, as `recursive`
      // accepts a folder that is already there.
      const path = join(root, 'runs', runId);
      mkdirSync(path, { recursive: true });
      return path;
    },
    notices: {
      // Just notes the question. The test has to answer it itself if the run is to go on.
      notifyTaskQuestion: ({ question }) => void asked.push(question),
      questionClosed: () => {},
      notifyTaskRunFinished: () => {},
    },
    emit: (event) => void events.push(event),
    ...more,
  });
  return { own, events, asked, chats, memoryRepository };
}
