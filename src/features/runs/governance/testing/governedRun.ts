// A run whose employees say and do what a test tells them, in a real folder, with a judge and a person who answer from a list.

import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TaskRunNews } from '../../../../bridge/requests/taskRuns.ts';
import type { WorkflowDefinition } from '../../../workflow/document/definition.ts';
import type { HumanDecision, StepContext } from '../../../workflow/engine/executors.ts';
import { scripted } from '../../../workflow/engine/testing/scripted.ts';
import type { DynamicRunRequest } from '../../../workflow/scale-out/dynamicRun.ts';
import type { DeliveredTurn, TurnGovernanceHooks, TurnScope } from '../../../workflow/turns/turnHooks.ts';
import type { GovernanceNeeds } from '../needs.ts';
import { RunGovernance, withNodeGovernance } from '../runGovernance.ts';
import { composeTurnGovernance, type TurnHookNeeds } from '../turnHooks.ts';

/**
 * `work` gets the hooks of the running turn and is called before the result is handed on, so a
 * test can make tool calls there.
 */
export type Turn = Partial<DeliveredTurn> & { readonly work?: (hooks: TurnGovernanceHooks) => void };

interface Told {
  /** By step; each is given once. */
  readonly turns?: Readonly<Record<string, readonly (Turn | Error)[]>>;
  readonly judgements?: readonly object[];
  readonly answers?: readonly (boolean | HumanDecision)[];
  readonly needs?: Partial<GovernanceNeeds>;
  readonly now?: (() => number) | undefined;
}

const noSkills = {
  skillRouter: { nodeSkillHintBlock: async () => undefined },
  skillFunnel: {
    runSkillFunnel: async () =>
      ({ routable: false, recalled: [], picks: [], stage: 'skipped', confidence: 0 }) as const,
  },
  skillEvents: { recordSkillToolUse: () => {} },
  connectorToolPolicy: () => undefined,
  log: { warn: (...said) => console.warn(...said) },
} satisfies TurnHookNeeds;

export function governedRun(workflow: WorkflowDefinition, told: Told = {}) {
  // A new folder for each call, so runs in different tests never see each other's files.
  const runDir = mkdtempSync(join(tmpdir(), 'governed-'));
  const [news, notes, asked, heard]: [TaskRunNews[], string[], string[], string[]] = [[], [], [], []];
  // Copied, because `shift` below would otherwise empty the lists that the test passed in.
  const judgements = [...(told.judgements ?? [])];
  const answers = [...(told.answers ?? [])];
  const stop = new AbortController();
  // What `told.needs` holds is spread last and replaces any of these defaults.
  const governance = new RunGovernance({
    runId: () => 'wfrun_1',
    emitEvent: (event) => {
      news.push(event);
      if (event.kind === 'human-confirm-requested') asked.push(event.humanConfirm.source ?? '');
    },
    registerHumanConfirmResolver: (_key, answer) => {
      // `false` is an answer too, so only `undefined` means that the list is used up; the question
      // then stays open. The microtask lets the registration return before the answer arrives.
      const next = answers.shift();
      if (next !== undefined) queueMicrotask(() => answer(next));
      return () => {};
    },
    workflow,
    runDir: () => runDir,
    sourceRunDirs: () => [],
    sharedDataDirs: [],
    requestedOutput: { dirs: [], since: () => 0 },
    // Judgements are used up in order, as the text a model would reply with. After the last one,
    // everything passes.
    chat: async () => JSON.stringify(judgements.shift() ?? { verdict: 'pass', criteria: [] }),
    checklist: () => undefined,
    originalRequest: 'Write the weekly report',
    customerInputFacts: () => [],
    anchor: (_node, upstream) => [...upstream.values()].join('\n') || undefined,
    persist: () => {},
    recordVerdicts: () => {},
    recordBreaker: () => {},
    traceFlag: () => {},
    note: (_nodeId, content) => notes.push(content),
    // Aborts the same signal that `run` gives to its steps.
    cancelRun: () => stop.abort(),
    autoHealHardGaps: true,
    retrySleep: async () => {},
    ...told.needs,
  });
  const hooksFor = composeTurnGovernance({ ...noSkills, ...(told.now && { now: told.now }) }, governance);
  const turns = new Map(Object.entries(told.turns ?? {}).map(([id, list]) => [id, [...list]]));

  /** Goes on as an employee's turn does: until its result is handed on. */
  async function work(nodeId: string): Promise<string> {
    const hooks = hooksFor(scopeOf(nodeId, runDir));
    hooks.bind?.({
      sessionId: nodeId,
      // `push` gives the new length, so the first message ever heard resolves to "1".
      steer: async (said) => String(heard.push(said)),
      cancelTurn: () => {},
      supports: () => undefined,
    });
    for (const block of (await hooks.ephemeralBlocks?.()) ?? []) heard.push(block.content);
    // One round for each turn. The hooks are made once, before the loop, so they keep what they
    // know from round to round.
    for (;;) {
      // With no turn left, the step gives a plain text: for a step "a", 11 characters 20 times
      // over, so 220.
      const turn = turns.get(nodeId)?.shift() ?? { text: `${nodeId} is done. `.repeat(20) };
      // An error in the list stands for a turn that broke off: it is thrown without asking
      // `beforeDeliver`.
      if (turn instanceof Error) throw turn;
      const { work: act, ...end } = turn;
      act?.(hooks);
      const decision = await hooks.beforeDeliver?.({ text: '', toolCalls: [], ...end });
      if (decision?.action === 'fail') throw decision.error;
      // No decision at all ends the turn as well. Only "continue" asks for another round, and its
      // message is noted as heard.
      if (decision?.action !== 'continue') return end.text ?? '';
      heard.push(decision.message);
    }
  }

  // The executors are built before `run` knows what helpers should do, so they read this variable
  // when called. Runs that overlap share it.
  let helpers = () => {};
  const own = scripted({
    llmCall: (_prompt, _role, { nodeId }) => work(nodeId),
    dynamicRun: async () => {
      helpers();
      return {};
    },
  });
  // `run` has to go through these wrapped executors; calling `own` would bypass the governance.
  const executors = withNodeGovernance(own, governance);
  return {
    ...{ governance, runDir, news, notes, asked, heard, stop, hooksFor },
    /** Helpers may do a part of it before. */
    async run(nodeId: string, helpersWork?: () => void): Promise<string> {
      // Entered before any executor runs, and left in the `finally` below, also when a turn
      // throws.
      governance.nodeEntered(nodeId);
      const step = { nodeId, signal: stop.signal } as StepContext;
      try {
        if (helpersWork) {
          helpers = helpersWork;
          const ast = { stages: [{ toolsets: ['file'] }] };
          await executors.dynamicRun?.({
            approvalContext: step,
            ast,
            signal: stop.signal,
          } as unknown as DynamicRunRequest);
        }
        return await executors.llmCall('', undefined, step, undefined);
      } finally {
        governance.nodeLeft(nodeId);
      }
    },
  };
}

export const scopeOf = (nodeId: string, runDir: string, more: Partial<TurnScope> = {}): TurnScope => {
  // The folder may be one that a test names itself; `recursive` also keeps this from failing when
  // it exists.
  mkdirSync(runDir, { recursive: true });
  return {
    ...{ runId: 'wfrun_1', nodeId, nodeName: nodeId, triggerMessage: '', writableRoot: runDir },
    ...{ preferredToolsets: [], intendsExternal: false, sharedDataDirs: [] },
    ...more,
  };
};
