import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Loose } from '../../base/loose.ts';
import type { ElicitationRequest } from '../../core/engines/protocol/questions.ts';
import type { ConnectorCatalogEntry } from '../connectors/catalog/catalog.ts';
import { openConnectors, tools, transport } from '../connectors/testing/openConnectors.ts';
import type { Conversation } from '../conversations/conversation.ts';
import type { PackageCatalogItem } from '../skills/market/catalog.ts';
import { ConnectorCards } from './connectorCards.ts';
import { ConnectorOffers } from './requirements/connectorOffers.ts';
import { SkillCards } from './skillCards.ts';

const REF = 'connector:tickets.KEY';
/**
 * The backslash keeps the outer placeholder literal while REF is filled in, so KEY names a secret
 * and holds no value. Until a secret is stored under REF, the connector has something to ask for.
 */
const tickets = {
  ...{ id: 'tickets', name: 'Tickets' },
  transport: { ...transport, env: { KEY: `\${secret:${REF}}` } },
};
/**
 * It has no fields and needs no sign-in, so its card merely asks for a yes. Being unverified, it
 * also brings the warning about its source.
 */
const offered = {
  ...{ id: 'market-mail', name: 'Mail', description: '', category: 'other', categoryLabel: '', icon: '' },
  ...{ transport: { kind: 'http', url: 'https://mail.example/mcp' }, auth: 'none', fields: [], approval: 'ask' },
  registry: { name: 'mail', verified: false },
} as unknown as ConnectorCatalogEntry;
/**
 * The same connector as the market lists it, under its short name.
 */
const published = { name: 'mail', runtime: { kind: 'http', url: 'https://mail.example/mcp', auth: 'none' } };

/** A window with one chat. What it shows and hears stands in `heard`. */
function openWindow() {
  const heard: string[] = [];
  const shown = new Map<string, ElicitationRequest>();
  const request = (reply: string, interactive = true) => ({
    ...{ conversationId: 'chat', reply, interactive },
    // A card sent again under the same id replaces the former one, so `shown` counts cards and not
    // how often they were sent.
    emitElicitation: (card: ElicitationRequest) => void shown.set(card.requestId, card),
    emitSettled: (requestId: string) => void shown.delete(requestId),
    writeNotice: (text: string) => void heard.push(text),
  });
  // The card that was opened last. A test that expects one fails here when there is none.
  const card = () => [...shown.values()].at(-1) ?? assert.fail('There is no card');
  return { heard, shown, request, card };
}

function openConnectorCards(testConnector = async () => tools('list')) {
  const { connectors, secrets } = openConnectors({ testConnector });
  const window = openWindow();
  // The chat needs a list of its own: without one it would count as having every connector, and
  // nothing would be added.
  let chat = { id: 'chat', status: 'wait_user', connectorIds: ['a'] } as unknown as Conversation;
  let fetched = 0;
  const change = async (_: string, changes: Partial<Conversation>) => {
    chat = { ...chat, ...changes };
    return chat;
  };
  const registry = {
    cachedItems: () => [published] as never,
    list: async () => ({ items: [published] }) as never,
    entry: async () => {
      // Counts how often the full entry is loaded, as opposed to the listing.
      fetched++;
      return offered;
    },
  };
  const cards = new ConnectorCards({
    connectors,
    offers: new ConnectorOffers({ connectors, catalog: () => [], registry }),
    programs: () => ({ managed: true, uv: true }),
    conversations: {
      get: async (id) => (id === 'chat' ? chat : undefined),
      update: change,
      // Goes through the same change as update(), so chat() shows a new status too.
      setStatus: (id, status) => change(id, { status }) as never,
    },
    clearMcpFunnelCache: () => {},
  });
  const ask = (id: string, interactive?: boolean) =>
    cards.processChatConnectorRequests({
      ...window.request(`I need it.\n[[connector-request: ${id}]]`, interactive),
      onCompleted: (connectorId) => void window.heard.push(`goes on with ${connectorId}`),
    });
  const answer = (action: 'accept' | 'decline', content?: Loose) =>
    cards.handlePendingMcpElicitation('chat', window.card().requestId, action, content);
  return { ...window, answer, ask, cards, change, chat: () => chat, connectors, fetched: () => fetched, secrets };
}

test('a key is asked for until it works; only then the chat has the connector, and the employee goes on', async ({
  mock,
}) => {
  // The connection test passes with the right key alone, so the wrong one gets through the form
  // and fails afterwards.
  const { answer, ask, card, chat, connectors, heard, secrets, shown } = openConnectorCards(async () =>
    secrets.get(REF) === 'right' ? tools('list') : { ok: false, tools: [], error: '401 Unauthorized' },
  );
  connectors.save(tickets);
  await ask('tickets');
  // The form's field name is read from the card, since it need not be KEY.
  const [name = ''] = Object.keys(card().schema.properties as Loose);
  assert.deepEqual(await answer('accept', {}), { ok: false, retryable: true, message: '请填写「KEY」' });
  assert.match(String((await answer('accept', { [name]: 'wrong' }))?.message), /连接器没有连上/);
  // Replaced to leave a mark in `heard`: the agent must have the connector before the notice and
  // before the employee goes on.
  mock.method(connectors, 'whenApplied', async () => void heard.push('its agent has the connector'));
  // Sent without waiting in between, as by a double click. The first is carried out, the second
  // refused, so the chat gets the connector once and `heard` has one continuation.
  const answers = [answer('accept', { [name]: 'right' }), answer('accept', { [name]: 'right' })];
  assert.deepEqual(
    (await Promise.all(answers)).map((one) => one?.ok),
    [true, false],
  );
  assert.deepEqual([chat().connectorIds, shown.size], [['a', 'tickets'], 0]);
  assert.deepEqual(heard, [
    'its agent has the connector',
    '已配置并启用连接器「Tickets」，正在继续刚才的请求。',
    'goes on with tickets',
  ]);
});

test('what was declined is not asked for again in that chat, also when it was declined while it was being set up', async () => {
  const begun = Promise.withResolvers<void>();
  // The connection test hangs until `begun` resolves, which leaves room to decline while the yes
  // is still being carried out.
  const { answer, ask, chat, connectors, heard, shown } = openConnectorCards(async () => {
    await begun.promise;
    return tools('list');
  });
  // The plain transport takes the place of the one with a key, so being switched off is all that
  // stands in the way and the card asks for a yes.
  connectors.save({ ...tickets, transport, enabled: false });
  await ask('tickets');
  const accepted = answer('accept');
  assert.deepEqual(await answer('decline'), { ok: true });
  // Must come after the decline. The setup then finishes, finds its card closed and gives the chat
  // nothing.
  begun.resolve();
  await accepted;
  assert.deepEqual([heard, chat().connectorIds, shown.size], [[], ['a'], 0]);
  assert.deepEqual(await ask('tickets'), { kind: 'none' });
});

test('one of the market says where it comes from, and is installed only after a yes', async () => {
  const { answer, ask, card, connectors, fetched, heard, shown } = openConnectorCards();
  await ask('mail');
  await ask('market-mail');
  // Asking by the listed name and then by the id leaves one card and one loaded entry.
  assert.deepEqual([shown.size, fetched()], [1, 1]);
  // The address comes first and the source on the next line, so a person sees both before
  // agreeing.
  assert.match(card().message, /mail\.example.*\n来源：MCP 市场（未经审核/);
  assert.equal(connectors.get('market-mail'), undefined);
  assert.deepEqual(await answer('accept'), { ok: true });
  assert.equal(connectors.get('market-mail')?.def.enabled, true);
  assert.equal(heard.at(-1), 'goes on with market-mail');
});

test('where nobody can answer, a chat program says what to do; a full chat says that it is full', async () => {
  const { ask, change, connectors, shown } = openConnectorCards();
  connectors.save(tickets);
  const hint = await ask('tickets', false);
  assert.match(hint.kind === 'unattended-hint' ? hint.message : '', /Tickets.*设置 → 连接器/);
  assert.equal(shown.size, 0);
  // With its key stored the connector is ready and would be added without a card, so the full list
  // is all that can stop it.
  connectors.setSecret(REF, 'right');
  // Ten letters make ten connectors, exactly the limit.
  await change('chat', { connectorIds: [...'abcdefghij'] });
  const full = await ask('tickets');
  assert.match(full.kind === 'unattended-hint' ? full.message : '', /最多用 10 个/);
});

test('a card is answered by its own chat only, and by nobody after an account switch', async () => {
  const { ask, card, cards, connectors } = openConnectorCards();
  connectors.save(tickets);
  await ask('tickets');
  const { requestId } = card();
  const gone = { ok: false, message: '这条连接器配置卡已失效' };
  assert.deepEqual(await cards.handlePendingMcpElicitation('other', requestId, 'decline'), gone);
  // An id with another kind of prefix gives null and no refusal: the card isn't one of these.
  assert.equal(await cards.handlePendingMcpElicitation('chat', 'skill-setup:x', 'accept'), null);
  // The same request id, valid a moment ago, now counts as expired.
  cards.forgetAccount();
  assert.deepEqual(await cards.handlePendingMcpElicitation('chat', requestId, 'accept'), gone);
});

function openSkillCards(download: () => Promise<unknown>) {
  const { connectors } = openConnectors();
  const window = openWindow();
  const declined: string[] = [];
  // Stands for the agent's environment: setEnv() fills it and hasEnv() reads it, so a key that was
  // typed in satisfies the next check.
  const variables = new Map<string, string>();
  const cards = new SkillCards({
    packageHub: {
      cachedCatalog: () =>
        ({ items: [{ id: 'docs/pdf', name: 'PDF', description: '' } as PackageCatalogItem] }) as never,
      download: download as never,
      // Stays empty even after an install, so a later request for the same skill raises a card
      // again.
      listInstalled: async () => [],
    },
    skillFunnel: { markSkillDeclined: (_, id) => void declined.push(id) },
    clearSkillFunnelCache: () => {},
    services: {
      connectors,
      entryOf: () => undefined,
      programs: () => ({ managed: true, uv: true }),
      hasEnv: (name) => variables.has(name),
      setEnv(values) {
        for (const [name, value] of Object.entries(values)) variables.set(name, value);
      },
      hasCommand: () => false,
      platform: 'linux',
      installPython: async () => undefined,
    },
  });
  const look = (reply: string, toolCalls: readonly Loose[] = []) =>
    cards.processChatSkillSetup({
      ...{ ...window.request(reply), failed: false, toolCalls: toolCalls as never },
      onCompleted: (done) => void window.heard.push(done.kind),
    });
  const answer = (action: 'accept' | 'decline', content?: Loose) =>
    cards.handlePendingSkillElicitation('chat', window.card().requestId, action, content);
  return { ...window, answer, declined, look, variables };
}

test('a skill of the market is installed after a yes; when that fails, the card stays', async () => {
  const results = [Promise.reject(new Error('offline')), Promise.resolve({ id: 'docs/pdf', path: '/skills/pdf' })];
  // The rejected promise exists before download() hands it out. This empty handler keeps Node from
  // reporting it as unhandled; whoever awaits it still gets the error.
  results[0]?.catch(() => {});
  // The first download takes the failure, the second the success; a third would fail the test.
  const { answer, declined, heard, look, shown } = openSkillCards(() => results.shift() ?? assert.fail());
  await look('[[skill-request: docs/pdf]]');
  assert.match(String((await answer('accept'))?.message), /^安装技能失败：/);
  assert.deepEqual(await answer('accept'), { ok: true });
  assert.deepEqual([heard.at(-1), shown.size], ['installed', 0]);

  await look('[[skill-request: docs/pdf]]');
  await answer('decline');
  assert.deepEqual(declined, ['docs/pdf']);
  // Nothing is raised for a declined skill, nor for an id that the catalogue doesn't have.
  assert.deepEqual(await look('[[skill-request: docs/pdf]]'), { kind: 'none' });
  assert.deepEqual(await look('[[skill-request: unknown]]'), { kind: 'none' });
});

test('a key that a skill lacks is asked for, and goes to the agent alone', async () => {
  // Nothing is to be downloaded here: the skill is there and lacks a key.
  const { answer, card, heard, look, variables } = openSkillCards(async () => assert.fail());
  const output = JSON.stringify({ setup_needed: true, missing_required_environment_variables: ['CRM_KEY'] });
  await look('I need a key.', [{ toolName: 'skill_view', toolUseId: '1', status: 'success', output }]);
  const [name = ''] = Object.keys(card().schema.properties as Loose);
  // A value with a line break is refused, but the card stays open for another try.
  assert.equal((await answer('accept', { [name]: 'a\nb' }))?.retryable, true);
  assert.deepEqual(await answer('accept', { [name]: 'hunter2' }), { ok: true });
  assert.deepEqual([variables.get('CRM_KEY'), heard.at(-1)], ['hunter2', 'dep-ready']);
  // The key reaches the environment and must not turn up in anything the chat was told.
  assert.doesNotMatch(heard.join(), /hunter2/);
});
