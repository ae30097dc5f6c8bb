/*
 * Runs group discussions from the user's message to the final transcript, with scripted replies
 * for the members and a fake lead in place of the project manager's model. openGroup wires these
 * into a chat with a task conversation; a test then sends messages and compares the transcript,
 * what was sent to members and what the lead was asked. Scripts are used up in the order of the
 * turns, whoever speaks, so they have to be listed in the order of the expected speakers. The
 * transcript grows over all messages of a group, hence the slices in the assertions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onRendererEvent } from '../../../../base/broadcast.ts';
import { record } from '../../../../base/loose.ts';
import { generalAssistant } from '../../roles/generalAssistant.ts';
import type { OrchestratorNeeds } from '../orchestrator.ts';
import { openChatWith } from '../testing/chat.ts';
import type { Script } from '../testing/scriptedSession.ts';
import type { GroupLead } from './groupTurns.ts';

const FINANCE = 'finance_analyst';
const LEGAL = 'contract_lawyer';
const SALES = 'sales_advisor';
const NAMES = new Map([
  [FINANCE, 'Ann'],
  [LEGAL, 'Ben'],
  [SALES, 'Cem'],
]);

interface Group {
  /** What the project manager decides, one after the other. */
  readonly decisions?: readonly (object | Error)[];
  readonly given?: Partial<OrchestratorNeeds>;
  readonly purpose?: string;
  readonly members?: readonly string[];
}

async function openGroup(
  { decisions, given, members = [FINANCE, LEGAL], purpose }: Group,
  ...scripts: readonly Script[]
) {
  const asked: string[] = [];
  const summaries: string[] = [];
  // A copy, because askModel takes decisions off the front.
  const left = [...(decisions ?? [])];
  const note = async (_task: string, reason: string) => void summaries.push(reason);
  let lead: GroupLead = {
    async askModel({ prompt = '' }) {
      asked.push(prompt);
      const decision = left.shift();
      if (decision instanceof Error) throw decision;
      // The words before the JSON make the parser find the decision inside prose. Once the list is
      // used up, each further question gets finish.
      return `I think ${JSON.stringify(decision ?? { next: 'finish' })}`;
    },
    projectManager: {
      getPmName: () => 'Manager',
      catchUpOnEnter: async () => {},
      eventTriggered: note,
      finalSummary: note,
    },
  };
  // An unknown id yields the general assistant under its own id. That mismatch is how a discussion
  // recognizes a deleted member and leaves it out.
  const resolveRoleById = (id = '') => {
    const name = NAMES.get(id);
    return name ? { ...generalAssistant, id, name } : generalAssistant;
  };
  // Leaving out decisions means there is no lead at all, while an empty list gives a lead that
  // answers finish. The lead is read anew at each call, so leadBy also works between two messages.
  const needs = { resolveRoleById, ...given, ...(decisions && { groupLead: () => lead }) };
  const chat = await openChatWith(needs, ...scripts);
  const created = await chat.conversations.create({ kind: 'task', members, taskId: 'task-1' });
  const id = created.id;
  // The fixed sessionRef is the key under which lines() and the tests read the transcript.
  await chat.conversations.upsert({ ...created, sessionRef: 'gs_1', ...(purpose && { purpose }) });
  return {
    ...chat,
    ...{ id, asked, summaries, lead },
    // Changes only whom the discussion asks; the lead property returned above stays the first one.
    leadBy: (other: GroupLead) => {
      lead = other;
    },
    say: (content: string) => chat.orchestrator.sendUserMessage(id, content),
    lines: () => chat.transcripts.getTranscript('gs_1').map(({ speakerId, content }) => `${speakerId}: ${content}`),
    status: async () => (await chat.conversations.get(id))?.status,
  };
}

const says =
  (text: string): Script =>
  (agent) =>
    agent.end(text);

test('those speak whom the project manager calls on, each after having read the others, and the end is summed up', async () => {
  // After these two the lead answers finish. Two different members have spoken by then, so one
  // summary follows; a single voice would get none.
  const decisions = [
    { next: 'roleId', roleId: LEGAL, hint: 'The risks, please' },
    { next: 'roleId', roleId: FINANCE },
  ];
  const group = await openGroup({ decisions }, says('Clause 4 is risky.'), says('We can pay it.'));
  await group.say('May we sign this?');
  assert.deepEqual(group.lines(), [
    'user: May we sign this?',
    `${LEGAL}: Clause 4 is risky.`,
    `${FINANCE}: We can pay it.`,
  ]);
  const [toLegal = '', toFinance = ''] = group.agent.sent;
  // The anchor at the end checks that the user's message comes last, after the hint.
  assert.match(toLegal, /The risks, please[\s\S]*May we sign this\?$/);
  assert.match(toFinance, /Clause 4 is risky\.[\s\S]*May we sign this\?$/);
  assert.deepEqual([group.summaries.length, await group.status(), group.turns.isBusy(group.id)], [1, 'cooling', false]);
});

test('without anybody to decide, each member speaks once', async () => {
  // Each error is caught and the first member who hasn't spoken is chosen instead. The third
  // question gets finish, when both have had their turn.
  const failing = await openGroup(
    { decisions: [new Error('offline'), new Error('offline')] },
    says('One.'),
    says('Two.'),
  );
  const alone = await openGroup({}, says('One.'), says('Two.'));
  for (const group of [failing, alone]) {
    await group.say('Well?');
    assert.deepEqual(group.lines(), ['user: Well?', `${FINANCE}: One.`, `${LEGAL}: Two.`]);
  }
});

test('a member is told once what was said, and answers what it has asked', async () => {
  const decisions = [{ next: 'roleId', roleId: LEGAL }];
  const group = await openGroup(
    { decisions },
    (agent) => agent.end('Which country?\n[[WAIT_FOR_HUMAN: Norway | Peru]]'),
    says('Then yes.'),
  );
  await group.say('May we sign this?');
  assert.equal(await group.status(), 'wait_user');
  await group.say('Peru');
  assert.equal(group.lines().at(-1), `${LEGAL}: Then yes.`);
  // Ben's session has received everything up to his own reply, so his second message starts after
  // that line and holds only the new answer.
  assert.doesNotMatch(group.agent.sent[1] ?? '', /May we sign this/);
});

test('whoever is called by name answers alone, unless they hand over', async () => {
  const group = await openGroup({}, says('Sure.'), says('@Ann knows that.'), says('I do.'));
  await group.say('Ben, may we sign this?');
  assert.deepEqual(group.lines().slice(1), [`${LEGAL}: Sure.`]);
  await group.say('@Ben what does it cost?');
  // Ann wasn't asked by the user; the @ in Ben's reply brings her in. Her own reply calls nobody,
  // and the only one asked has answered, so it ends there.
  assert.deepEqual(group.lines().slice(3), [`${LEGAL}: @Ann knows that.`, `${FINANCE}: I do.`]);
});

test('while a member waits for an answer, whoever else is called speaks', async () => {
  const asks: Script = (agent) => agent.end('Which country?\n[[WAIT_FOR_HUMAN: Norway | Peru]]');
  const called = await openGroup({ members: [FINANCE, LEGAL, SALES] }, asks, says('One.'), says('Two.'));
  await called.say('@Ben may we sign this?');
  await called.say('@cem @Ann what do you think?');
  // Ben's open question would put him first, but he isn't among those called. Ann precedes Cem
  // because the order of the members counts, not that of the mentions.
  assert.deepEqual(called.lines().slice(3), [`${FINANCE}: One.`, `${SALES}: Two.`]);
});

test('of several who are called only these answer, and nobody speaks for a member that is gone', async () => {
  const group = await openGroup(
    { members: [FINANCE, 'deleted', LEGAL, SALES] },
    ...['1', '2', '3', '4', '5'].map(says),
  );
  await group.say('@cem @Ann what do you think of it?');
  assert.deepEqual(group.lines().slice(1), [`${FINANCE}: 1`, `${SALES}: 2`]);
  await group.say('And the others?');
  // A message that names nobody goes to all members again, without the deleted one; the calls of
  // the previous message don't carry over.
  assert.deepEqual(group.lines().slice(4), [`${FINANCE}: 3`, `${LEGAL}: 4`, `${SALES}: 5`]);
});

test('a member that fails keeps nobody else from speaking', async () => {
  // Ben fails after Ann has succeeded, so the discussion goes on. A failure in the first turn, or
  // right after another one, would end it.
  const fails: Script = (agent) => agent.fail('PROCESS_EXIT');
  const group = await openGroup({ members: [FINANCE, LEGAL, SALES] }, says('One.'), fails, says('Three.'));
  await group.say('@Ann @Ben @Cem well?');
  assert.deepEqual(
    group
      .lines()
      .slice(1)
      .filter((line) => !line.startsWith(LEGAL)),
    [`${FINANCE}: One.`, `${SALES}: Three.`],
  );
});

test('members who always call each other come to an end', async () => {
  // More scripts than the limit of 12 turns, so that the limit ends the exchange and not a lack of
  // replies.
  const group = await openGroup({}, ...Array.from({ length: 20 }, (_, at) => says(at % 2 ? '@Ann?' : '@Ben?')));
  await group.say('@Ann well?');
  assert.deepEqual([group.agent.sent.length, group.turns.isBusy(group.id)], [12, false]);
});

test('whoever calls the project manager gets a card and no further opinions', async () => {
  // Also while a member waits for an answer.
  const group = await openGroup({ decisions: [] }, says('One?\n[[WAIT_FOR_HUMAN: A | B]]'), says('Two.'));
  const { projectManager, ...lead } = group.lead;
  const finalSummary = async () => {
    const card = {
      speakerId: 'project_manager',
      speakerName: 'Manager',
      content: '## Sum',
      kind: 'pm-summary',
    } as const;
    // The card has to become the last line with kind pm-summary, since that is how the discussion
    // knows that the manager has answered. Otherwise a member would speak next, with the spare
    // second script.
    group.transcripts.appendUtterance('gs_1', card);
  };
  group.leadBy({ ...lead, projectManager: { ...projectManager, finalSummary } });
  await group.say('@Ann well?');
  await group.say('@manager sum it up');
  assert.deepEqual(group.lines().slice(2), ['user: @manager sum it up', 'project_manager: ## Sum']);
});

test('what the model must not read doesn’t reach the project manager either', async () => {
  let isHeld = true;
  // Throws on the first call only, which comes before the lead is asked who starts. So that
  // question is never put, Ann speaks as the fallback, and the single recorded prompt is the one
  // after her reply.
  const refuseHeldData = () => {
    const wasHeld = isHeld;
    isHeld = false;
    if (wasHeld) throw new Error('held back');
  };
  const group = await openGroup({ decisions: [], given: { refuseHeldData } }, says('One.'));
  await group.say('Well?');
  assert.deepEqual([group.asked.length, group.lines().length], [1, 2]);
  assert.match(group.asked[0] ?? '', /One\./);
});

test('a group that writes a prompt passes it on from one member to the next', async () => {
  const prompts: string[] = [];
  const first = 'Write a letter to a customer.';
  const second = `${first} At most one page.`;
  const group = await openGroup({ purpose: 'prompt' }, says(`Begun.\n\`\`\`prompt\n${first}\n\`\`\``), (agent) => {
    agent.end(`Shorter.\n\`\`\`prompt\n${second}\n\`\`\``);
  });
  const heard = onRendererEvent((channel, payload) => {
    if (channel === 'conversation:prompt-draft') prompts.push(String(record(payload).draft));
  });
  await group.say('A letter');
  heard();
  assert.deepEqual(prompts, [first, second]);
  // The newest draft in the transcript's meta is the one handed to the next member.
  assert.equal(group.transcripts.getTranscript('gs_1').at(-1)?.meta?.promptDraft, second);
});

test('a stop ends the whole discussion, and keeps what was said', async () => {
  // The first script says something without ending its turn, which leaves the turn open for the
  // stop.
  const group = await openGroup({}, (agent) => agent.say('Half a'), says('Never said.'));
  const said = group.say('Well?');
  // Stopping before any text has arrived would leave nothing to keep.
  while (!group.turns.of(group.id)?.state.text) await new Promise(setImmediate);
  assert.equal((await group.orchestrator.stop(group.id)).stoppedTurn, true);
  await said;
  assert.deepEqual(group.lines(), ['user: Well?', `${FINANCE}: Half a`]);
  assert.deepEqual([await group.status(), group.agent.sent.length], ['cooling', 1]);
});

test('what the user writes meanwhile goes before the next member', async () => {
  const group = await openGroup(
    {},
    (agent) => setTimeout(() => agent.end('One.'), 20),
    says('About that.'),
    says('Me, too.'),
  );
  await Promise.all([group.say('First'), group.say('Second')]);
  // Three turns are due: Ann for each message, then Ben. Reading the transcript earlier could miss
  // the second discussion.
  while (group.agent.sent.length < 3 || group.turns.isBusy(group.id)) await new Promise(setImmediate);
  assert.deepEqual(group.lines().slice(0, 4), [
    'user: First',
    `${FINANCE}: One.`,
    'user: Second',
    `${FINANCE}: About that.`,
  ]);
});

test('what the user’s own commands keep back reaches no member, nor who leads them', async () => {
  const group = await openGroup({ decisions: [] }, says('One.'), says('Two.'));
  group.hooks.install({
    start: async () => undefined,
    promptSubmit: async ({ prompt }) => ({ blocked: prompt === 'The password is x', reason: 'secret' }),
    turnEnd: async () => undefined,
    notify: async () => {},
  });
  await group.say('The password is x');
  // The two lines are the message itself and the note that it was blocked; neither a member nor
  // the lead was asked.
  assert.deepEqual([group.agent.sent, group.asked, group.lines().length], [[], [], 2]);
  await group.say('Well?');
  // The lead says finish at once, yet somebody has to answer, so the first member speaks. The next
  // finish then ends it, and the second script stays unused.
  assert.equal(group.agent.sent.length, 1);
  assert.doesNotMatch([...group.agent.sent, ...group.asked].join(), /password/);
});

test('a member who keeps failing gets a new session, which is told everything', async () => {
  const sessions: string[] = [];
  // A failing first turn ends its discussion, so each of the three messages uses one script and
  // adds one failure for Ann.
  const group = await openGroup({}, ...Array.from({ length: 3 }, (): Script => (agent) => agent.fail('PROCESS_EXIT')));
  for (const content of ['1', '2', '3']) {
    await group.say(content);
    sessions.push(group.memberSessions.get('task-1', FINANCE)?.sessionId ?? '');
  }
  assert.equal(new Set(sessions).size, 1);
  // Reading the session after each failure still gave the same id; only asking for one to use
  // after the third failure brings a new one.
  assert.notEqual(group.memberSessions.getOrCreate('task-1', FINANCE).sessionId, sessions[0]);
  assert.equal(record(group.transcripts.getTranscript('gs_1').at(-1)?.meta).failure !== undefined, true);
});
