// `?cards`: every kind of card that a run can put before people, on whatever run is looked at. The key that is asked for is
// "right".

import type { DependencyRequest, TaskRunEvent, TaskRunNews } from '../../src/bridge/requests/taskRuns.ts';
import type { HumanConfirmRequest } from '../../src/bridge/requests/tasks.ts';
import { GOVERNANCE_CONFIRM_OPTIONS } from '../../src/bridge/vocabulary/longTaskCards.ts';

/**
 * Puts cards and a request for missing things on a run, and answers what people do with them.
 * Opening the transcript sets it off: the cards go out as `run-event` news, while the request
 * comes back in the answer. Holding and setting up then report their outcome as further events of
 * the same run. Nothing is remembered between calls; cards and requests are built anew each time.
 */
const MINUTE = 60_000;

/**
 * A function and not a constant, because the deadlines count from the moment of the call: 4.5
 * minutes for the choice, 30 seconds for the breaker.
 */
const cards = (): readonly HumanConfirmRequest[] => [
  {
    nodeId: 's2',
    source: 'choice_gate',
    question:
      '“Find the reasons” has laid out 3 ways and recommends “By region”. Choose one; the steps after it follow.',
    choices: [
      { label: 'By region', title: 'By region', summary: 'Shows that North grew and why.', recommended: true },
      { label: 'By product', title: 'By product', summary: 'Shows which products sell worse than last year.' },
      { label: 'By customer' },
    ],
    approveLabel: 'Choose and go on',
    rejectLabel: 'None of these',
    rejectEffect: 'The step is done again as you say, then you choose.',
    autoReleaseAt: Date.now() + 4.5 * MINUTE,
    autoReleaseLabel: 'Take “By region”',
  },
  {
    nodeId: 's3',
    source: 'human_confirm_node',
    question: 'Is the report right?',
    detail: 'It goes to **all managers**.\n\n- 14 pages\n- 3 figures',
    requireComment: true,
    approveLabel: 'It may go out',
    rejectLabel: 'Send it back',
    rejectEffect: 'The step before does it again as you say.',
  },
  {
    nodeId: 's1',
    source: 'breaker',
    question: '“Check them” has used 40 tool calls, as many as it may, and isn’t done. What now?',
    options: GOVERNANCE_CONFIRM_OPTIONS.breaker,
    autoReleaseAt: Date.now() + MINUTE / 2,
    autoReleaseLabel: 'Finish with what is there',
  },
  { nodeId: 's0', source: 'agent_request', question: 'Which year counts?', options: ['2025', '2026'] },
];

/**
 * The name of the property in `schema` is the key under which `workspaceTaskRunSetUp` looks for
 * the value. Both have to change together.
 */
const requestOf = (runId: string): DependencyRequest => ({
  runId,
  nodeId: 's2',
  nodeName: 'Find the reasons',
  asks: [
    {
      key: 'connector:crm',
      kind: 'connector',
      title: 'Connector: CRM',
      why: 'CRM still lacks its key.',
      where: 'It is kept encrypted on this computer and stands in no chat.',
      links: [{ label: 'Where to get it', url: 'https://crm.example/keys' }],
    },
    { key: 'command:pandoc', kind: 'command', title: 'Program pandoc', why: 'This step uses it, and it isn’t here.' },
  ],
  schema: {
    type: 'object',
    properties: { 'connector:crm|KEY': { type: 'string', title: 'Connector: CRM · Key', format: 'password' } },
    required: ['connector:crm|KEY'],
  },
  requestedAt: Date.now(),
  autoReleaseAt: Date.now() + 5 * MINUTE,
  autoReleaseLabel: 'Skip this step',
});

interface At {
  readonly runId: string;
  readonly nodeId: string;
}

export function scriptedRunCards(push: (name: string, payload: unknown) => void) {
  const tell = (runId: string, news: TaskRunNews) =>
    push('run-event', { runId, groupSessionId: '', at: Date.now(), ...news } satisfies TaskRunEvent);
  const ask = (request: DependencyRequest) =>
    tell(request.runId, { kind: 'dependency-requested', nodeId: request.nodeId, dependencyRequest: request });
  return {
    // The events are pushed before the answer is returned, and each further call pushes all cards
    // again.
    async workspaceTaskRunTranscript(runId: string) {
      for (const card of cards()) {
        tell(runId, { kind: 'human-confirm-requested', nodeId: card.nodeId, humanConfirm: card });
      }
      return { utterances: [], dependencies: [requestOf(runId)] };
    },
    async workspaceTaskRunHold({ kind, nodeId, runId }: At & { readonly kind?: string }) {
      // Holding takes the deadline out of the request, so the one that is sent again has no time
      // at which it runs off.
      const { autoReleaseAt: _, ...request } = requestOf(runId);
      // Without a kind, or with another one, the hold is for a confirmation card.
      if (kind === 'dependency') ask({ ...request, autoReleaseHeld: true });
      else tell(runId, { kind: 'human-confirm-held', nodeId });
      return { ok: true };
    },
    async workspaceTaskRunSetUp({
      action,
      nodeId,
      runId,
      values = {},
    }: At & { readonly action: string; readonly values?: Readonly<Record<string, string>> }) {
      // Only `apply` looks at the key, and missing values count as a wrong one. Another action,
      // such as skipping, settles the request without a key.
      if (action === 'apply' && values['connector:crm|KEY'] !== 'right') {
        const error = 'The key was refused.';
        // The request is put again with the error in it, and with a fresh five minutes.
        ask({ ...requestOf(runId), error });
        return { ok: false, error };
      }
      tell(runId, { kind: 'dependency-resolved', nodeId });
      return { ok: true };
    },
  };
}
