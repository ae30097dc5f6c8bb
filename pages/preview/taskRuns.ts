// A run as the scripted main process drives it: `?steps=30` gives the first task so many, and it works on them for as long as
// somebody looks.

import type { TaskRunEvent, TaskRunNews } from '../../src/bridge/requests/taskRuns.ts';
import type { RunVerdict, TaskNodeState } from '../../src/bridge/requests/tasks.ts';
import type { Utterance } from '../bridge.ts';

interface RunNeeds {
  readonly push: (name: string, payload: unknown) => void;
  readonly hear: (name: string) => unknown;
  readonly wait: (ms: number) => Promise<unknown>;
}

/**
 * One text for all steps: work() sends it in pieces of 12 characters and then once more as a
 * whole.
 */
const words =
  'The total is 14 % above last year. **North** grew most; what went down is mostly the old price list, which still counts for three customers.\n\n| Region | Sales |\n|---|---|\n| North | 412,000 |\n| South | 287,500 |';

/**
 * A gate that passes has no details; one that fails carries a single fixed one.
 */
const gate = (pass: boolean, summary: string) => ({
  pass,
  summary,
  details: pass ? [] : [{ text: 'R003: no source' }],
});
/**
 * Every run gets this same object, and computedAt is the time at which the module was loaded, not
 * the end of the run.
 */
const verdict: RunVerdict = {
  overall: 'unqualified',
  goal: gate(true, '12 of 12 requirements are met.'),
  process: gate(true, 'Nothing was done that nobody asked for.'),
  quality: gate(false, 'One figure has no source.'),
  suggestedRedoNodeIds: ['s1'],
  computedAt: Date.now(),
};

/**
 * One stop flag and one transcript serve all runs driven from here. The transcript is keyed by
 * node, so a later run that works on 's1' again replaces what 's1' said before.
 */
export function scriptedTaskRuns({ push, hear, wait }: RunNeeds) {
  const tell = (runId: string, news: TaskRunNews) =>
    push('run-event', { runId, groupSessionId: '', at: Date.now(), ...news } satisfies TaskRunEvent);
  let isStopped = false;
  // A Map keeps a key in its first place when it is set again, so the finished utterance stays
  // where the step began in the transcript.
  const said = new Map<string, Utterance>();

  /** Says its words, piece by piece. */
  async function work(runId: string, nodeId: string, nodeStates: Record<string, TaskNodeState>) {
    const utterance: Utterance = {
      id: `said-${nodeId}`,
      speakerId: 'general_assistant',
      speakerName: 'Quorvane',
      content: '',
      kind: 'node',
      timestamp: Date.now(),
      nodeId,
    };
    tell(runId, { kind: 'node-entered', nodeId, nodeStates });
    // Stored before the first piece goes out: a transcript read in the middle of a step already
    // has the utterance, with empty content.
    said.set(nodeId, utterance);
    tell(runId, { kind: 'utterance', utterance, nodeId });
    const call = { toolUseId: `call-${nodeId}`, toolName: 'read_file', toolInput: { path: 'sales.xlsx' } };
    // Both states carry the same toolUseId, so the running and the completed entry can be
    // recognised as one call.
    const calls = (status: 'running' | 'completed') => [{ ...call, status, startedAt: Date.now() }];
    tell(runId, { kind: 'utterance-delta', nodeId, delta: { utteranceId: utterance.id, toolCalls: calls('running') } });
    await wait(700);
    // Offsets run 0, 12, 24 and so on, and slice() makes the last piece as short as what is left.
    // The flag is read before each piece, so a stop during the 700 ms above means that no piece is
    // sent.
    for (let offset = 0; offset < words.length && !isStopped; offset += 12) {
      const text = words.slice(offset, offset + 12);
      tell(runId, { kind: 'utterance-delta', nodeId, delta: { utteranceId: utterance.id, offset, text } });
      await wait(80);
    }
    // A new object with the same id, so the empty utterance that was sent at the start isn't
    // changed afterwards.
    const finished = { ...utterance, content: words, toolCalls: calls('completed') };
    said.set(nodeId, finished);
    tell(runId, { kind: 'utterance', utterance: finished, nodeId });
  }

  return {
    /** One step after the other, from the first that isn't done. */
    async drive(runId: string, nodeStates: Record<string, TaskNodeState>): Promise<'success' | 'cancelled'> {
      // A stop counts only for the run under way; without this reset, the next drive would end as
      // cancelled after its first step.
      isStopped = false;
      // The order of the keys is the order of the steps. Names such as 's0' keep the order in
      // which the caller added them.
      for (const nodeId of Object.keys(nodeStates)) {
        // Lets a run go on where it ended: with s0 done and s1 not, it starts with s1.
        if (nodeStates[nodeId] === 'done') continue;
        // This writes into the caller's object, which therefore shows how far the run came. The
        // events of a step get copies, so that later steps don't change news already sent.
        nodeStates[nodeId] = 'running';
        await work(runId, nodeId, { ...nodeStates });
        // Has to come before the step is marked done. A stopped step stays 'running', so another
        // drive with the same states works on it again.
        if (isStopped) {
          tell(runId, { kind: 'run-cancelled', nodeStates });
          return 'cancelled';
        }
        nodeStates[nodeId] = 'done';
        tell(runId, { kind: 'node-completed', nodeId, nodeStates: { ...nodeStates } });
        tell(runId, { kind: 'run-spend', spend: { limitOrvel: 2000, usedOrvel: 12.4, grants: 0 } });
      }
      // Also reached at once when every step was done already. The verdict follows the completion
      // as news of its own.
      tell(runId, { kind: 'run-completed', nodeStates });
      tell(runId, { kind: 'run-verdict', runVerdict: verdict });
      return 'success';
    },
    methods: {
      stopTaskRun: () => {
        isStopped = true;
      },
      onWorkspaceTaskRunEvent: hear('run-event'),
      workspaceTaskRunTranscript: async () => ({ utterances: [...said.values()], earlier: {}, dependencies: [] }),
      workspaceTaskRunFiles: async () => ({
        deliverables: [{ path: '/work/report.md', size: 2048 }],
        intermediates: [],
      }),
      // Only an id that ends in '-1' has a verdict: 'run-1' does, 'run-2' and 'run-11' don't.
      workspaceTaskRunVerdictGet: async (runId: string) =>
        runId.endsWith('-1') ? { verdict, nodeVerdicts: {} } : { nodeVerdicts: {} },
      // This and the two methods below only send the news that belongs to the answer. drive()
      // doesn't wait for them.
      workspaceTaskRunConfirm: async ({ runId, nodeId }: { runId: string; nodeId: string }) => {
        tell(runId, { kind: 'human-confirm-resolved', nodeId });
        return { ok: true };
      },
      workspaceTaskRunHold: async ({ runId, nodeId }: { runId: string; nodeId: string }) => {
        tell(runId, { kind: 'human-confirm-held', nodeId });
        return { ok: true };
      },
      workspaceTaskRunSetUp: async ({ runId, nodeId }: { runId: string; nodeId: string }) => {
        tell(runId, { kind: 'dependency-resolved', nodeId });
        return { ok: true };
      },
      workspaceTaskRunRollback: async () => ({
        ok: true,
        restored: ['report.md', 'figures/march.xlsx'],
        unattributed: [],
        unrestorable: [],
      }),
    },
  };
}
