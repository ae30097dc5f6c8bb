// A main process of a few lines, for looking at the pages and for their tests: one account, a few employees, conversations
// in memory, and replies that are written here. Open it with ?locale=ar, ?signed-out, ?strict (company policy), ?brand (an
// edition with its own models), ?speed=500 (tokens a second), ?tools (a chat with every kind of tool call), ?cards (all that a
// run can ask), ?group (a discussion of two), ?chats=1000 or ?lines=5000 (more conversations, or more lines in the first one).
// Who says "chinese" gets a reply in Chinese.

import { CodedError } from '../../src/base/codedError.ts';
import { ENGINE_NOT_STARTED } from '../../src/base/errors/engineStart.ts';
import { containsHanText } from '../../src/base/texts/hanText.ts';
import type { UiLocale } from '../../src/base/texts/uiLocale.ts';
import type { TranslationItem } from '../../src/bridge/requests/translations.ts';
import {
  SETTINGS,
  type SettingName,
  type SettingRow,
  type SettingValue,
  valuesOf,
} from '../../src/bridge/vocabulary/settings.ts';
import type { ThinkingLevel } from '../../src/bridge/vocabulary/thinking.ts';
import type { ApprovalRequest, Conversation, Employee, Mode, ToolCall, Utterance } from '../bridge.ts';
import { scriptedBrandChannel } from './brandChannel.ts';
import { scriptedChatCommands } from './chatCommands.ts';
import { scriptedCompanyData } from './companyData.ts';
import { scriptedConnectors, scriptedImport } from './connectors.ts';
import { scriptedCouncil, scriptedTiers } from './council.ts';
import { scriptedDataMoves, scriptedMigration } from './dataMoves.ts';
import { scriptedEngines } from './engines.ts';
import { everyToolCall } from './everyTool.ts';
import { scriptedExperts } from './experts.ts';
import { scriptedForms } from './forms.ts';
import { addGroup, scriptedManager } from './groups.ts';
import { scriptedHooks } from './hooks.ts';
import { scriptedIntentRoutes } from './intentRoutes.ts';
import { scriptedKnowledge } from './knowledge.ts';
import { scriptedMemory } from './memory.ts';
import { scriptedModels } from './models.ts';
import { scriptedOwnWorkflows } from './ownWorkflows.ts';
import { scriptedBundles } from './plugins.ts';
import { scriptedResources } from './resources.ts';
import { scriptedRules } from './rules.ts';
import { scriptedRunCards } from './runCards.ts';
import { employees, history, lastWords, reply } from './script.ts';
import { scriptedMarket, scriptedSkills } from './skills.ts';
import { scriptedSuperTasks } from './superTasks.ts';
import { scriptedTaskRequirements } from './taskRequirements.ts';
import { scriptedTaskSettings } from './taskSettings.ts';
import { windowServices } from './windowServices.ts';
import { scriptedWorkFolders } from './workFolders.ts';

/**
 * Builds the object that the pages talk to, and puts it on the global object as `quorvane`. State
 * lives in maps and variables of this module; calls change it, and `push` tells whoever has
 * subscribed through `hear`. While loading, it fills the chats from the script and the address,
 * then puts the calls together. A sent message is stored by `say` and handed to `answer`, which
 * plays a turn as events, may stop for an approval, and stores the finished line at the end.
 */
const wishes = new URLSearchParams(location.search);
/**
 * 120 tokens a second unless the address says otherwise; used for the pauses in `answer`.
 */
const speed = Number(wishes.get('speed') ?? 120);
let isSignedIn = !wishes.has('signed-out');

const listeners = new Map<string, Set<(payload: unknown) => void>>();
/**
 * Called with a name, it gives the function that subscribes, which in turn gives the one that
 * unsubscribes. `Set.add` returns the set, so adding and storing are one step. The same callback
 * given twice is heard once.
 */
const hear = (name: string) => (callback: (payload: never) => void) => {
  const heard = listeners.get(name) ?? new Set();
  listeners.set(name, heard.add(callback as (payload: unknown) => void));
  return () => heard.delete(callback as (payload: unknown) => void);
};
const push = (name: string, payload: unknown) => {
  // Every listener gets a copy of its own, so a page can't change the state here through a
  // payload. Nothing is kept for those who subscribe later.
  for (const callback of listeners.get(name) ?? []) callback(structuredClone(payload));
};
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * One counter for chats, lines, tool calls and approvals; it only goes up, so no number is given
 * twice.
 */
let lastId = 0;
/**
 * The order in which chats were added counts: the first one is taken below for `?lines`.
 */
const chats = new Map<string, { conversation: Conversation; utterances: Utterance[] }>();
/**
 * A chat is busy exactly while it has an entry here; aborting the controller stops its turn.
 */
const running = new Map<string, AbortController>();
const approvals = new Map<string, { request: ApprovalRequest; decide: (isAllowed: boolean) => void }>();

/**
 * The number in the id also sets the date: each step lies 1.5 hours further back, so number 2 is
 * three hours old. `changes` come last and can override that. No event is pushed.
 */
function addChat({ id: employee, name }: Employee, title: string, changes: Partial<Conversation> = {}): Conversation {
  const id = `chat-${++lastId}`;
  const conversation: Conversation = {
    id,
    kind: 'single',
    sessionRef: id,
    createdAt: new Date().toISOString(),
    members: [employee],
    title: title || name,
    status: 'cooling',
    unreadCount: 0,
    lastMessageAt: new Date(Date.now() - lastId * 5_400_000).toISOString(),
    lastMessagePreview: '',
    ...changes,
  };
  chats.set(id, { conversation, utterances: [] });
  return conversation;
}

function change(id: string, changes: Partial<Conversation>): void {
  const chat = chats.get(id);
  // A chat may have been deleted while its turn still runs; then there is nothing to change and
  // nothing to tell.
  if (!chat) return;
  chat.conversation = { ...chat.conversation, ...changes };
  push('updated', chat.conversation);
}

/**
 * Without further fields, the line is the user's. It is added before `change` pushes, so whoever
 * reads the chat on that event finds the line. The preview is cut at 80 characters, and the id is
 * returned for `steer`, which lists it as unread.
 */
function say(id: string, said: Partial<Utterance> & Pick<Utterance, 'content'>): string {
  const utterance: Utterance = {
    id: `line-${++lastId}`,
    speakerId: 'user',
    speakerName: '',
    kind: 'trigger',
    timestamp: Date.now(),
    ...said,
  };
  chats.get(id)?.utterances.push(utterance);
  change(id, { lastMessageAt: new Date().toISOString(), lastMessagePreview: said.content.slice(0, 80) });
  return utterance.id;
}

/** What happened around the turns. */
function note(id: string, content: string, kind: string, data: object): void {
  const timeline = { kind, data: data as NonNullable<NonNullable<Utterance['meta']>['timeline']>['data'] };
  say(id, { content, speakerId: 'system', kind: 'system', meta: { timeline } });
}

const { askFor, formsIn, respondElicitation } = scriptedForms({ push });

/** What was said into a turn is read when it ends. */
const unread = new Map<string, readonly string[]>();
/**
 * Replaces the whole list; an empty one says that all has been read.
 */
function setUnread(conversationId: string, messageIds: readonly string[]): void {
  unread.set(conversationId, messageIds);
  push('waiting', { conversationId, messageIds });
}

/**
 * Plays one turn: it starts, thinks, runs a command, writes in pieces and ends. Some questions
 * change its course, such as `warn`, `busy` or one with `rm `. The chat only gets the employee's
 * line at the end; until then the pages know the reply from events alone.
 */
async function answer(id: string, question: string): Promise<void> {
  const turn = new AbortController();
  const [speakerId = ''] = chats.get(id)?.conversation.members ?? [];
  const event = (kind: string, fields = {}) => push('runtime-event', { conversationId: id, kind, ...fields });
  const toolCalls = new Map<string, ToolCall>();
  // A call with a known `toolUseId` replaces its earlier state, so the map ends with the finished
  // one. Segment 0 puts the call before the text, which is sent as segment 1.
  const showCall = (call: ToolCall) => {
    toolCalls.set(call.toolUseId, call);
    push('tool-calls', { conversationId: id, toolCalls: [call], toolSegments: { [call.toolUseId]: 0 } });
  };
  running.set(id, turn);
  event('turn-started');
  push('typing', { conversationId: id, typing: true });
  event('reasoning', { text: lastWords.thought });
  const call: ToolCall = {
    toolUseId: `call-${++lastId}`,
    toolName: 'terminal',
    toolInput: { command: 'git status --short' },
    status: 'running',
  };
  showCall(call);
  // Only a question with `rm ` in it has to be allowed, and the turn stands still here until
  // someone decides.
  const isAllowed = !/rm /.test(question) || (await ask(id, question));
  showCall({ ...call, status: isAllowed ? 'success' : 'error', output: isAllowed ? ' M report.md\n?? notes.txt' : '' });
  if (question === 'warn')
    push('warning', { conversationId: id, speakerName: '', code: '', message: lastWords.noTools });
  if (question === 'busy')
    push('progress', { conversationId: id, speakerName: '', seconds: 0, toolName: '', queued: true });
  if (question === 'read') showReaders((fields) => event('subagent', fields));
  if (['offline', 'busy', 'read'].includes(question)) {
    if (question === 'offline') event('waiting-network');
    // These three never go on by themselves; the turn waits until `control.cancel` aborts it.
    await new Promise((resolve) => turn.signal.addEventListener('abort', resolve));
  }
  let written = '';
  // Cuts the text into pieces of up to four characters, each with the white space before it: `Here
  // it is` becomes `Here`, ` it` and ` is`. Line breaks survive that way, and the pieces put
  // together give the text again.
  for (const piece of (isAllowed ? reply(question) : lastWords.refused).match(/\s*\S{1,4}/g) ?? []) {
    // Stopping ends the loop and not the function: what was written so far is still stored, marked
    // as `stopped`.
    if (turn.signal.aborted) break;
    written += piece;
    push('stream-token', { conversationId: id, speakerName: '', delta: piece, segment: 1 });
    // True when this piece has reached or passed a multiple of 12 characters. From 10 to 14 it
    // waits, as 14 % 12 is 2 and less than 4; from 14 to 18 it doesn't. At a speed of 120 the
    // pause is 25 ms, for about three pieces.
    if (written.length % 12 < piece.length) await wait(3000 / speed);
  }
  // Taken out before the last events, so a page that opens the chat on one of them no longer finds
  // it busy.
  running.delete(id);
  if (askFor(id, question)) written += '\n\n[[mcp-card: calendar]]';
  const usage = { model: 'quorvane-free', tokensIn: 1800, tokensOut: 240 };
  const meta = {
    usage,
    stopped: turn.signal.aborted,
    reasoning: { text: lastWords.thought, startedAt: 0, endedAt: 3000 },
  };
  say(id, { speakerId, kind: 'node', content: written, toolCalls: [...toolCalls.values()], meta });
  setUnread(id, []);
  push('typing', { conversationId: id, typing: false });
  event('turn-finished');
}

/** Of a long document: some have finished, one has failed. */
function showReaders(tell: (fields: object) => void): void {
  // Nine of 24 parts are started: the first four finish, the fifth fails, and the last four stay
  // open.
  for (let taskIndex = 0; taskIndex < 9; taskIndex++) {
    const goal = `Part ${taskIndex + 1} of 24 · contract.pdf (P13-24)`;
    tell({ phase: 'start', taskIndex, taskCount: 24, stepName: 'Reading the document', goal });
    if (taskIndex < 4) tell({ phase: 'complete', taskIndex, status: 'ok' });
    if (taskIndex === 4) tell({ phase: 'complete', taskIndex, status: 'error', errorMessage: lastWords.refused });
  }
}

/**
 * Puts an approval before people and waits for it. `approvals.respond` finds the request by its id
 * and calls `decide`, which settles the promise awaited here.
 */
async function ask(conversationId: string, subject: string): Promise<boolean> {
  const request: ApprovalRequest = {
    id: `approval-${++lastId}`,
    conversationId,
    toolName: 'terminal',
    subject,
    reason: lastWords.risk,
    level: 'elevated',
    createdAt: Date.now(),
    cwd: '/home/ann/Quorvane/report',
    suggestedPrefix: ['rm'],
    availableDecisions: ['allow_once', 'allow_session', 'allow_prefix', 'deny_continue', 'deny_abort'],
  };
  const { promise, resolve } = Promise.withResolvers<boolean>();
  // Stored before it is pushed, so an answer that comes straight from the event already finds it.
  approvals.set(request.id, { request, decide: resolve });
  change(conversationId, { status: 'wait_user' });
  push('approval-requested', request);
  const isAllowed = await promise;
  // Removed first, so the list of pending approvals no longer has it when the pages hear that it
  // is settled.
  approvals.delete(request.id);
  push('approval-settled', { id: request.id, approved: isAllowed });
  change(conversationId, { status: 'active' });
  return isAllowed;
}

for (const [position, { title, lines, unreadCount = 0, changes = [] }] of history.entries()) {
  // Employees are dealt out in turn, and begin again with the first when there are more chats than
  // employees.
  const employee = employees[position % employees.length] as Employee;
  const { id } = addChat(employee, title, { unreadCount });
  for (const [index, content] of lines.entries()) {
    // Each changed file becomes a finished `edit_file` call. The ids are made of the places, such
    // as `early-2-0` for the first file of the third chat.
    const toolCalls = changes.map((change, number): ToolCall => {
      const { path } = change;
      const toolUseId = `early-${position}-${number}`;
      return { toolUseId, toolName: 'edit_file', toolInput: { path }, status: 'success', fileChanges: [change] };
    });
    if (index % 2 === 0) say(id, { content });
    else say(id, { content, speakerId: employee.id, speakerName: employee.name, kind: 'node', toolCalls });
  }
  // Comes after the lines, because `say` sets the time to now. Each chat lies about 4.3 hours
  // before the one above it, and the first is from this moment.
  change(id, { lastMessageAt: new Date(Date.now() - position * 15_400_000).toISOString() });
}

if (wishes.has('tools')) {
  const { id } = addChat(employees[0] as Employee, 'Tools');
  say(id, { content: '?' });
  say(id, { content: '!', speakerId: 'general_assistant', kind: 'node', toolCalls: everyToolCall });
}

if (wishes.has('group')) addGroup({ addChat, say });

// Without `chats` the limit is 0 and nothing is added. These come after the scripted chats, so the
// first chat stays the same.
for (let number = 1; number <= Number(wishes.get('chats') ?? 0); number++) {
  addChat(employees[number % employees.length] as Employee, `${number}`);
}
const [firstChat] = chats.values();
for (let number = 1; number <= Number(wishes.get('lines') ?? 0); number++) {
  // Put at the front and past `say`, so preview and date of the chat don't change. Higher numbers
  // are older: `early-1` stands right before the first scripted line. It is the employee's, so the
  // turns still alternate there.
  firstChat?.utterances.unshift({
    id: `early-${number}`,
    speakerId: number % 2 === 0 ? 'user' : 'general_assistant',
    speakerName: '',
    content: number % 2 === 0 ? `${number}?` : reply(''),
    kind: number % 2 === 0 ? 'trigger' : 'node',
    timestamp: Date.now(),
  });
}

/**
 * Shared by signing in with a code, registering and setting a new password: the right code signs
 * in, another one throws.
 */
async function enterWithCode({ code }: { code: string }): Promise<void> {
  if (code !== '123456') throw new Error('验证码不正确');
  isSignedIn = true;
}

const providers = {
  quorvane: {
    name: 'Quorvane',
    configured: true,
    apiKeyMasked: '',
    baseUrl: '',
    models: ['quorvane-free', 'quorvane-pro'],
  },
  openai: {
    name: 'OpenAI GPT',
    configured: true,
    apiKeyMasked: '••••a1b2',
    baseUrl: 'https://api.openai.com/v1',
    models: [],
  },
};
/**
 * Consent, mode and thinking level are kept once for the whole preview. The calls below take a
 * chat's id, but a change in one chat holds for all.
 */
let translationConsent: string | null = null;
let mode: Mode = 'craft';
let thinking: ThinkingLevel = 'high';
/**
 * Under company policy `expert` is missing from the list, and `lockedBy` names who decided it.
 */
const policy = wishes.has('strict')
  ? { allowed: ['ask', 'plan', 'craft'], lockedBy: 'ACME' }
  : { allowed: ['ask', 'plan', 'craft', 'expert'] };
/**
 * Holds only what was set; a setting that isn't in it shows its `usual` value. The locale is
 * filled in from the start, so that the settings agree with the address.
 */
const chosen = new Map<SettingName, SettingValue>([['locale', (wishes.get('locale') ?? 'zh-CN') as UiLocale]]);
const settingStates = () =>
  (Object.keys(SETTINGS) as SettingName[]).map((name) => {
    const row: SettingRow = SETTINGS[name];
    const value = chosen.get(name) ?? row.usual;
    // Takes both: the strict preview, and a row that says what happens when it is fixed. The only
    // value then allowed is the current one.
    const fixedBy = wishes.has('strict') && row.whenFixed ? { who: 'company', name: 'ACME' } : undefined;
    return { name, value, allowed: fixedBy ? [value] : valuesOf(row), fixedBy };
  });
const summary = { ready: true, activeProvider: 'quorvane', activeModel: 'quorvane-free' };

const conversations = () => [...chats.values()].map(({ conversation }) => conversation);
/**
 * `searchChats` is taken out because it belongs under `conversationRuntime`; the rest goes to the
 * top level of the bridge. The state is passed as functions, so each call sees it as it is then.
 */
const { searchChats, ...behindTheWindow } = windowServices({
  hear,
  push,
  conversations,
  running: () => running.keys(),
  approvals: () => [...approvals.values()].map(({ request }) => request),
});

/**
 * `stopTaskRun` stays out of the bridge; `control.cancel` calls it when it is given a run.
 */
const { stopTaskRun, ...superTasks } = scriptedSuperTasks(
  Number(wishes.get('tasks') ?? 6),
  { hear, push, wait },
  Number(wishes.get('steps') ?? 0),
);

/**
 * Where names meet, the later entry wins, so the order of the spreads counts. The calls of
 * `?cards` come after those of the tasks for that reason. Spreading `false` adds nothing, which is
 * how the optional parts stay away.
 */
const bridge = {
  ...behindTheWindow,
  workFolder: scriptedWorkFolders({ hear, push, conversations, change }),
  governance: scriptedRules(wishes.has('strict')),
  bootLocale: wishes.get('locale') ?? 'zh-CN',
  brandIdentity: null,
  ...(wishes.has('brand') && scriptedBrandChannel()),
  locale: { onChanged: hear('locale') },
  settings: {
    list: async () => settingStates(),
    set: async (name: SettingName, value: SettingValue) => {
      // Stored before anything is pushed, because `settingStates` reads it for the second event.
      // The locale has an event of its own besides.
      chosen.set(name, value);
      if (name === 'locale') push('locale', value);
      push('settings', settingStates());
    },
    onChanged: hear('settings'),
  },
  authStatus: async () => ({ authenticated: isSignedIn, user: isSignedIn ? { email: 'ann@example.com' } : null }),
  authLogin: async ({ password }: { password: string }) => {
    if (password === 'wrong') throw new CodedError('WRONG_CREDENTIALS', '');
    isSignedIn = true;
  },
  authEmailSendCode: async (email: string, purpose: string) => {
    const isMember = email.startsWith('ann@');
    // `delivered` is true for a member unless the code is for registering, and for others only
    // then. `ann@` with `register` gives true !== true, so false; `bob@` with `register` gives
    // true. `ok` is true either way.
    return { ok: true, requestId: email, delivered: isMember !== (purpose === 'register') };
  },
  authSmsSendCode: async () => ({ ok: true, requestId: '' }),
  authEmailCodeLogin: enterWithCode,
  // Unlike the other calls with a code, this one doesn't throw on a wrong code but returns the
  // message in its answer.
  authRegister: async (opened: { code: string }) =>
    enterWithCode(opened).then(
      () => ({ ok: true }),
      ({ message }) => ({ ok: false, error: message }),
    ),
  authSmsRegister: enterWithCode,
  authEmailResetPassword: enterWithCode,
  authSmsResetPassword: enterWithCode,
  authLogout: async () => {
    isSignedIn = false;
  },
  authForceRefreshIdentity: async () => ({ ok: true }),
  // Leaves what it was given on the global object, where it can be read from outside the bridge.
  billingSetSpendConfirm: (spendConfirm: unknown) => Object.assign(globalThis, { spendConfirm }),
  modelsGetProviderConfig: async () => ({ providers, summary }),
  modelsSaveProviderConfig: async () => ({ ok: true }),
  modelsSetDefault: async () => ({ ok: true }),
  modelsAlignRuntime: async () => ({ ok: true }),
  modelsFetchRemote: async () => ['gpt-5', 'gpt-5-mini'],
  modelsRepairNotice: async () => '',
  ...scriptedModels(providers),
  ...scriptedCouncil({ hear, push }),
  ...scriptedCompanyData(),
  connectors: {
    ...scriptedConnectors((connector) => push('connector', connector)),
    onStatusChanged: hear('connector'),
  },
  resource: scriptedResources({ hear, push }),
  assistantImport: scriptedImport,
  dataMigration: scriptedDataMoves(hear('data-move')),
  migration: scriptedMigration({ hear, push }),
  hooks: scriptedHooks(),
  pm: scriptedManager,
  knowledge: scriptedKnowledge({ hear, push }, wishes.has('papers')),
  pluginBundles: scriptedBundles(),
  ...scriptedMemory(),
  skillSync: scriptedSkills({ hear, push }),
  packageHub: scriptedMarket({ hear }),
  ...superTasks,
  ...scriptedOwnWorkflows({ hear, push, wait }),
  ...(wishes.has('cards') && scriptedRunCards(push)),
  ...scriptedTaskSettings(),
  ...scriptedIntentRoutes,
  ...scriptedTaskRequirements(),
  ...scriptedEngines({ hear, push }),
  processGov: scriptedTiers(),
  revealSecret: async () => ({ value: 'sk-0123456789a1b2' }),
  modelGatewayAuth: {
    list: async () => [],
    save: async () => ({}),
    login: async () => {
      throw new Error('登录已取消');
    },
    cancel: async () => ({ ok: true }),
    logout: async () => ({}),
    onChanged: hear('gateway'),
  },
  modelsTestProvider: async () => ({ ok: true, message: lastWords.connected }),
  // Only a file named exactly `image.png` has an empty path; every other gets one in the
  // downloads.
  getPathForFile: async ({ name }: File) => (name === 'image.png' ? '' : `/home/ann/Downloads/${name}`),
  saveInputAttachment: async ({ name }: { name: string }) => ({ filePath: `/home/ann/.data/${name}` }),
  ...scriptedExperts(),
  onExpertsChanged: hear('experts'),
  conversation: {
    list: async () => [...chats.values()].map(({ conversation }) => conversation),
    // Only the first member counts, and it has to be one of the scripted employees. The date is
    // set to now, since `addChat` would put the new chat in the past.
    create: async ({ members }: { members: string[] }) => {
      const employee = employees.find(({ id }) => id === members[0]) as Employee;
      return addChat(employee, '', { lastMessageAt: new Date().toISOString() });
    },
    open: async (id: string, { beforeId = '' } = {}) => {
      const all = chats.get(id)?.utterances ?? [];
      const end = beforeId ? all.findIndex((line) => line.id === beforeId) : all.length;
      const start = Math.max(end - 50, 0);
      return {
        utterances: all.slice(start, end),
        hasMore: start > 0,
        busy: running.has(id),
        waiting: unread.get(id) ?? [],
        forms: formsIn(id),
      };
    },
    resync: async () => ({}),
    markRead: async (id: string) => change(id, { unreadCount: 0 }),
    delete: async (id: string) => {
      chats.delete(id);
      push('updated', { id, deleted: true });
    },
    deleteMessage: async (id: string, line: string) => {
      const chat = chats.get(id);
      if (chat) chat.utterances = chat.utterances.filter((utterance) => utterance.id !== line);
      return { ok: true };
    },
    // The order of the cases decides what stays in the chat. The two that throw come before `say`,
    // so nothing is stored. The question about the language is kept only inside its note. From
    // `say` on, the user's line is there, even if no engine answers it.
    sendMessage: async ({ id, content }: { id: string; content: string }) => {
      if (/^fail\b/.test(content)) throw new Error(lastWords.failed);
      if (content === 'no model') throw new Error(lastWords.noModel);
      if (content === 'Where is the language?') {
        note(id, 'You can change “Language” under “Settings → General”.', 'usage-answer', { question: content });
        push('runtime-event', { conversationId: id, kind: 'timeline-entry' });
        return { ok: true, usageAnswer: 'locale' };
      }
      say(id, { content });
      if (content === 'no engine') {
        const meta = { undelivered: true, engineNotStarted: true } as const;
        say(id, { content: ENGINE_NOT_STARTED, speakerId: 'system', kind: 'system', meta });
        push('runtime-event', { conversationId: id, kind: 'turn-finished' });
        return { ok: true };
      }
      // Not awaited: the call returns while the turn goes on, and the reply arrives as events.
      void answer(id, content);
      return { ok: true };
    },
    permissionRespond: async () => ({ ok: true }),
    onCreated: hear('created'),
    onUpdated: hear('updated'),
    onStreamToken: hear('stream-token'),
    onToolCalls: hear('tool-calls'),
    onTyping: hear('typing'),
    onHandoffStage: hear('handoff'),
    onWaiting: hear('waiting'),
    onProgress: hear('progress'),
    onWarning: hear('warning'),
    onPermissionRequest: hear('permission-request'),
  },
  conversationRuntime: {
    search: searchChats,
    ...scriptedChatCommands({ addChat, chats, note, push, wait }),
    rename: async (id: string, title: string) => change(id, { title }),
    openFile: async () => ({ ok: true }),
    // The line is stored at once but counts as waiting, along with earlier ones, until the turn
    // ends and `answer` empties the list.
    steer: async ({ conversationId, text }: { conversationId: string; text: string }) => {
      const id = say(conversationId, { content: text, kind: 'interjection' });
      setUnread(conversationId, [...(unread.get(conversationId) ?? []), id]);
      return { accepted: true };
    },
    getThinking: async () => ({ effective: thinking, supported: ['off', 'low', 'medium', 'high'] }),
    setThinking: async (_id: string, level: ThinkingLevel) => {
      thinking = level;
      return { effective: thinking, supported: ['off', 'low', 'medium', 'high'] };
    },
    getMode: async () => ({ mode, ...policy }),
    setMode: async (_id: string, wanted: Mode) => {
      mode = wanted;
      return { mode, ...policy };
    },
    respondElicitation,
    onRuntimeEvent: hear('runtime-event'),
  },
  contentTranslate: {
    // Only texts with Chinese characters count as foreign, and only when the pages aren't in
    // Chinese themselves. `cached` is empty, so nothing is ever offered as already translated.
    state: async (_id: string, locale: string, items: readonly TranslationItem[]) => ({
      cached: {},
      consent: translationConsent,
      foreign: items.filter(({ text }) => containsHanText(text) && locale !== 'zh-CN').map(({ id }) => id),
    }),
    setConsent: async (_id: string, _locale: string, wanted: string | null) => {
      translationConsent = wanted;
      return { ok: true };
    },
    run: async (_id: string, _locale: string, items: readonly TranslationItem[]) => ({
      ok: true,
      translations: Object.fromEntries(items.map(({ id }) => [id, lastWords.translated])),
      failed: [],
    }),
  },
  control: {
    // A run and a chat are stopped independently. Without a chat's id the lookup finds nothing,
    // and a chat that isn't busy is left alone.
    cancel: async ({ conversationId = '', runId }: { conversationId?: string; runId?: string }) => {
      if (runId) stopTaskRun();
      running.get(conversationId)?.abort();
      return { ok: true };
    },
    interject: async () => ({ ok: true }),
  },
  approvals: {
    listPending: async () => [...approvals.values()].map(({ request }) => request),
    respond: async ({ id, decision }: { id: string; decision: string }) => {
      // All three `allow_` decisions let the command run, and both `deny_` ones refuse it in the
      // same way. An id that is no longer pending changes nothing.
      approvals.get(id)?.decide(decision.startsWith('allow'));
      return { ok: true };
    },
    onRequested: hear('approval-requested'),
    onSettled: hear('approval-settled'),
  },
};

// Comes last, so the chats are filled and every call is in place before `quorvane` can be found.
Object.assign(globalThis, { quorvane: bridge });
